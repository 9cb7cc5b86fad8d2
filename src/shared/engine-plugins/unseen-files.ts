import { fieldsOf, parseJson } from "../values/index.ts";

/**
 * Tells a command which workbooks have changed since a call last showed the model what they hold, as a record of
 * `UnseenWorkbook` by their digests: a place that the model names there may be another one now.
 */
export const UNSEEN_FILES_VARIABLE = "TOVIX_UNSEEN_FILES";

export interface UnseenWorkbook {
  /** For the model: what stands in another place now. */
  readonly moved: string;
  /** Where something else stands now. Null where nobody can tell. */
  readonly areas: readonly SheetArea[] | null;
}

export interface SheetArea {
  readonly sheet: string;
  readonly rows: Span;
  readonly columns: Span;
}

/** From 1. */
export type Span = readonly [first: number, last: number];

export const unseenWorkbook = (written: string, digest: string): UnseenWorkbook | undefined =>
  fieldsOf(parseJson(written))[digest] as UnseenWorkbook | undefined;

export const haveCellInCommon = (one: SheetArea, other: SheetArea): boolean =>
  one.sheet === other.sheet && meet(one.rows, other.rows) && meet(one.columns, other.columns);

const meet = (one: Span, other: Span): boolean => one[0] <= other[1] && other[0] <= one[1];
