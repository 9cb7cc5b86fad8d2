import {
  firstText,
  isPlainRecord,
  type LooseRecord,
  listOf,
  textOrder,
  withPlainDigits,
  writtenNumber,
} from "../../../shared/values/index.ts";

export interface TableColumn {
  key: string;
  label: string;
  /** Whether every filled cell holds a number, all with the same unit if any. Some may lack their currency. */
  isNumeric: boolean;
  /** As in 1.234,5. */
  hasDecimalComma: boolean;
}

export interface TableModel {
  columns: TableColumn[];
  /** The cells of each row in the order of the columns. */
  rows: unknown[][];
}

function readColumn(column: unknown): { key: string; label: string }[] {
  if (typeof column === "string") return column ? [{ key: column, label: column }] : [];
  if (!isPlainRecord(column)) return [];
  const { key, field, label, title } = column;
  const id = firstText(key, field, label);
  return id ? [{ key: id, label: firstText(label, title, key, field) }] : [];
}

const isEmpty = (value: unknown): boolean => value === undefined || value === null || value === "";

/** Only a currency may stand before the number: INV-1048 and Day 1 are names. */
const FIGURE =
  /^((?:[A-Z]{3}\s+|[A-Z]{0,3}\p{Sc}\s*|\p{L}\.\p{L}\.?\s+)?)([-+\u2212]?[\d.,\u066b\u066c]+)(\D*)$/u;

/** As in 1 234,5, 1’234.5 and 1'234.5. A common blank stands in telephone numbers too. */
const BETWEEN_THOUSANDS = /(?<=\d)[\u00a0\u202f\u2019'](?=\d{3})/g;
/** As in 75,- and 75.–. */
const NO_CENTS = /(?<=\d)[.,][-\u2013\u2014]+(?=\D*$)/u;

/** 200 beside "3 Mio." may be more or less. */
const isCurrency = (unit = "") => /^\s*(?:[A-Z]{3}|\p{Sc})\s*$/u.test(unit);

const partsOf = (value: unknown): string[] =>
  (typeof value === "string" &&
    FIGURE.exec(withPlainDigits(value.replace(BETWEEN_THOUSANDS, "").replace(NO_CENTS, "")))?.slice(1)) ||
  [];

function figureIn(value: unknown, hasDecimalComma: boolean): { number: number; unit: string } | null {
  if (typeof value === "number") return { number: value, unit: "" };
  const [before, figure = "", after] = partsOf(value);
  const plain = figure.replace("+", "").replace("\u2212", "-");
  const number = writtenNumber(hasDecimalComma ? plain.replaceAll(".", "").replace(",", ".") : plain);
  return number === null ? null : { number, unit: `${before}${after}` };
}

const WITH_POINT = /^\D?(?:\d*|\d{1,3}(?:,\d{2,3})+)(?:\.\d*)?$/;
const WITH_COMMA = /^\D?(?:\d+|[1-9]\d{0,2}(?:\.\d{3})+)(?:,\d+)?$/;

/** "1.250" alone can mean two things. Beside 980 its point stands between thousands, and beside 1.5 before decimals. */
function writesDecimalComma(values: readonly unknown[]): boolean {
  const figures = values.flatMap((value) => partsOf(value)[1] ?? []);
  const isMeant = figures.some((figure) => figure.includes(".") || !WITH_POINT.test(figure));
  return isMeant && figures.every((figure) => WITH_COMMA.test(figure));
}

export function readTable(block: LooseRecord): TableModel {
  const source = listOf(block.rows);
  const declared = listOf(block.columns).flatMap(readColumn);
  const names = declared.length
    ? declared
    : Object.keys(source.find(isPlainRecord) ?? {}).map((key) => ({ key, label: key }));
  const rows = source.map((row) =>
    names.map(({ key }, index) =>
      Array.isArray(row) ? row[index] : isPlainRecord(row) ? row[key] : undefined,
    ),
  );
  const columns = names.map((column, index) => {
    const filled = rows.map((row) => row[index]).filter((value) => !isEmpty(value));
    const hasDecimalComma = writesDecimalComma(filled);
    const units = new Set(filled.map((value) => figureIn(value, hasDecimalComma)?.unit));
    const isOfOne = units.size === 1 || (units.size === 2 && units.has("") && [...units].some(isCurrency));
    return { ...column, isNumeric: isOfOne && !units.has(undefined), hasDecimalComma };
  });
  return { columns, rows };
}

export function cellText(value: unknown): string {
  if (isEmpty(value)) return "";
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}

const compareWords = textOrder(undefined, { numeric: true });

/** The order of two cells of a column; empty ones come last in either direction. */
export function compareCells(
  one: unknown,
  other: unknown,
  { isNumeric, hasDecimalComma }: Pick<TableColumn, "isNumeric" | "hasDecimalComma">,
  isDescending: boolean,
): number {
  if (isEmpty(one) || isEmpty(other))
    return (Number(isEmpty(one)) - Number(isEmpty(other))) * (isDescending ? -1 : 1);
  const [first, second] = isNumeric ? [one, other].map((value) => figureIn(value, hasDecimalComma)) : [];
  return first && second ? first.number - second.number : compareWords(cellText(one), cellText(other));
}

const FEWEST_SUMMED = 3;
/** What was rounded for show may add up to a little more or less. */
const ROUNDED_AWAY = 0.01;

/** Whether the last row sums up those above it. An average or a share may stand beside the sums. */
export function endsWithTotal({ columns, rows }: TableModel): boolean {
  const [above, last] = [rows.slice(0, -1), rows.at(-1) ?? []];
  if (above.length < FEWEST_SUMMED || columns[0]?.isNumeric) return false;
  const isSum = columns.flatMap(({ isNumeric, hasDecimalComma }, index) => {
    const numberIn = (row: readonly unknown[]) => figureIn(row[index], hasDecimalComma)?.number ?? 0;
    const total = numberIn(last);
    if (!isNumeric || total === 0) return [];
    const sum = above.reduce((before, row) => before + numberIn(row), 0);
    return Math.abs(sum - total) <= Math.abs(total) * ROUNDED_AWAY;
  });
  return isSum.includes(true) && isSum.filter(Boolean).length * 2 >= isSum.length;
}

/** Up to this many stand there as they are: nobody looks for a row or two that only scrolling would show. */
const MOST_WHOLE_ROWS = 20;

export const tableHeight = (rowCount: number): number =>
  rowCount > MOST_WHOLE_ROWS ? 420 : Math.max(rowCount * 40 + 56, 160);
