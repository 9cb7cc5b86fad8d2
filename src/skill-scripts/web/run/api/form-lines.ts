/* The lines of a form, as those of an order: each has the same fields. */
import { textForm } from "../plan/bindings.ts";
import { type Control, choicesIn, type Preset } from "./controls.ts";
import { FormRefusal, readableText } from "./html.ts";

/** A name that stands once in each line, and what each line is to have there. */
export interface Column {
  readonly name: string;
  readonly own: readonly Preset[];
  readonly values: readonly unknown[];
}

const isText = ({ isHidden, isChoice }: Preset) => !isHidden && !isChoice;

/** The fields of the longest of the columns that stand in several lines. */
export function longestColumn(controls: readonly Control[]): readonly Control[] {
  const columns = new Map<string, Control[]>();
  for (const one of controls.filter(isText)) columns.set(one.name, [...(columns.get(one.name) ?? []), one]);
  const [longest = []] = [...columns.values()].sort((left, right) => right.length - left.length);
  return longest.length > 1 ? longest : [];
}

/**
 * The box of each line, undefined for a line that has none: the empty lines of an order often lack the one that removes a
 * line. Null where the boxes do not belong to lines.
 */
export function boxesOfLines(
  controls: readonly Control[],
  boxes: readonly Control[],
): (Control | undefined)[] | null {
  const column = longestColumn(controls);
  const rows = column.map(({ row }) => row);
  if (new Set(rows.map((row) => row?.[0])).size < rows.length || rows.includes(null)) {
    const inOrder = [...column, ...boxes].toSorted((left, right) => left.at - right.at);
    const takeTurns = inOrder.every((one, at) => at === 0 || one.isBox !== inOrder[at - 1]?.isBox);
    return column.length > 0 && boxes.length === column.length && takeTurns ? [...boxes] : null;
  }
  const inRows = rows.map((row) => boxes.filter(({ at }) => row && row[0] < at && at < row[1]));
  const isInLines = inRows.flat().length === boxes.length && inRows.every(({ length }) => length < 2);
  return isInLines && boxes.length > 0 ? inRows.map(([box]) => box) : null;
}

/** What a line is about, as its row says it beside its fields. */
export function wordsOfLine(form: string, { row }: Preset): string {
  if (!row) return "";
  const cells = readableText(form.slice(...row).replace(/<input\b[^<>]*>/gi, "")).split(/\s*\|\s*|\n/);
  return cells.filter((cell) => /\p{L}/u.test(cell)).join(" ");
}

function columnsOf(controls: readonly Preset[], length: number) {
  const fields = controls.filter(isText);
  return [...new Set(fields.map(({ name }) => name))]
    .map((name) => fields.filter((one) => one.name === name))
    .filter((column) => column.length === length);
}

export function toldLines(form: string, controls: readonly Preset[], own: readonly Preset[]): string {
  const columns = columnsOf(controls, own.length);
  return own
    .map((one, line) => {
      const cells = columns.map(
        (column) => `${column[line]?.name}: ${column[line]?.shown.replace(/\s+/g, " ") || "(empty)"}`,
      );
      return `${line + 1}. ${[...cells, wordsOfLine(form, one)].filter(Boolean).join(" | ")}`;
    })
    .join("\n");
}

/** How many lines there are up to the last one with a text. Many forms end with empty ones, whose lists propose a choice. */
export function countOfFilled(
  form: string,
  controls: readonly Preset[],
  { length }: readonly Preset[],
): number {
  const choices = choicesIn(form);
  const all = columnsOf(controls, length);
  const texts = all.filter(([first]) => !choices.has(first?.name ?? ""));
  const columns = texts.length > 0 ? texts : all;
  return (
    Array.from({ length }, (_, line) => columns.some((column) => column[line]?.value)).lastIndexOf(true) + 1
  );
}

/** One value for several lines would be a guess, and would take the other lines away. */
export function assertNamesEachLine(form: string, controls: readonly Preset[], column: Column): void {
  const { name, own, values } = column;
  const count = countOfFilled(form, controls, own);
  if (values.length > 0 && values.length >= count) return;
  const example = own
    .slice(0, Math.max(count, 1))
    .map((_, line, all) => (line === all.length - 1 ? "new value" : null));
  throw new FormRefusal(
    `The form has ${name} ${own.length} times, once for each line, so nothing was sent. The lines are:\n` +
      `${toldLines(form, controls, own)}\n` +
      `Give ${name} as a JSON list with one value for each line in this order, and null for a line that stays: ` +
      `${JSON.stringify(example)} changes only the last one that is filled in. To take a line away, use the page in the browser`,
  );
}

/** The fields in the same row of a table as the last of these. */
function rowOf(controls: readonly Preset[], { own }: Column): readonly Preset[] {
  const row = own.at(-1)?.row;
  return controls.filter((one) => row && one.at > row[0] && one.at < row[1]);
}

/** A value by which a row is known would make two of one: it stands for no record only where it is empty. */
const standsForNoRecord = (value: string) => /^0*$/.test(value);

/**
 * What the page's own button for another line would add. Each field of a line has to be given, since what the line
 * before holds there says nothing about the new one.
 */
export function addedLines(form: string, controls: readonly Preset[], lists: readonly Column[]) {
  const longer = lists.filter(({ own, values }) => values.length > own.length);
  const [first] = longer;
  if (!first) return undefined;
  const row = rowOf(controls, first);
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
        `as JSON lists of the same length; "" leaves a field empty. The form now has:\n${toldLines(form, controls, first.own)}`,
    );
  if (names.some((name) => !standsForNoRecord(hidden(name)?.value ?? "")))
    throw new FormRefusal(
      "Only the page's own scripts can add a line to this record, so nothing was sent. Do it on the page in the browser",
    );
  const last = [...row, ...longer.flatMap(({ own }) => own)].toSorted((a, b) => a.at - b.at).at(-1);
  return {
    after: last,
    pairs: lines.flatMap((line) =>
      names.map((name): [name: string, value: string] => [
        name,
        hidden(name)?.value ?? textForm(given(name)[line]),
      ]),
    ),
  };
}
