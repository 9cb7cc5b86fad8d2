/*
 * Rewrites the start tags of cells in a sheet's text so that they get a style with another
 * background, and adds bare cells where a row has gaps. Each fill is read, edited and written back
 * before the next, so a later fill of the same part builds on the earlier one. The scan has to
 * report a row after its cells, which are gathered until then.
 */
import type { OfficePackage } from "../office-package.ts";
import { CellStyles } from "./cell-styles.ts";
import {
  attributeOf,
  cellName,
  type Edit,
  edited,
  type SheetCell,
  type SheetElement,
  scanSheet,
} from "./sheet-text.ts";

export interface Fill {
  readonly part: string;
  /**
   * Both ends count, from 1 on: [2, 4] means B to D.
   */
  readonly columns: readonly [first: number, last: number];
  readonly rows: readonly [first: number, last: number];
  /** Null for none. */
  readonly colour: string | null;
}

/** Gives cells another background, and leaves all else as it is. Answers how many; rows that hold nothing have none. */
export async function fillCells(workbook: OfficePackage, fills: readonly Fill[]): Promise<number> {
  const styles = await CellStyles.of(workbook);
  let count = 0;
  for (const fill of fills) {
    const xml = await workbook.text(fill.part);
    const edits = editsFor(xml, fill, styles);
    workbook.write(fill.part, edited(xml, edits));
    count += edits.length;
  }
  return count;
}

function editsFor(
  xml: string,
  { columns: [left, right], rows: [top, bottom], colour }: Fill,
  styles: CellStyles,
) {
  const edits: Edit[] = [];
  let cells: SheetCell[] = [];
  const take = (row: SheetElement) => {
    const known = new Map(cells.map((cell) => [cell.column, cell]));
    const end = xml.lastIndexOf("</", row.end);
    for (let column = left; column <= right; column += 1) {
      const cell = known.get(column);
      const style = styles.filled(cell ? attributeOf(cell, "s") : attributeOf(row, "s"), colour);
      if (cell) {
        // The old style has to go, as an element with two `s` attributes is not valid XML.
        const head = `${cell.head.replace(/\ss\s*=\s*(?:"[^"]*"|'[^']*')/, "")}`;
        edits.push({ start: cell.start, end: cell.contentStart, text: `<${cell.tag} s="${style}"${head}>` });
      } else if (row.contentStart < row.end) {
        // Cells stand in the order of their columns: a new C3 goes before D3.
        const next = cells.find((one) => one.column > column)?.start ?? end;
        const tag = row.tag.replace(/row$/, "c");
        edits.push({
          start: next,
          end: next,
          text: `<${tag} r="${cellName(column, row.row)}" s="${style}"/>`,
        });
      }
    }
  };
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.row >= top && cell.row <= bottom) cells.push(cell);
    },
    row: (row) => {
      if (row.row >= top && row.row <= bottom) take(row);
      cells = [];
    },
  });
  return edits;
}
