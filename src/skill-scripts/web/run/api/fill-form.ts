/* A form as a browser would send it once some of its fields are filled in. */
import { parseJson } from "../../../../shared/values/index.ts";
import { type FormChange, RECORD_NAME } from "../../../../shared/web-systems/index.ts";
import { textForm } from "../plan/bindings.ts";
import { type Preset, presetsIn, toldValuesIn } from "./controls.ts";
import { type FormFields, FormRefusal, formOfRecord, formSentTo, type Page, shownNamesIn } from "./html.ts";

export type Pair = [name: string, value: string];

type Given = Readonly<Record<string, unknown>>;

/** A record may lack a field that others have: the system would pass over such a value in silence. */
function assertTakes(form: string, given: readonly string[]): void {
  const shown = shownNamesIn(form);
  const missing = given.filter((name) => !shown.includes(name));
  if (missing.length === 0) return;
  throw new FormRefusal(
    `The page of this record has no form with ${missing.join(", ")}, so nothing was sent`,
  );
}

/** Those of an order: a name that stands once in each of them, and what each line has there. */
interface Lines {
  readonly name: string;
  readonly own: readonly Preset[];
  readonly values: readonly unknown[];
}

function toldLines(presets: readonly Preset[], { own }: Lines): string {
  const fields = presets.filter(({ isHidden }) => !isHidden);
  const columns = [...new Set(fields.map(({ name }) => name))]
    .map((name) => fields.filter((one) => one.name === name))
    .filter(({ length }) => length === own.length);
  return own
    .map((_, line) => {
      const cells = columns.map((column) => `${column[line]?.name}: ${column[line]?.shown || "(empty)"}`);
      return `${line + 1}. ${cells.join(" | ")}`;
    })
    .join("\n");
}

/** One value for several lines would be a guess, and would take the other lines away. */
function assertNamesEachLine(presets: readonly Preset[], lines: Lines): void {
  const { name, own, values } = lines;
  if (values.length >= own.length) return;
  const example = own.map((_, line) => (line === own.length - 1 ? "new value" : null));
  throw new FormRefusal(
    `The form has ${name} ${own.length} times, once for each line, so nothing was sent. The lines are:\n` +
      `${toldLines(presets, lines)}\n` +
      `Give ${name} as a JSON list with one value for each line in this order, and null for a line that stays: ` +
      `${JSON.stringify(example)} changes only the last one. To take a line away, use the page in the browser`,
  );
}

/** The fields in the same row of a table as the last of these. */
function rowOf(form: string, presets: readonly Preset[], { own }: Lines): readonly Preset[] {
  const at = own.at(-1)?.at ?? 0;
  const begin = form.slice(0, at).toLowerCase().lastIndexOf("<tr");
  const length = form.slice(at).search(/<\/?tr\b|<\/table\b/i);
  return presets.filter((one) => begin >= 0 && one.at > begin && (length < 0 || one.at < at + length));
}

/** A value by which a row is known would make two of one: it stands for no record only where it is empty. */
const standsForNoRecord = (value: string) => /^0*$/.test(value);

/**
 * What the page's own button for another line would add. Each field of a line has to be given, since what the line
 * before holds there says nothing about the new one.
 */
function addedLines(form: string, presets: readonly Preset[], lists: readonly Lines[]) {
  const longer = lists.filter(({ own, values }) => values.length > own.length);
  const [first] = longer;
  if (!first) return undefined;
  const row = rowOf(form, presets, first);
  const names = [
    ...new Set(
      [...row, ...longer.flatMap(({ own }) => own)].toSorted((a, b) => a.at - b.at).map(({ name }) => name),
    ),
  ];
  const hidden = (name: string) => row.find((one) => one.name === name && one.isHidden);
  const given = (name: string) => longer.find((one) => one.name === name)?.values ?? [];
  const lines = Array.from(
    { length: first.values.length - first.own.length },
    (_, at) => first.own.length + at,
  );
  const lacking = names.filter(
    (name) => !hidden(name) && lines.some((line) => (given(name)[line] ?? null) === null),
  );
  if (lacking.length > 0 || longer.some(({ values }) => values.length !== first.values.length))
    throw new FormRefusal(
      `A new line needs a value for each of its fields, so nothing was sent. Give ${names.filter((name) => !hidden(name)).join(", ")} ` +
        `as JSON lists of the same length; "" leaves a field empty. The form now has:\n${toldLines(presets, first)}`,
    );
  if (names.some((name) => !standsForNoRecord(hidden(name)?.value ?? "")))
    throw new FormRefusal(
      "Only the page's own scripts can add a line to this record, so nothing was sent. Do it on the page in the browser",
    );
  const last = [...row, ...longer.flatMap(({ own }) => own)].toSorted((a, b) => a.at - b.at).at(-1);
  return {
    after: last,
    pairs: lines.flatMap((line) =>
      names.map((name): Pair => [name, hidden(name)?.value ?? textForm(given(name)[line])]),
    ),
  };
}

