/*
 * Who writes rows anew in another order leaves remarks and colours in their old cells, now beside other contents, and other
 * lists in their old order.
 */
import type { OfficePackage } from "../office-package.ts";
import { NOTE, relatedParts } from "./inserted-lines.ts";
import { listedCells } from "./listed-cells.ts";
import { formulasOnPartedLists, partedBySorting, type SortedRows } from "./paired-lists.ts";
import type { Change } from "./sheet-changes.ts";
import { attributeOf, cellName, scanSheet, sharedTexts, textOfCell } from "./sheet-text.ts";

/** `before` has the sheets as they were, with the new rows and columns. */
export async function leftByRewrittenRows(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  before: ReadonlyMap<string, string>,
  changes: ReadonlyMap<string, readonly Change[]>,
) {
  const [list] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const shared = list ? [...sharedTexts(await workbook.text(list))] : [];
  const [remarks, looks]: [string[], string[]] = [[], []];
  const moved: SortedRows[] = [];
  for (const [sheet, ofSheet] of changes) {
    // A sheet whose changes all lie in one row cannot have its rows in another order. An empty
    // list passes `every` as well, so the lists of columns below have entries, without which
    // `reduce` would throw.
    if (ofSheet.every(({ row }) => row === ofSheet[0]?.row)) continue;
    const xml = before.get(sheet) ?? "";
    const formerRows = rowsMoved(xml, ofSheet, shared);
    if (!formerRows.size) continue;
    // Both ends of a move count: if row 5 now has what stood in row 9, then 5 and 9 are both in
    // the set, and so is a remark in either.
    const left = new Set([...formerRows].flat());
    const columns = ofSheet.map(({ column }) => column);
    moved.push({
      ...{ sheet: sheet.toLowerCase(), fromColumn: least(columns), toColumn: most(columns) },
      ...{ fromRow: least([...left]), toRow: most([...left]) },
      newRows: new Map([...formerRows].map(([row, former]) => [former, row])),
    });
    // The row is read off the end of a place such as "J98". A place without digits there gives
    // NaN, which `left` does not have.
    for (const name of await relatedParts(workbook, parts.get(sheet) ?? ""))
      for (const [, , place = ""] of (await workbook.text(name)).matchAll(NOTE))
        if (left.has(Number(/\d+$/.exec(place)?.[0]))) remarks.push(`${sheet}!${place}`);
    const formerStyles = stylesIn(xml);
    const styles = stylesIn(await workbook.text(parts.get(sheet) ?? ""));
    // The look is compared with that of the content's former cell, not with what this cell had: a
    // text that came from row 9 to row 5 is listed if the style now in row 5 differs from the one
    // that was in row 9.
    for (const { column, row } of ofSheet) {
      const former = formerRows.get(row);
      if (former && styles.get(cellName(column, row)) !== formerStyles.get(cellName(column, former)))
        looks.push(`${sheet}!${cellName(column, row)}`);
    }
  }
  const pairing = moved.length ? await formulasOnPartedLists(workbook, parts, partedBySorting(moved)) : [];
  return {
    ...(pairing.length && { pairsToCheck: listedCells(pairing.map(([place]) => place)) }),
    ...(remarks.length && { remarksToCheck: listedCells([...new Set(remarks)]) }),
    ...(looks.length && { looksToCheck: listedCells(looks) }),
  };
}

/** `Math.min` takes no list as long as a year of orders. */
const least = (numbers: readonly number[]) => numbers.reduce((one, other) => Math.min(one, other));
const most = (numbers: readonly number[]) => numbers.reduce((one, other) => Math.max(one, other));

interface Texts {
  /**
   * Counts repeated texts too, so that the texts standing once can be measured against it.
   */
  count: number;
  /** 0 for a text that several rows have. */
  readonly rowOf: Map<string, number>;
}

function stylesIn(xml: string): ReadonlyMap<string, string> {
  // Style "0" is not noted, so a cell with "0", one without a style and one that is missing
  // compare as equal.
  const styles = new Map<string, string>();
  scanSheet(xml, {
    cell: (cell) => {
      const style = attributeOf(cell, "s") ?? "0";
      if (style !== "0") styles.set(cellName(cell.column, cell.row), style);
    },
  });
  return styles;
}

/**
 * Where each row's content stood before. Only columns tell it whose texts nearly all differ, as names do: several people
 * may have the same shift.
 */
function rowsMoved(xml: string, changes: readonly Change[], shared: readonly string[]): Map<number, number> {
  const given = new Map<number, Map<number, unknown>>();
  for (const { column, row, value } of changes)
    given.set(row, (given.get(row) ?? new Map<number, unknown>()).set(column, value));
  const columns = new Map<number, Texts>();
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.isBlank || cell.formula || (attributeOf(cell, "t") ?? "n") === "n") return;
      const { column, row } = cell;
      const text = textOfCell(cell, xml, shared);
      const known: Texts = columns.get(column) ?? { count: 0, rowOf: new Map() };
      columns.set(column, known);
      known.count += 1;
      known.rowOf.set(text, known.rowOf.has(text) ? 0 : row);
      // A row may be rewritten in part. The columns left alone get the text that stands there, so
      // they speak for the row having stayed.
      const ofRow = given.get(row);
      if (ofRow && !ofRow.has(column)) ofRow.set(column, text);
    },
  });
  // Three quarters of a column's text cells must have a text that stands there once. Of eight
  // cells, six such texts are enough (4 * 6 >= 3 * 8); of four cells with two alike, two are not
  // (8 < 12).
  const telling = [...columns].filter(
    ([, { count, rowOf }]) => 4 * [...rowOf.values()].filter(Boolean).length >= 3 * count,
  );
  const moved = new Map<number, number>();
  for (const [row, texts] of given) {
    // Each telling column in which the row has a text gives one vote: the row where that text
    // stood, or 0 if it is unknown, repeated or still in its former place as well.
    const formerRows = telling.flatMap(([column, { rowOf }]) => {
      const text = texts.get(column);
      if (typeof text !== "string" || !text) return [];
      const former = rowOf.get(text) ?? 0;
      // A name that still stands there has a second entry.
      const hasGone = given.has(former) && given.get(former)?.get(column) !== text;
      return former === row || hasGone ? former : 0;
    });
    // A former row needs more than half of the votes, zeros included: 9, 9, 0 means row 9, while
    // 9, 0 means nothing. So at most one row can win.
    for (const former of new Set(formerRows))
      if (
        former &&
        former !== row &&
        2 * formerRows.filter((one) => one === former).length > formerRows.length
      )
        moved.set(row, former);
  }
  return moved;
}
