/*
 * Where scripts fill a list, nothing on the page says under which names its filters are sent, and which of their values the
 * system knows. So each filter gets a value of its own, and the request shows where it went. Nothing leaves the browser.
 */
import type { Page, Request } from "playwright-core";
import { isPlainRecord, parseJson, plainText } from "../../../../shared/values/index.ts";
import { markPressable, noteShown, PRESSABLE } from "../../in-page/filter-buttons.ts";
import { stripQuery } from "../common/addresses.ts";
import type { SeenField } from "./form-records.ts";

const FIELDS = "input, select, textarea";
const MOST_FILTERS = 12;
const MOST_BUTTONS = 5;
/** A calendar has more. */
const MOST_CHOICES = 15;
const ACTION_MS = 1000;
/** A page may wait for the end of the typing, and a list of choices unfolds. */
const ANSWER_MS = 400;

/** What the request says of a field: its name there, and the values that it takes. */
export interface FilterFacts {
  readonly name: string;
  readonly type?: string;
  readonly examples?: readonly string[];
  readonly options?: SeenField["options"];
}

/** By the place of the field on the page. */
export type FilterNames = Readonly<Record<number, FilterFacts>>;

interface Trial {
  readonly place: number;
  readonly value: string;
  readonly isChoice: boolean;
  /** Only such a value tells others how they have to write theirs. */
  readonly isDate: boolean;
}

const WRITTEN: Readonly<Record<string, (number: number) => string>> = {
  text: (number) => `zq${number}`,
  search: (number) => `zq${number}`,
  textarea: (number) => `zq${number}`,
  input: (number) => `zq${number}`,
  number: (number) => `${number}`,
  date: (number) => `2025-01-${number}`,
  month: (number) => `2026-${String(number - 10).padStart(2, "0")}`,
};

const isUsable = ({ isShown, disabled }: SeenField) => isShown && !disabled;
/** A list of choices that scripts have made, of which the page shows only the chosen one. */
const isPicker = (field: SeenField) => isUsable(field) && field.readonly && field.type in WRITTEN;
const isEntered = (field: SeenField) =>
  isUsable(field) && !field.readonly && (field.options.length > 1 || field.type in WRITTEN);
export const isFilter = (field: SeenField) => isPicker(field) || isEntered(field);

function trialsFor(fields: readonly SeenField[]): Trial[] {
  const taken = new Set<string>();
  return fields
    .filter(isEntered)
    .slice(0, MOST_FILTERS)
    .flatMap(({ place, type, options }, at) => {
      const isChoice = options.length > 0;
      const choice = options.findLast((option) => option.value && !taken.has(option.value))?.value;
      const value = isChoice ? choice : WRITTEN[type]?.(at + 11);
      if (!value) return [];
      taken.add(value);
      return [{ place, value, isChoice, isDate: ["date", "month"].includes(type) }];
    });
}

/** Members of members get dotted names, as in the recording. */
function membersOf(value: unknown, prefix = ""): [name: string, value: string][] {
  if (!isPlainRecord(value)) return [];
  return Object.entries(value).flatMap(([name, member]): [string, string][] =>
    isPlainRecord(member)
      ? membersOf(member, `${prefix}${name}.`)
      : [[prefix + name, plainText(Array.isArray(member) ? member[0] : member)]],
  );
}

function sentBy(request: Request): [name: string, value: string][] {
  const body = request.postData() ?? "";
  const json = parseJson(body);
  return [
    ...new URL(request.url()).searchParams,
    ...(json === undefined ? new URLSearchParams(body) : membersOf(json)),
  ];
}

/** One list, whose requests are watched while its filters change. */
class ListTrial {
  readonly #page: Page;
  readonly #endpoint: string;
  /** What the last request carried, by name. */
  #sent: ReadonlyMap<string, string>;
  #count = 0;
  /** The button that sends the request. Null where a change does. */
  #button: number | null = null;
  /** Of the last field, behind which the button stands. */
  readonly #last: number;

  constructor(page: Page, opening: Request, last: number) {
    this.#page = page;
    this.#endpoint = stripQuery(opening.url());
    this.#sent = new Map(sentBy(opening));
    this.#last = last;
  }

