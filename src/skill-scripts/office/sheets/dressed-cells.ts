/*
 * Restyles cells by editing the sheet's XML as text, either over whole areas or down the rest of
 * one column. Each pass scans the XML, collects edits by character offset and applies them
 * together, so the offsets hold only for the very text that was scanned. For areas, missing rows
 * are put in first, and a second scan then rewrites or creates the cells. Handling a row relies on
 * its cells being reported before it, as they gather in a list that the row uses and then empties.
 */
import { refusal } from "../office-call.ts";
import type { OfficePackage } from "../office-package.ts";
import type { AreaLook } from "./asked-cells.ts";
import type { CellStyles } from "./cell-styles.ts";
import { columnWidths, widerColumns } from "./row-heights.ts";
import { type Change, type ColumnLook, isFigure } from "./sheet-changes.ts";
import {
  attributeOf,
  cellName,
  columnLetters,
  type Edit,
  edited,
  type SheetCell,
  type SheetElement,
  scanSheet,
} from "./sheet-text.ts";

/** More would fill the memory. */
const MOST_EMPTY = 1_000_000;
const HEIGHT = /\s(?:ht|customHeight)\s*=\s*(?:"[^"]*"|'[^']*')/g;
const STYLE = /\ss\s*=\s*(?:"[^"]*"|'[^']*')/;

/**
 * Gives cells another look, and leaves all else as it is. What is given for some of them alone, such as a number format among the
 * `changes`, holds there. Answers how many, and those whose colour another one covers now.
 */
export async function dressCells(
  workbook: OfficePackage,
  part: string,
  areas: readonly AreaLook[],
  changes: readonly Change[],
  styles: CellStyles,
): Promise<{
  readonly count: number;
  readonly covered: readonly (readonly [cell: string, colour: string])[];
}> {
  let count = 0;
  const covered: [string, string][] = [];
  const formats = new Map(
    changes.flatMap(({ column, row, format }) =>
      areas.length && format ? [[cellName(column, row), format] as const] : [],
    ),
  );
  const isWholeLook = (area: AreaLook) => "like" in area;
  // One that others get the look of may itself get another.
  const before = await workbook.text(part);
  // Areas that copy a look go first because they replace a cell's whole style: a fill or number
  // format given before them would be lost.
  for (const area of [...areas.filter(isWholeLook), ...areas.filter((one) => !isWholeLook(one))]) {
    const xml = withAllRows(await workbook.text(part), area);
    const edits = editsFor(xml, before, area, formats, styles, covered);
    workbook.write(part, edited(xml, edits));
    // One edit stands for one cell, newly created ones included. Rows that were merely put in are
    // not counted.
    count += edits.length;
  }
  return { count, covered };
}

/**
 * Rows that hold nothing, as those that are to be filled in below a list, need not be written in the file. Here they are, as high as
 * the one above them.
 */
function withAllRows(xml: string, { columns, rows: [top, bottom] }: AreaLook): string {
  const edits: Edit[] = [];
  // `next` is the first row of the area neither met nor added yet. With rows 3 and 6 in the file
  // and an area from 5 to 8, row 3 leaves it at 5, row 6 gets a row 5 before it and moves it to 7,
  // and the end of the data adds 7 and 8.
  let [next, tag, height] = [top, "row", ""];
  const addUntil = (end: number, at: number) => {
    // Cells count here, not rows: 200,000 empty rows across five columns make exactly 1,000,000
    // and pass, across six they are refused.
    if ((end - next) * (columns[1] - columns[0] + 1) > MOST_EMPTY)
      throw refusal(
        "TOO_MANY_CELLS",
        `Nothing was written. Rows ${next} to ${end - 1} are empty. Name only as many of them as will soon be filled in.`,
      );
    const added = Array.from({ length: Math.max(0, end - next) }, (_, index) => rowText(next + index));
    if (added.length) edits.push({ start: at, end: at, text: added.join("") });
    next = Math.max(next, end + 1);
  };
  const rowText = (row: number) => `<${tag} r="${row}"${height}></${tag}>`;
  scanSheet(xml, {
    row: (row) => {
      tag = row.tag;
      addUntil(Math.min(row.row, bottom + 1), row.start);
      // Set only after the gap above is filled, so that added rows take the height of the row
      // before the gap and not of the one behind it.
      height = (row.head.match(HEIGHT) ?? []).join("");
      // A self-closed row has no room for cells. It is opened here, since `editsFor` creates cells
      // only in rows with a closing tag.
      if (row.row >= top && row.row <= bottom && row.contentStart === row.end)
        edits.push({ ...row, text: `<${tag}${row.head.replace(/\/$/, "")}></${tag}>` });
    },
    other: (kind, data) => {
      if (kind !== "sheetData") return;
      // Keeps a namespace prefix, so that "x:sheetData" gives "x:row" even where no row exists to
      // take the tag from.
      tag = data.tag.replace(/sheetData$/, "row");
      if (data.contentStart < data.end) return addUntil(bottom + 1, xml.lastIndexOf("</", data.end - 1));
      edits.push({ ...data, text: `<${data.tag}>` });
      addUntil(bottom + 1, data.end);
      edits.push({ start: data.end, end: data.end, text: `</${data.tag}>` });
    },
  });
  return edited(xml, edits);
}

