/* Rows that come into a table of Word beside one that is there, and look like the others. */
import type { Element, Node } from "@xmldom/xmldom";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { MARKS } from "../word/pictures.ts";
import { addParagraph } from "./clauses.ts";
import { NOT_SET, settingOf } from "./looks.ts";
import { markRow, moveBlock } from "./moved-blocks.ts";
import { childOf, childrenOf, nearest, paragraphsIn, textOfParagraph } from "./paragraphs.ts";
import type { Tracking } from "./tracked-changes.ts";

export const cellsOf = (row: Element) =>
  elementsIn(row, "tc").filter((cell) => nearest(cell, ["tr"]) === row);

/** With an empty place for each further column that a cell of Word goes over. */
export const columnsOf = (row: Element): (Element | null)[] =>
  cellsOf(row).flatMap((cell) => {
    const span = elementsIn(cell, "gridSpan").find((one) => nearest(one, ["tc"]) === cell);
    return [cell, ...Array.from({ length: Number(span?.getAttribute("w:val") || 1) - 1 }, () => null)];
  });

export interface NewRows {
  /** The texts of their columns. */
  readonly above: readonly (readonly string[])[];
  readonly below: readonly (readonly string[])[];
}

export type RowsThatMove = ReadonlyMap<readonly string[], Element>;

/** To be called before the words of `row` change. */
export function addRows(
  row: Element,
  { above, below }: NewRows,
  moving: RowsThatMove,
  tracking: Tracking | null,
): void {
  const [likeAbove, likeBelow] = [rowLike(row, -1), rowLike(row, 1)];
  const add = (texts: readonly string[], like: Element, next: Node | null): Element => {
    const moved = moving.get(texts);
    if (!moved) return addRow(row, next, { like, texts, tracking });
    if (moved !== next) moveBlock(moved, { parent: row.parentNode, next }, tracking);
    return moved;
  };
  for (const texts of above) add(texts, likeAbove, row);
  let last = row;
  for (const texts of below) last = add(texts, likeBelow, last.nextSibling);
}

export const rowsAround = (row: Element): Element[] => {
  const table = nearest(row, ["tbl"]);
  return table ? elementsIn(table, "tr").filter((one) => nearest(one, ["tbl"]) === table) : [row];
};

const boldCellsIn = (row: Element) =>
  cellsOf(row).filter((cell) => elementsIn(cell, "b").some((one) => !NOT_SET.test(settingOf(one)))).length;

/**
 * The first row of a table is often its header and the last one its sum, so one between them tells more. There may be sums and
 * headings among these too, which stand out.
 */
function rowLike(row: Element, side: -1 | 1): Element {
  const rows = rowsAround(row);
  const beside = rows[rows.indexOf(row) + side];
  const formOf = (one: Element) => columnsOf(one).map(Boolean).join();
  const rankOf = (one: Element) => (one === rows[0] ? 0 : one === rows.at(-1) ? 1 : 2);
  if (!beside || formOf(beside) !== formOf(row)) return row;
  const isPlainer = rankOf(beside) === rankOf(row) && boldCellsIn(beside) < boldCellsIn(row);
  return rankOf(beside) > rankOf(row) || isPlainer ? beside : row;
}

const OF_ONE_ROW = ["ins", "del", "trPrChange", "cellIns", "cellDel", "cellMerge", "tcPrChange", "vMerge"];

interface Row {
  readonly like: Element;
  readonly texts: readonly string[];
  readonly tracking: Tracking | null;
}

/** It stands in its place before it is filled, since each mark of a change looks there for a number of its own. */
function addRow(beside: Element, next: Node | null, { like, texts, tracking }: Row): Element {
  const row = elementLike(like, "tr");
  beside.parentNode?.insertBefore(row, next);
  for (const one of childrenOf(like))
    if (["tblPrEx", "trPr"].includes(one.localName ?? "")) row.appendChild(one.cloneNode(true));
  const cells = columnsOf(like).map((cell) => cell && (row.appendChild(cell.cloneNode(true)) as Element));
  for (const [column, cell] of cells.entries()) if (cell) fill(cell, texts[column] ?? "", tracking);
  const formats = [row, ...cells].flatMap(
    (one) => (one && childOf(one, one === row ? "trPr" : "tcPr")) ?? [],
  );
  remove(...formats.flatMap((format) => OF_ONE_ROW.flatMap((name) => elementsIn(format, name))));
  if (tracking) markRow(row, "ins", tracking);
  goOnFromAbove(row, tracking);
  return row;
}

/** Line ends behind the last words stay: they leave room, such as to sign. */
export const withRoomBelow = (text: string): string => text.replace(/^\s+(?=\S)|[^\S\n]+$/g, "");

/** Whoever copies a row names its picture, which belongs to that row alone. */
function fill(cell: Element, given: string, tracking: Tracking | null): void {
  const text = withRoomBelow(given.replace(MARKS, ""));
  const lines = paragraphsIn(cell);
  const like = lines.find((one) => textOfParagraph(one).trim()) ?? lines[0];
  const line = like && addParagraph(like, text, tracking);
  remove(...childrenOf(cell).filter(({ localName }) => localName !== "tcPr"));
  if (line) cell.appendChild(line);
}