  readonly take = (request: Request): void => {
    if (stripQuery(request.url()) !== this.#endpoint) return;
    this.#sent = new Map(sentBy(request));
    this.#count++;
  };

  /** What the request carries otherwise than before, after the change of a filter. */
  async changedBy(change: () => Promise<void>): Promise<[name: string, value: string][]> {
    const [before, count] = [this.#sent, this.#count];
    await change();
    await this.#page.waitForTimeout(ANSWER_MS);
    if (this.#count === count) await this.#search();
    return [...this.#sent].filter(([name, value]) => before.get(name) !== value);
  }

  async #search(): Promise<void> {
    const count = this.#count;
    const buttons = this.#button === null ? [...Array(MOST_BUTTONS).keys()] : [this.#button];
    for (const button of buttons) {
      await this.#page.evaluate(markPressable, { mark: PRESSABLE, place: this.#last });
      await this.press(button);
      await this.#page.waitForTimeout(ANSWER_MS);
      if (this.#count === count) continue;
      this.#button = button;
      return;
    }
  }

  async press(at: number): Promise<void> {
    const marked = this.#page.locator(`[${PRESSABLE}="${at}"]`).first();
    await marked.dispatchEvent("click", {}, { timeout: ACTION_MS }).catch(() => undefined);
  }

  async enter({ place, value, isChoice }: Trial): Promise<void> {
    const field = this.#page.locator(FIELDS).nth(place);
    const done = isChoice
      ? field.selectOption(value, { timeout: ACTION_MS })
      : field.fill(value, { timeout: ACTION_MS });
    await done.catch(() => undefined);
  }

  /** Opens a list of choices, and answers what they say. */
  async open(place: number): Promise<string[]> {
    await this.#page.evaluate(noteShown, PRESSABLE);
    const field = this.#page.locator(FIELDS).nth(place);
    await field.click({ timeout: ACTION_MS }).catch(() => undefined);
    await this.#page.waitForTimeout(ANSWER_MS);
    return this.#page.evaluate(markPressable, { mark: PRESSABLE, place: null });
  }

  /** Takes one choice after the other, which also closes the list again. */
  async factsOfPicker(place: number): Promise<FilterFacts | null> {
    const options: SeenField["options"] = [];
    let name = "";
    let labels = [""];
    for (let at = 0; at < labels.length; at++) {
      const [only, another] = await this.changedBy(async () => {
        labels = await this.open(place);
        if (labels.length <= MOST_CHOICES) await this.press(at);
      });
      if (labels.length > MOST_CHOICES) {
        await this.#page.keyboard.press("Escape");
        return null;
      }
      if (!only || another || (name && only[0] !== name)) continue;
      name = only[0];
      if (only[1]) options.push({ label: labels[at] ?? "", value: only[1], type: "" });
    }
    return name ? { name, type: "select", options } : null;
  }
}

/** The caller has seen to it that no request leaves the browser. `opening` is the one that the list was filled by. */
export async function tryFilters(
  page: Page,
  fields: readonly SeenField[],
  opening: Request,
): Promise<FilterNames> {
  const facts: Record<number, FilterFacts> = {};
  const trials = trialsFor(fields);
  const pickers = fields.filter(isPicker).slice(0, MOST_FILTERS);
  const last = Math.max(...[...trials, ...pickers].map(({ place }) => place));
  const list = new ListTrial(page, opening, last);
  page.on("request", list.take);
  try {
    const changed = await list.changedBy(async () => {
      for (const trial of trials) await list.enter(trial);
    });
    for (const { place, value, isChoice, isDate } of trials) {
      const pair = changed.find(([, one]) => (isChoice ? one === value : one.includes(value)));
      if (pair) facts[place] = { name: pair[0], ...(isDate && { examples: [pair[1]] }) };
    }
    for (const { place } of pickers) {
      const found = await list.factsOfPicker(place);
      if (found) facts[place] = found;
    }
  } finally {
    page.off("request", list.take);
  }
  return facts;
}