function editsFor(
  xml: string,
  before: string,
  area: AreaLook,
  formats: ReadonlyMap<string, string>,
  styles: CellStyles,
  covered: [string, string][],
) {
  const {
    columns: [left, right],
    rows: [top, bottom],
  } = area;
  // The model row's styles by column, read from the text as it was before any area changed it.
  const models = new Map<number, string | undefined>();
  if ("like" in area)
    scanSheet(before, {
      cell: (cell) => {
        if (cell.row === area.like) models.set(cell.column, attributeOf(cell, "s"));
      },
    });
  const styleFor = (column: number, row: number, own: string | undefined) => {
    const format = formats.get(cellName(column, row));
    if ("like" in area) {
      const model = models.get("column" in area ? area.column : column);
      return format ? styles.withFormat(model, format) : model;
    }
    return "format" in area ? styles.withFormat(own, format ?? area.format) : styles.filled(own, area.fill);
  };
  const edits: Edit[] = [];
  const ofColumns = new Map<number, string | undefined>();
  let cells: SheetCell[] = [];
  const take = (row: SheetElement) => {
    const known = new Map(cells.map((cell) => [cell.column, cell]));
    const end = xml.lastIndexOf("</", row.end - 1);
    for (let column = left; column <= right; column += 1) {
      const cell = known.get(column);
      // A cell that is not in the file shows the style of its row, or else of its column. A new
      // one must start from that, or it would lose it.
      const own = cell ? attributeOf(cell, "s") : (attributeOf(row, "s") ?? ofColumns.get(column));
      const style = styleFor(column, row.row, own);
      const look = style === undefined ? "" : ` s="${style}"`;
      const colour = "fill" in area && area.fill && cell ? styles.fillOf(own) : "";
      if (colour && colour !== styles.fillOf(style)) covered.push([cellName(column, row.row), colour]);
      if (cell) {
        const head = cell.head.replace(STYLE, "");
        // Only the opening tag is replaced, so value and formula stay. The style goes in front
        // because the head of a self-closed cell ends with its slash.
        edits.push({ start: cell.start, end: cell.contentStart, text: `<${cell.tag}${look}${head}>` });
      } else if (row.contentStart < row.end) {
        // Cells must stand in column order. With B and E in the row and an area from B to D, both
        // C and D go in before E.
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
    other: (kind, element) => {
      if (kind !== "col") return;
      const [first = 0, last = 0] = ["min", "max"].map((name) => Number(attributeOf(element, name)));
      // Cut to the area, as one element may span thousands of columns.
      for (let column = Math.max(first, left); column <= Math.min(last, right); column += 1)
        ofColumns.set(column, attributeOf(element, "style"));
    },
  });
  return edits;
}

/**
 * Gives the other cells of a column the look that its written ones got: all, or those of the tables with written rows.
 * Answers how many changed.
 */
export function dressColumn(
  xml: string,
  [column, { like, format }]: readonly [column: number, look: ColumnLook],
  written: ReadonlySet<number>,
  styles: CellStyles,
): { readonly xml: string; readonly count: number } {
  const tables: {
    last: number;
    isMeant: boolean;
    cells: [own: SheetCell, beside: SheetCell | undefined][];
  }[] = [];
  let cells: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => cells.push(cell),
    row: ({ row }) => {
      if (cells.some(({ isBlank }) => !isBlank)) {
        // A row without any filled cell ends a table. With rows 1 to 5 and 8 to 12 filled and only
        // row 9 written, the second table alone is dressed.
        if (tables.at(-1)?.last !== row - 1) tables.push({ last: row, isMeant: !written.size, cells: [] });
        const table = tables.at(-1) as (typeof tables)[number];
        table.last = row;
        table.isMeant ||= written.has(row);
        const [own, beside] = [column, like].map((one) => cells.find((cell) => cell.column === one));
        if (own && !written.has(row) && (beside || format)) table.cells.push([own, beside]);
      }
      cells = [];
    },
  });
  const meant = tables.flatMap((table) => (table.isMeant ? table.cells : []));
  if (!meant.length && !written.size)
    throw refusal(
      "NO_SUCH_COLUMN",
      `Nothing was written. Column ${columnLetters(column)} or ${columnLetters(like)} is empty.`,
    );
  const edits = meant.flatMap(([own, beside]): Edit[] => {
    // A missing style means style 0, so both count as the same look and cause no needless edit.
    const before = attributeOf(own, "s") ?? "0";
    const look = beside ? (attributeOf(beside, "s") ?? "0") : before;
    const style = format && isFigure(own) ? styles.withFormat(look, format) : look;
    if (style === before) return [];
    const head = own.head.replace(STYLE, "");
    return [{ start: own.start, end: own.contentStart, text: `<${own.tag} s="${style}"${head}>` }];
  });
  const dressed = edited(xml, edits);
  // What was written has made its own room.
  const width = written.size ? Infinity : columnWidths(dressed)(like);
  // The column gets at least a try at the width of the one it resembles, but only where nothing
  // was written: Infinity marks the other case.
  const wider = Number.isFinite(width) ? widerColumns(dressed, new Map([[column, width]])) : [];
  return { xml: edited(dressed, wider), count: edits.length };
}
