/*
 * In a list that somebody keeps by hand, "85欠" stands among amounts, "7.3." among dates, and totals among the rows. A formula or a
 * script passes over the first ones and counts the others twice, and its result looks right. So the model is told.
 */
import { columnLetters } from "../../../shared/sheet-cells/index.ts";
import { cutWithMark, oneLine } from "../../../shared/values/index.ts";
import { ourWords } from "./markdown.ts";
import { rangesText } from "./reading.ts";
import { HEAD_ROWS, headIn } from "./table-head.ts";

/** What is stored, whatever it looks like. */
export type EntryKind = "figure" | "day" | "text" | undefined;

interface Row {
  readonly number: number;
  readonly cells: readonly string[];
  readonly kinds: readonly EntryKind[];
}

const MAX_FORMS = 15;
const MAX_SHOWN = 40;
/** Of a column's entries, for it to be one of amounts: those that are numbers, and those that have digits. */
const LEAST_FIGURES = 1 / 3;
const LEAST_WITH_DIGITS = 4 / 5;

/** `rows` are those of one sheet that hold anything. */
export function typedByHand(rows: readonly Row[]): string[] {
  const body = rows.slice(headIn(rows.slice(0, HEAD_ROWS).map(({ cells }) => cells)) + 1);
  const totals = totalsIn(body);
  const areTotals = new Set(totals);
  const entries = body.filter(({ number }) => !areTotals.has(number));
  const forms = formsAmongOthers(entries);
  const more = forms.length > MAX_FORMS ? `; and ${forms.length - MAX_FORMS} other forms` : "";
  const below = entries.filter(
    ({ number, kinds }) => number > (totals.at(-1) ?? number) && kinds.includes("figure"),
  );
  return [
    forms.length
      ? ourWords(
          `[Texts among figures or dates, which formulas skip and a script must read for itself: ${forms.slice(0, MAX_FORMS).join("; ")}${more}. Leave no amount or date out unsaid: tell the user how you have read it, and ask where it may mean two things. A heading or a name is none, and needs no word.]`,
        )
      : "",
    totals.length
      ? ourWords(
          `[Rows with the sum of those above: ${rangesText(totals)}. Look at each: a total is no entry, so count no amount twice, but an entry can have such an amount by chance.${below.length ? ` Below the last one stand amounts that it leaves out: ${rangesText(below.map(({ number }) => number))}.` : ""}]`,
        )
      : "",
  ];
}

/** Most columns hold one kind, and a large sheet has a million cells. */
function columnsWith(rows: readonly Row[], wanted: readonly EntryKind[]): ReadonlySet<number> {
  const found = new Set<number>();
  for (const { kinds } of rows)
    kinds.forEach((kind, column) => {
      if (wanted.includes(kind)) found.add(column);
    });
  return found;
}

/** Each form once, such as "85欠" for "120欠" too. */
function formsAmongOthers(rows: readonly Row[]): string[] {
  const [stored, texts] = [columnsWith(rows, ["figure", "day"]), columnsWith(rows, ["text"])];
  const columns: { kind: EntryKind; place: string; text: string }[][] = [];
  for (const { number, cells, kinds } of rows)
    kinds.forEach((kind, column) => {
      if (!stored.has(column) || !texts.has(column)) return;
      const text = oneLine(cells[column] ?? "");
      if (!kind || !/[\p{L}\p{N}]/u.test(text)) return;
      columns[column] ??= [];
      columns[column].push({ kind, place: `${columnLetters(column + 1)}${number}`, text });
    });
  return columns.flatMap((entries) => {
    const count = (isMeant: (entry: (typeof entries)[number]) => boolean) => entries.filter(isMeant).length;
    const isOfFigures =
      count(({ kind }) => kind === "figure") >= LEAST_FIGURES * entries.length &&
      count(({ text }) => /\p{Nd}/u.test(text)) >= LEAST_WITH_DIGITS * entries.length;
    const days = count(({ kind }) => kind === "day");
    const isOfDays = days > 0 && 2 * (days + count(isLikeDay)) >= entries.length;
    const forms = new Map<string, { first: string; others: number }>();
    for (const entry of entries) {
      if (entry.kind !== "text" || !(isOfFigures || (isOfDays && isLikeDay(entry)))) continue;
      const form = entry.text.replace(/\p{Nd}+/gu, "0");
      const known = forms.get(form);
      if (known) known.others += 1;
      else forms.set(form, { first: `${entry.place} "${cutWithMark(entry.text, MAX_SHOWN)}"`, others: 0 });
    }
    return [...forms.values()].map(({ first, others }) =>
      others ? `${first} and ${others} like it` : first,
    );
  });
}

