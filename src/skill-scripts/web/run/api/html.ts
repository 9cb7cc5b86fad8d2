import {
  formsIn,
  joinUrl,
  RECORD_NAME,
  tagsIn,
  withoutEntities,
} from "../../../../shared/web-systems/index.ts";
import type { RecordForm } from "../plan/operation.ts";
import { ATTRIBUTES, presetsIn, withFieldValues, withoutOtherChoices } from "./controls.ts";

const partsNamed = (names: string) => new RegExp(`<!--.*?-->|<(${names})\\b.*?</\\1>`, "gis");
const HIDDEN_PARTS = partsNamed("head|script|style|svg|template");
export const UNSEEN = partsNamed("head|script|style|svg|template|select|textarea");
const BLOCK_TAGS = /<\/?(?:p|div|br|li|tr|h\d|dt|dd|section|article|nav|main|form|table|pre)\b[^<>]*>/gi;
const LONGEST_QUOTE = 300;
const CONTROL_TAGS = ["input", "select", "textarea"];

/** Of the fields and buttons that a person sees. */
export const shownNamesIn = (form: string) =>
  [...CONTROL_TAGS, "button"]
    .flatMap((kind) => tagsIn(form, kind))
    .filter((tag) => tag.get("type")?.toLowerCase() !== "hidden")
    .map((tag) => tag.get("name") ?? "");