const BEFORE_MERGE = ["cnfStyle", "tcW", "gridSpan", "hMerge"];
const LETTER = /\p{L}/u;

const mergeOf = (cell: Element | null | undefined) =>
  cell && elementsIn(cell, "vMerge").find((one) => nearest(one, ["tc"]) === cell);

const begins = (merge: Element) => merge.getAttribute("w:val") === "restart";

const textOfCell = (cell: Element | null | undefined) =>
  cell ? paragraphsIn(cell).map(textOfParagraph).join("\n").trim() : "";

function addMerge(cell: Element, isFirst: boolean): void {
  const format =
    childOf(cell, "tcPr") ?? (cell.insertBefore(elementLike(cell, "tcPr"), cell.firstChild) as Element);
  const next = childrenOf(format).find(({ localName }) => !BEFORE_MERGE.includes(localName ?? ""));
  const merge = format.insertBefore(elementLike(format, "vMerge"), next ?? null) as Element;
  if (isFirst) merge.setAttribute("w:val", "restart");
}

/** Whether a column names groups, so that none of its cells is empty but those below a name. Remarks may be merged, too. */
function namesGroups(rows: readonly Element[], column: number): boolean {
  const cells = rows.slice(1).map((row) => columnsOf(row)[column]);
  return cells.some(mergeOf) && cells.every((cell) => mergeOf(cell) || textOfCell(cell));
}

/** A cell below one that goes over several rows is a part of that if it is empty, or names the same again. */
function goOnFromAbove(row: Element, tracking: Tracking | null): void {
  const rows = rowsAround(row);
  const before = rows.slice(0, rows.indexOf(row));
  const above = before.at(-1);
  const columns = above ? columnsOf(above) : [];
  for (const [column, cell] of columnsOf(row).entries()) {
    const over = columns[column];
    if (!cell || !over) continue;
    const merge = mergeOf(over);
    const first = before.findLast((one) => {
      const ofRow = mergeOf(columnsOf(one)[column]);
      return !ofRow || begins(ofRow);
    });
    const [text, name] = [textOfCell(cell), textOfCell(first && columnsOf(first)[column])];
    if (text && (text !== name || !LETTER.test(text))) continue;
    // Nobody could decide about a cell that is merged only now.
    const others = rows.filter((one) => one !== row);
    if (!merge && (tracking || before.length < 2 || !namesGroups(others, column))) continue;
    if (!merge) addMerge(over, true);
    if (text) fill(cell, "", tracking);
    addMerge(cell, false);
  }
}

function exchange(one: Element, other: Element): void {
  const [row, next] = [one.parentNode, one.nextSibling];
  other.parentNode?.insertBefore(one, other);
  row?.insertBefore(other, next);
}

/** A group whose first row goes keeps its name in the next one. To be called before the words of the `leaving` rows go. */
export function handOnGroups(leaving: readonly Element[]): void {
  for (const row of leaving) {
    const rows = rowsAround(row);
    const below = rows.slice(rows.indexOf(row) + 1);
    for (const [column, cell] of columnsOf(row).entries()) {
      const merge = mergeOf(cell);
      if (!cell || !merge || !begins(merge)) continue;
      const end = below.findIndex((one) => {
        const next = mergeOf(columnsOf(one)[column]);
        return !next || begins(next);
      });
      const ofGroup = end < 0 ? below : below.slice(0, end);
      const heir = ofGroup.find((one) => !leaving.includes(one));
      const other = heir && columnsOf(heir)[column];
      if (other) exchange(cell, other);
      else remove(merge);
    }
  }
}

/**
 * New rows above a group that name it belong to it. To be called once the words of `row`, its first one, have changed. A merged
 * cell that was empty `before`, such as one for remarks, gave its name to none of them.
 */
export function joinRowsAbove(row: Element, before: ReadonlyMap<Element, string>): void {
  const rows = rowsAround(row);
  const joinCells = (upper: Element, lower: Element) => {
    const below = columnsOf(lower);
    const joined = columnsOf(upper).filter((cell, column) => {
      const [other, text] = [below[column], textOfCell(cell)];
      const [merge, name] = [mergeOf(other), textOfCell(other)];
      if (!cell || !other || !merge || !begins(merge) || mergeOf(cell) || !LETTER.test(text)) return false;
      const hadName = paragraphsIn(other).some((one) => before.get(one));
      if (name ? text !== name : !hadName) return false;
      merge.removeAttribute("w:val");
      fill(other, "", null);
      addMerge(cell, true);
      return true;
    });
    return joined.length > 0;
  };
  for (let index = rows.indexOf(row); index > 1; index -= 1) {
    const [upper, lower] = [rows[index - 1], rows[index]];
    if (!upper || !lower || !joinCells(upper, lower)) return;
  }
}