const isLikeDay = ({ kind, text }: { readonly kind: EntryKind; readonly text: string }) =>
  kind === "text" && /^\p{Nd}/u.test(text);

/** The amounts of some rows, by column. */
type Sums = Map<number, { sum: number; count: number }>;

function addTo(sums: Sums, column: number, amount: number): void {
  const { sum, count } = sums.get(column) ?? { sum: 0, count: 0 };
  sums.set(column, { sum: sum + amount, count: count + 1 });
}

/** Those that number their rows. */
const countingColumns = (rows: readonly Row[], withFigures: ReadonlySet<number>): number[] =>
  [...withFigures].filter((column) => {
    const numbers = rows.flatMap(({ cells, kinds }) =>
      kinds[column] === "figure" ? amountIn(cells[column]) : [],
    );
    const steps = numbers.filter((number, index) => number - 1 === numbers[index - 1]);
    return 2 * steps.length > numbers.length - 1;
  });

/** Of names, days and the like, those that most rows have. */
const usualColumns = (rows: readonly Row[]): number[] =>
  [...columnsWith(rows, ["text", "day"])].filter(
    (column) =>
      2 * rows.filter(({ cells, kinds }) => cells[column]?.trim() && kinds[column] !== "figure").length >
      rows.length,
  );

/**
 * Rows with the sum of those above, or of all sections. 30 may follow 10 and 20 by chance, so they have no number of their own, and
 * lack what most rows have, such as a name, or all their figures are such sums and have enough digits. Who adds up by hand takes in
 * the amounts in texts, and a formula does not.
 */
function totalsIn(rows: readonly Row[]): number[] {
  const totals: number[] = [];
  const withFigures = columnsWith(rows, ["figure"]);
  const counting = countingColumns(rows, withFigures);
  const usual = usualColumns(rows);
  const ofAll: readonly [figures: Sums, read: Sums] = [new Map(), new Map()];
  let ofSection: typeof ofAll = [new Map(), new Map()];
  for (const { number, cells, kinds } of rows) {
    const figures = [...kinds.keys()].filter((column) => kinds[column] === "figure");
    const summed = figures.filter((column) => {
      const amount = amountIn(cells[column]);
      return [...ofSection, ...ofAll].some((sums) => {
        const { sum, count } = sums.get(column) ?? { sum: 0, count: 0 };
        return amount !== 0 && count > 1 && Math.abs(sum - amount) < HALF_CENT;
      });
    });
    const digits = summed.map((column) => (cells[column] ?? "").replace(/\D|[0.,]+$/g, "")).join("");
    const isNoChance = summed.length === figures.length && digits.length >= LEAST_DIGITS;
    const isLikely =
      2 * summed.length > figures.length &&
      summed.some((column) => Math.abs(amountIn(cells[column])) >= LEAST_SUM) &&
      usual.some((column) => !cells[column]?.trim());
    if ((isNoChance || isLikely) && !figures.some((column) => counting.includes(column))) {
      totals.push(number);
      ofSection = [new Map(), new Map()];
      continue;
    }
    kinds.forEach((kind, column) => {
      const amount = kind === "day" || !withFigures.has(column) ? 0 : amountIn(cells[column]);
      if (!kind || !amount) return;
      for (const [figures, read] of [ofSection, ofAll]) {
        if (kind === "figure") addTo(figures, column, amount);
        addTo(read, column, amount);
      }
    });
  }
  return totals;
}

const HALF_CENT = 0.005;
/** Without zeros at the end: 100 and 100 make 200 in many lists. */
const LEAST_DIGITS = 4;
/** Of guests or pieces, one number is easily that of two others. */
const LEAST_SUM = 10;

/** As it is shown. 0 for a text with several numbers, or none. */
function amountIn(text = ""): number {
  const plain = Number(text);
  if (!Number.isNaN(plain)) return plain;
  const [amount = "", ...others] = text.match(/-?\d(?:[\d.,]*\d)?/g) ?? [];
  if (others.length) return 0;
  return Number(amount.replace(/[.,](?=\d{3}(?!\d))/g, "").replace(",", ".")) || 0;
}
