import { clamp, firstText, isPlainRecord, type LooseRecord, listOf } from "../../../shared/values/index.ts";

export interface TableColumn {
  key: string;
  label: string;
  /** Whether every filled cell holds a number. */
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

const isNumber = (value: unknown): boolean =>
  typeof value === "number" || (typeof value === "string" && /^\s*[+-]?(?:\d+\.?\d*|\.\d+)\s*$/.test(value));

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
    return { ...column, isNumeric: filled.length > 0 && filled.every(isNumber) };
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
  return isNumeric ? Number(one) - Number(other) : words.compare(cellText(one), cellText(other));
}

/** A long table scrolls within its bounds. */
export const tableHeight = (rowCount: number): number => clamp(rowCount * 40 + 56, 160, 420);
