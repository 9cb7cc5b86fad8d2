import {
  clamp,
  firstText,
  isPlainRecord,
  type LooseRecord,
  listOf,
  withPlainDigits,
  writtenNumber,
} from "../../../shared/values/index.ts";

export interface TableColumn {
  key: string;
  label: string;
  /** Whether every filled cell holds a number, all with the same unit if any. */
  isNumeric: boolean;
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
const FIGURE = /^((?:[A-Z]{3}\s+|[A-Z]{0,3}\p{Sc}\s*|\p{L}\.\p{L}\.?\s+)?)([-+]?[\d.,\u066b\u066c]+)(\D*)$/u;

function figureIn(value: unknown): { readonly number: number; readonly unit: string } | null {
  if (typeof value === "number") return { number: value, unit: "" };
  const [, before, figure, after] = (typeof value === "string" && FIGURE.exec(withPlainDigits(value))) || [];
  const number = writtenNumber(figure?.replace("+", "") ?? "");
  return number === null ? null : { number, unit: `${before}${after}` };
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
    const units = new Set(filled.map((value) => figureIn(value)?.unit));
    return { ...column, isNumeric: units.size === 1 && !units.has(undefined) };
  });
  return { columns, rows };
}

export function cellText(value: unknown): string {
  if (isEmpty(value)) return "";
  return typeof value === "object" ? JSON.stringify(value) : String(value);
}

const words = new Intl.Collator(undefined, { numeric: true });

/** The order of two cells of a column; empty ones come last in either direction. */
export function compareCells(
  one: unknown,
  other: unknown,
  { isNumeric, isDescending }: { isNumeric: boolean; isDescending: boolean },
): number {
  if (isEmpty(one) || isEmpty(other))
    return (Number(isEmpty(one)) - Number(isEmpty(other))) * (isDescending ? -1 : 1);
  const [first, second] = isNumeric ? [figureIn(one), figureIn(other)] : [];
  return first && second ? first.number - second.number : words.compare(cellText(one), cellText(other));
}

/** A long table scrolls within its bounds. */
export const tableHeight = (rowCount: number): number => clamp(rowCount * 40 + 56, 160, 420);
