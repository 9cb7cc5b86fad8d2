import type { OfficePackage } from "../office-package.ts";
import type { AreaLook } from "./asked-cells.ts";
import type { CellStyles } from "./cell-styles.ts";
import {
  attributeOf,
  cellName,
  type Edit,
  edited,
  type SheetCell,
  type SheetElement,
  scanSheet,
} from "./sheet-text.ts";

/** Gives cells another look, and leaves all else as it is. Answers how many; rows that hold nothing have none. */
export async function dressCells(
  workbook: OfficePackage,
  part: string,
  areas: readonly AreaLook[],
  styles: CellStyles,
): Promise<number> {
  let count = 0;
  for (const area of areas) {
    const xml = await workbook.text(part);
    const edits = editsFor(xml, area, styles);
    workbook.write(part, edited(xml, edits));
    count += edits.length;
  }
  return count;
}

function editsFor(xml: string, area: AreaLook, styles: CellStyles) {
  const {
    columns: [left, right],
    rows: [top, bottom],
  } = area;
  const models = new Map<number, string | undefined>();
  if ("like" in area)
    scanSheet(xml, {
      cell: (cell) => {
        if (cell.row === area.like) models.set(cell.column, attributeOf(cell, "s"));
      },
    });
  const edits: Edit[] = [];
  let cells: SheetCell[] = [];
  const take = (row: SheetElement) => {
    const known = new Map(cells.map((cell) => [cell.column, cell]));
    const end = xml.lastIndexOf("</", row.end);
    for (let column = left; column <= right; column += 1) {
      const cell = known.get(column);
      const own = cell ? attributeOf(cell, "s") : attributeOf(row, "s");
      const style = "like" in area ? models.get(column) : styles.filled(own, area.fill);
      const look = style === undefined ? "" : ` s="${style}"`;
      if (cell) {
        const head = cell.head.replace(/\ss\s*=\s*(?:"[^"]*"|'[^']*')/, "");
        edits.push({ start: cell.start, end: cell.contentStart, text: `<${cell.tag}${look}${head}>` });
      } else if (row.contentStart < row.end) {
        const next = cells.find((one) => one.column > column)?.start ?? end;
        const tag = row.tag.replace(/row$/, "c");
        edits.push({ start: next, end: next, text: `<${tag} r="${cellName(column, row.row)}"${look}/>` });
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