/** One field as it is sent, and as the page had it. */
interface Filled {
  readonly name: string;
  readonly was?: Preset;
  readonly values: readonly string[];
}

function fillIn(form: string, method: string, presets: readonly Preset[], given: Given): Filled[] {
  const shown = shownNamesIn(form);
  const replaced = new Map<Preset, readonly unknown[]>();
  const lists: Lines[] = [];
  const others: Filled[] = [];
  for (const [name, value] of Object.entries(given)) {
    if (value === undefined) continue;
    // Some systems put a hidden value before a box, which says that it may be unticked.
    const own = presets.filter((one) => one.name === name && !(one.isHidden && shown.includes(name)));
    const stands = own.filter(({ isHidden, isChoice }) => !isHidden && !isChoice);
    // A record that had one line while learning may have several.
    const listed = stands.length > 1 && typeof value === "string" ? (parseJson(value) ?? value) : value;
    const values = listed === null ? [] : [listed].flat();
    // A search has no lines: its page shows the field twice, for wide and for narrow windows.
    if (method !== "get" && stands.length > 0 && (stands.length > 1 || values.length > 1)) {
      const lines = { name, own: stands, values };
      assertNamesEachLine(presets, lines);
      lists.push(lines);
      for (const [line, one] of stands.entries())
        if (values[line] !== null) replaced.set(one, [values[line]]);
      continue;
    }
    for (const [at, one] of own.entries()) replaced.set(one, at === 0 ? values : []);
    if (own.length === 0) others.push({ name, values: values.map(textForm) });
  }
  const added = addedLines(form, presets, lists);
  const filled = presets.flatMap((was): Filled[] => [
    { name: was.name, was, values: (replaced.get(was) ?? [was.value]).map(textForm) },
    ...(added && added.after === was
      ? added.pairs.map(([name, value]): Filled => ({ name, values: [value] }))
      : []),
  ]);
  return [...filled, ...others];
}

export type FormAndValues = readonly [
  page: Page,
  actionUrl: string,
  fields: FormFields,
  values: Given,
  shownElsewhere?: string,
];

function fillPage(...[page, actionUrl, fields, values, shownElsewhere = ""]: FormAndValues) {
  const given: Record<string, unknown> = { ...values };
  const { names, hidden, method, record } = fields;
  const form = record
    ? formOfRecord(page, actionUrl, fields, record, values, shownElsewhere)
    : formSentTo(page.html, page.url, actionUrl, { fields: names, method });
  delete given[RECORD_NAME];
  for (const name of record?.chosenBy ?? []) delete given[name];
  if (record && form) assertTakes(form, Object.keys(given));
  const presets = presetsIn(form ?? page.html).filter(
    ({ name, isHidden }) => form || (isHidden && hidden.includes(name)),
  );
  return { form: form ?? "", filled: fillIn(form ?? "", method, presets, given) };
}

/**
 * The form with these values, in the order of the page: a box that is ticked from the start would else arrive as
 * unticked, and what nobody has changed as deleted. A field of null is not sent, but for the hidden one that stands for an
 * unticked box. Without the form only hidden fields are taken, since a page has those of other forms too.
 */
export const filledForm = (...given: FormAndValues): Pair[] =>
  fillPage(...given).filled.flatMap(({ name, values }) => values.map((value): Pair => [name, value]));

/** What the user reads before they agree. Of a name that stands in several lines each one is told, and what is in it. */
export function changesOfForm(...given: FormAndValues): FormChange[] {
  const { form, filled } = fillPage(...given);
  const textOf = toldValuesIn(form);
  const shown = shownNamesIn(form);
  const hidden = filled.flatMap(({ name, was }) => (was?.isHidden && !shown.includes(name) ? name : []));
  const seen = filled.filter(({ name, was, values }) =>
    was ? !was.isHidden : values.length > 0 && !hidden.includes(name),
  );
  const ofName = (name: string) => seen.filter((one) => one.name === name);
  // "Please choose" is no value.
  const told = (name: string, value: string) => value && textOf(name, value);
  const heldBy = ({ name, was }: Filled) => (was ? told(name, was.value) : "");
  const isOf = ({ name, values }: Filled) => values.map((value) => told(name, value)).join(", ");
  return [...new Set(seen.map(({ name }) => name))].flatMap((name) => {
    const fields = ofName(name);
    if (fields.every(({ was, values }) => was && `${values}` === was.value)) return [];
    const isGroup = fields.some(({ was }) => was?.isChoice);
    const joined = (toldOf: (one: Filled) => string) => fields.map(toldOf).filter(Boolean).join(", ");
    if (isGroup) return [{ name, values: [{ was: joined(heldBy), is: joined(isOf) }] }];
    // The first field of a line says what the line is about.
    const first = seen.find((one) => ofName(one.name).length === fields.length)?.name ?? name;
    const lines = fields.length > 1 && first !== name ? ofName(first).map(isOf) : [];
    const values = fields.map((one, at) => ({
      ...(lines[at] && { line: lines[at] }),
      was: heldBy(one),
      is: isOf(one),
    }));
    return [{ name, values }];
  });
}