const withoutQuery = (url: string) => url.replace(/[?#].*/s, "");

/** The markup of each form that is sent to `actionUrl`, whatever its query. */
function formsSentTo(html: string, pageUrl: string, actionUrl: string, method: string): string[] {
  return formsIn(html).filter((form) =>
    tagsIn(form, "form").some(
      (tag) =>
        (tag.get("method")?.toLowerCase() || "get") === method &&
        withoutQuery(joinUrl(pageUrl, tag.get("action") ?? "")) === withoutQuery(actionUrl),
    ),
  );
}

/** Of several forms the one that has the most of the fields. */
export function formSentTo(
  html: string,
  pageUrl: string,
  actionUrl: string,
  { fields = [], method = "post" }: { readonly fields?: readonly string[]; readonly method?: string } = {},
): string | undefined {
  const forms = formsSentTo(html, pageUrl, actionUrl, method);
  const countIn = (form: string) => {
    const names = shownNamesIn(form);
    return fields.filter((field) => names.includes(field)).length;
  };
  return forms.sort((left, right) => countIn(right) - countIn(left))[0];
}

export interface Page {
  readonly html: string;
  readonly url: string;
}

/** The form does not take what was asked for, so nothing was sent. */
export class FormRefusal extends Error {}

export interface FormFields {
  /** In lower case. */
  readonly method: string;
  readonly names: readonly string[];
  readonly hidden: readonly string[];
  /** Without the record's own values the system would empty what the caller leaves out. */
  readonly record?: RecordForm | undefined;
  /** What each single box has sent while learning: a script may add it to the page. */
  readonly ticked?: ReadonlyMap<string, string>;
}

const sameText = (text: string) => text.replace(/\s+/g, "").toLowerCase();

export interface Button {
  readonly name: string;
  readonly value: string;
  /** What it says, without spaces and in lower case. */
  readonly caption: string;
}

export function buttonsIn(form: string): Button[] {
  const inputs = tagsIn(form, "input").filter((tag) => tag.get("type")?.toLowerCase() === "submit");
  const buttons = [...form.matchAll(/(<button\b[^<>]*>)(.*?)<\/button/gis)].flatMap(
    ([, start = "", content = ""]) =>
      tagsIn(start, "button").map((tag) => ({
        tag,
        text: readableText(content) || tag.get("aria-label"),
      })),
  );
  return [...inputs.map((tag) => ({ tag, text: tag.get("value") })), ...buttons].map(
    ({ tag, text = "" }) => ({
      name: tag.get("name") ?? "",
      value: tag.get("value") ?? "",
      caption: sameText(text),
    }),
  );
}

/**
 * The value that the page gives the button which is pressed: while learning it may have been that of another record, or of
 * another line. `captions` are what the button may say.
 */
export function pressedValue(
  form: string,
  name: string,
  learned: string,
  captions: readonly string[],
): string {
  const buttons = buttonsIn(form).filter((button) => button.name === name);
  const known = buttons.find(({ value }) => value === learned);
  if (!known && captions.length === 0) return learned;
  const isIn = (row: string) =>
    buttonsIn(row).some((button) => button.name === name && button.caption === known?.caption);
  // In several rows, or with a number, it may be the button of another line.
  if (known && !/\d/.test(learned) && form.split(/<tr\b/i).filter(isIn).length < 2) return learned;
  const says = known ? [known.caption] : captions.map(sameText);
  const called = buttons.filter(({ caption }) => says.includes(caption)).map(({ value }) => value);
  const [value, another] = new Set(called);
  if (value !== undefined && another === undefined) return value;
  throw new FormRefusal(
    `The page has ${value === undefined ? "no such button" : "several such buttons, each for something else"}, so nothing was sent. Look at the page in the browser`,
  );
}

/** The markup of the row that holds the form, or of the whole page where no list does. Many pages close no row. */
function surroundingsOf(form: string, html: string): string {
  const at = html.indexOf(form);
  /** Where the row began that is open in each list or table around this place. */
  const rows: (number | undefined)[] = [undefined];
  let depth = 0;
  for (const { 1: end, 2: tag = "", index } of html.matchAll(/<(\/?)(table|ul|ol|tr|li)\b/gi)) {
    const isRow = /^(?:tr|li)$/i.test(tag);
    if (index < at) {
      if (isRow) rows[rows.length - 1] = end ? undefined : index;
      else if (end) rows.pop();
      else rows.push(undefined);
      continue;
    }
    const own = rows.findLastIndex((begin) => begin !== undefined);
    if (own < 0) return html;
    if (!isRow) depth += end ? -1 : 1;
    const level = rows.length - 1 + depth;
    if (level < own || (isRow && level === own)) return html.slice(rows[own], index);
  }
  return html.slice(rows.findLast((begin) => begin !== undefined) ?? 0);
}

/** Of a choice only what is chosen counts: any record could be called by the rest. */
export const saysName = (html: string, name: string) =>
  sameText(withoutEntities(withoutOtherChoices(html))).includes(sameText(name));

/**
 * What a page says of the record whose form stands at `formUrl`: around its links there, and nothing of other records.
 * Many forms show only the fields, and not the number by which people know the record.
 */
export function saidBesideLinkTo(formUrl: string, page: Page): string {
  const links = page.html.match(new RegExp(`<a\\b${ATTRIBUTES}>`, "gi")) ?? [];
  return links
    .filter((link) => joinUrl(page.url, tagsIn(link, "a")[0]?.get("href") ?? "") === formUrl)
    .map((link) => surroundingsOf(link, page.html))
    .join("\n");
}

/**
 * The form of the record that the caller means. Its neighbours are sent to the same address, for other records or to do
 * something else.
 */
export function formOfRecord(
  { html, url }: Page,
  actionUrl: string,
  { method, names }: FormFields,
  { chosenBy, buttons }: RecordForm,
  given: Readonly<Record<string, unknown>>,
  shownElsewhere: string,
): string {
  const wanted = [...new URL(actionUrl).searchParams];
  const isSentThere = (form: string) => {
    const { searchParams } = new URL(joinUrl(url, tagsIn(form, "form")[0]?.get("action") ?? ""));
    return wanted.every(([name, value]) => searchParams.getAll(name).includes(value));
  };
  const isChosen = (form: string) =>
    chosenBy.every((name) =>
      presetsIn(form).some((preset) => preset.name === name && preset.value === String(given[name] ?? "")),
    );
  const ofRecord = formsSentTo(html, url, actionUrl, method).filter(
    (form) => isSentThere(form) && isChosen(form),
  );
  const captions = buttons.map(sameText);
  const hasButton = (form: string) => buttonsIn(form).some(({ caption }) => captions.includes(caption));
  const shownIn = (form: string) => shownNamesIn(form).filter((name) => names.includes(name)).length;
  const [best] = ofRecord.sort(
    (left, right) => Number(hasButton(right)) - Number(hasButton(left)) || shownIn(right) - shownIn(left),
  );
  const hasFields = best && shownIn(best) > 0;
  if (!best || (!hasFields && !hasButton(best)))
    throw new FormRefusal(
      `The page ${withoutQuery(url)} has no such form for this record, so nothing was sent. It may be locked, gone, or on another page of the list`,
    );
  const name = String(given[RECORD_NAME] ?? "");
  const shown = surroundingsOf(best, html);
  if ([shown, shownElsewhere].some((text) => saysName(text, name))) return best;
  const said = readableText(`${shown}\n${shownElsewhere}`).slice(0, LONGEST_QUOTE);
  throw new FormRefusal(
    `The page does not call this record "${name}", so nothing was sent. It says: ${said}`,
  );
}

/** Whether the page has the form without its scripts, with at least one of these fields. */
export function hasForm(page: Page, actionUrl: string, method: string, fields: readonly string[]): boolean {
  const forms = formsSentTo(page.html, page.url, actionUrl, method).map(shownNamesIn);
  return forms.some((names) => fields.length === 0 || fields.some((field) => names.includes(field)));
}

/**
 * Whether the page gives, without its scripts, what a browser would send of this form. A hidden value may be renewed by
 * a script, as a token is, but not be made by one.
 */
export function isWrittenOut(
  page: Page,
  actionUrl: string,
  method: string,
  sent: readonly { readonly name: string; readonly value: string }[],
): boolean {
  const fields = sent.map(({ name }) => name);
  const presets = presetsIn(formSentTo(page.html, page.url, actionUrl, { fields, method }) ?? "");
  const lines = (text: string) => text.replaceAll("\r\n", "\n");
  return (
    presets.length === sent.length &&
    presets.every(
      ({ name, value, isHidden }, at) =>
        name === sent[at]?.name && ((isHidden && value !== "") || lines(value) === lines(sent[at].value)),
    )
  );
}

const LINK = /<a\b[^<>]*?\shref=(["'])(?:https?:\/\/[^/"']*)?([^"'#]*).*?\1[^<>]*>/gis;
const HIDDEN = /<input\b[^<>]*\btype=["']?hidden\b[^<>]*>/gi;
/** The button in a row names its record in such a field. */
function hiddenPair(input: string): string {
  const [tag] = tagsIn(input, "input");
  return `\uE000?${tag?.get("name")}=${tag?.get("value")}\uE001`;
}
/** Marks the address of a link, by characters that no text has. */
const MARKED = /\uE000(.*?)\uE001/g;
/** "customers/12" and "orderId=3". A longer value in a query may be a key. */
const RECORDS =
  /[\w-]+\/(?:\d{1,15}|[\da-f]{24}|[\da-f]{8}-[\da-f-]{27})(?=[/?&;]|$)|(?<=[?&;])(?:id|\w*(?:[_-]id|I[dD]))=\d{1,15}(?=[&;]|$)/g;
const MOST_RECORDS = 3;

/**
 * Many lists show no ids, and only by its id can another tool be told which record is meant. The whole address stays
 * out: that of a row's last link may delete the record, or hold a key of the user.
 */
function withRecords(line: string): string {
  const text = line.replace(MARKED, "").replace(/ +/g, " ").trim();
  const words = text.split(/[^\w-]+/);
  const named = [...line.matchAll(MARKED)].flatMap(([, url = ""]) => url.match(RECORDS) ?? []);
  const unseen = [...new Set(named)].filter((record) => !words.includes(record.replace(/.*[/=]/, "")));
  return text && unseen.length > 0 ? `${text} [${unseen.slice(0, MOST_RECORDS).join(", ")}]` : text;
}

/** Where cells begin, since HTML lets them end without a tag of their own. */
const CELL = new RegExp(`<t[dh]\\b${ATTRIBUTES}>`, "gi");
const FIRST_CELL = new RegExp(`(<tr\\b${ATTRIBUTES}>) ?<t[dh]\\b${ATTRIBUTES}>`, "gi");

/** One line for each block and table row, with " | " between the cells. */
export function readableText(html: string): string {
  const text = html
    .replace(UNSEEN, "")
    .replace(LINK, "\uE000$2\uE001")
    .replace(HIDDEN, hiddenPair)
    .replace(/\s+/g, " ")
    .replace(FIRST_CELL, "$1")
    .replace(CELL, " | ")
    .replace(BLOCK_TAGS, "\n")
    .replace(/<\/?[a-z!](?:"[^"]*"|'[^']*'|[^<>"'])*>/gi, "");
  const lines = withoutEntities(text).split("\n");
  return lines.map(withRecords).filter(Boolean).join("\n");
}

/** The same with what its fields hold: a list may show only what fits them, and a record's page says nothing else. */
export const readableForms = (html: string) => readableText(withFieldValues(html.replace(HIDDEN_PARTS, "")));
