/* A table's column is called as its header's cell says, else Excel takes the file for damaged. */
import type { Element } from "@xmldom/xmldom";
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import { clear, elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { linksPartOf, targetOf } from "../package-links.ts";
import { type IsNew, readRange, sheetsOfTables } from "./growing-ranges.ts";
import { NAMES, TABLE_FORMULAS } from "./inserted-lines.ts";
import { FORMULA_ELEMENTS } from "./new-names.ts";
import { type Change, isFormula } from "./sheet-changes.ts";
import {
  cellName,
  cellText,
  columnNumber,
  type Edit,
  edited,
  scanSheet,
  sheetParts,
  wordsText,
} from "./sheet-text.ts";

/** As in `Sales[Fee]` and `Sales[[#This Row],[Fee]]`. */
const COLUMNS_OF_TABLE =
  /"(?:[^"]|"")*"|([\p{L}_\\][\p{L}\p{N}_.\\]*)(\[(?:'.|[^'[\]]|\[(?:'.|[^'[\]])*\])*\])/gu;

/**
 * From a column's old name to its new one, both escaped by `asWritten`, since they are looked up
 * as they stand in formulas.
 */
type Renamed = Map<string, string>;

/**
 * The same for headers that were written into cells. One that stands right behind the last belongs to the table with its
 * column, as when a person types it there.
 */
export async function fitTables(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  changesOf: (sheet: string) => readonly Change[],
  isWritten: IsNew,
): Promise<void> {
  const tables: { readonly sheet: string; readonly table: Element }[] = [];
  for (const [part, sheet] of await sheetsOfTables(workbook, parts)) {
    const [table] = /^xl\/tables\//.test(part) ? elementsIn(await workbook.part(part), "table") : [];
    if (table) tables.push({ sheet, table });
  }
  const byTable = new Map<string, Renamed>();
  for (const { sheet, table } of tables) {
    const top = rangeOf(table)?.fromRow;
    // Only changes in the table's top row count. An emptied header is kept as "", for which
    // `namedAnew` puts the old name back; a formula gives no name and is passed over.
    const given = new Map(
      changesOf(sheet).flatMap(({ column, row, value }) =>
        row === top && !isFormula(value) ? [[column, String(value ?? "").trim()] as const] : [],
      ),
    );
    // Without a header row the top row holds data, which must name no column.
    if (!given.size || table.getAttribute("headerRowCount") === "0") continue;
    const others = tables.filter((one) => one.sheet === sheet && one.table !== table);
    const added = new Map([...given].filter(([column]) => isWritten(sheet, column, top ?? 0)));
    // Has to come before `namedAnew`, which names the columns that are added here. The ranges of
    // the others are read afresh, so a table that an earlier round widened counts with its new
    // width.
    widen(
      table,
      added,
      others.flatMap((one) => rangeOf(one.table) ?? []),
    );
    const { names, renamed } = namedAnew(table, given);
    if (renamed.size) byTable.set(table.getAttribute("displayName")?.toLowerCase() ?? "", renamed);
    const part = parts.get(sheet) ?? "";
    const xml = await workbook.text(part);
    const edits: Edit[] = [];
    // Headers are written back as text even where the name stays the same, so a number such as
    // 2024 put into one ends up as the words "2024", equal to the column's name.
    scanSheet(xml, {
      cell: (cell) => {
        const name = cell.row === top ? names.get(cell.column) : undefined;
        if (name === undefined) return;
        const { start, end } = cell;
        edits.push({ start, end, text: cellText(cell, "inlineStr", wordsText(cell, name)) });
      },
    });
    workbook.write(part, edited(xml, edits));
  }
  if (!byTable.size) return;
  // The pattern must have two groups: what stands before the formula, which is kept, and the
  // formula itself, which is decoded for the search and escaped again.
  const renew = async (part: string, pattern: RegExp) =>
    workbook.write(
      part,
      (await workbook.text(part)).replace(
        pattern,
        (_, before: string, text: string) => before + escapeXml(formulaWithColumns(decodeXml(text), byTable)),
      ),
    );
  // Waits until all tables are done, as a formula on one sheet may name a table of another.
  for (const part of [...parts.values(), ...workbook.names(/^xl\/tables\/[^/]+\.xml$/)])
    await renew(part, TABLE_FORMULAS);
  await renew("xl/workbook.xml", NAMES);
}

const rangeOf = (element: Element) => readRange(element.getAttribute("ref") ?? "");

/**
 * Takes in one column per round and reads the range again, so with texts in D and E a table A1:C5
 * becomes A1:D5, then A1:E5. The first column without a text, or one that another table holds in
 * any of the same rows, ends it: beside A1:C5, a table D3:F9 blocks D.
 */
function widen(
  table: Element,
  given: ReadonlyMap<number, string>,
  others: readonly NonNullable<ReturnType<typeof readRange>>[],
): void {
  const [columns] = elementsIn(table, "tableColumns");
  for (let own = rangeOf(table); own && columns; own = rangeOf(table)) {
    const { toColumn, fromRow, toRow } = own;
    const isTaken = others.some(
      (one) =>
        one.fromColumn <= toColumn + 1 &&
        one.toColumn > toColumn &&
        one.fromRow <= toRow &&
        one.toRow >= fromRow,
    );
    const name = given.get(toColumn + 1);
    if (!name || isTaken) return;
    const present = elementsIn(columns, "tableColumn");
    const column = elementLike(columns, "tableColumn");
    // Ids may have gaps: after 1, 2 and 5 comes 6, where counting the columns would give 4 and
    // could meet a used one.
    const ids = present.map((one) => Number(one.getAttribute("id")));
    column.setAttribute("id", String(Math.max(...ids) + 1));
    // Left empty for `namedAnew`, which fills it in and, as there was no old name, records no
    // renaming for formulas.
    column.setAttribute("name", "");
    columns.appendChild(column);
    columns.setAttribute("count", String(present.length + 1));
    // The filter has a range of its own, which may end on another row than the table's, so each is
    // widened from its own.
    for (const element of [table, ...elementsIn(table, "autoFilter")]) {
      const range = rangeOf(element);
      if (range)
        element.setAttribute(
          "ref",
          `${cellName(range.fromColumn, range.fromRow)}:${cellName(range.toColumn + 1, range.toRow)}`,
        );
    }
  }
}

/** Each column has another name, and none is empty. */
function namedAnew(table: Element, given: ReadonlyMap<number, string>) {
  const first = rangeOf(table)?.fromColumn ?? 0;
  const columns = elementsIn(table, "tableColumn").map((element, index) => ({
    element,
    place: first + index,
    old: (element.getAttribute("name") ?? "").replace(/_x000a_/gi, "\n"),
  }));
  // Columns whose header was not written keep their names, so these are reserved first. With Fee
  // untouched, a header "fee" written over Tax becomes "fee 2". A header written again with its
  // own name is not reserved and stays as it is.
  const taken = new Set(columns.flatMap(({ place, old }) => (given.has(place) ? [] : old.toLowerCase())));
  const [names, renamed] = [new Map<number, string>(), new Map() as Renamed];
  for (const { element, place, old } of columns) {
    if (!given.has(place)) continue;
    const header = given.get(place) || old;
    const name = freeName(header, taken);
    names.set(place, name);
    if (name === old) continue;
    element.setAttribute("name", name.replaceAll("\n", "_x000a_"));
    if (old) renamed.set(asWritten(old), asWritten(name));
  }
  return { names, renamed };
}

/**
 * Compares without regard to case and adds the result to `taken`, so the order of calls decides
 * who keeps the plain name: "Fee" and then "fee" give "Fee" and "fee 2".
 */
function freeName(header: string, taken: Set<string>): string {
  let name = header;
  for (let number = 2; taken.has(name.toLowerCase()); number += 1) name = `${header} ${number}`;
  taken.add(name.toLowerCase());
  return name;
}

/** Gives the columns of all tables the names that their headers have now, also in formulas. */
export async function followHeaders(workbook: OfficePackage): Promise<void> {
  if (!workbook.names(/^xl\/tables\//).length) return;
  // Cells refer to these by position, so the order must stay and empty texts must keep their
  // place.
  const texts = workbook.has("xl/sharedStrings.xml")
    ? elementsIn(await workbook.part("xl/sharedStrings.xml"), "si").map(textOf)
    : [];
  const byTable = new Map<string, Renamed>();
  for (const sheet of (await sheetParts(workbook)).values()) {
    if (!workbook.has(linksPartOf(sheet))) continue;
    for (const link of elementsIn(await workbook.part(linksPartOf(sheet)), "Relationship")) {
      if (!link.getAttribute("Type")?.endsWith("/table")) continue;
      const [table] = elementsIn(await workbook.part(targetOf(sheet, link)), "table");
      if (!table) continue;
      const renamed = renameColumns(table, elementsIn(await workbook.part(sheet), "row"), texts);
      if (renamed.size) byTable.set(table.getAttribute("displayName")?.toLowerCase() ?? "", renamed);
    }
  }
  if (!byTable.size) return;
  for (const name of workbook.names(/^xl\/(?:workbook|(?:worksheets|tables|charts)\/[^/]+)\.xml$/))
    for (const element of elementsIn(await workbook.part(name), "*")) {
      if (!FORMULA_ELEMENTS.test(element.localName ?? "")) continue;
      const formula = element.textContent ?? "";
      const fresh = formulaWithColumns(formula, byTable);
      if (fresh !== formula) element.textContent = fresh;
    }
}

function renameColumns(table: Element, rows: readonly Element[], texts: readonly string[]): Renamed {
  const renamed: Renamed = new Map();
  const [, letters, top] = /^([A-Z]+)(\d+)/.exec(table.getAttribute("ref") ?? "") ?? [];
  if (!letters || table.getAttribute("headerRowCount") === "0") return renamed;
  const row = rows.find((one) => one.getAttribute("r") === top);
  const cells = new Map((row ? elementsIn(row, "c") : []).map((cell) => [cell.getAttribute("r"), cell]));
  const columns = elementsIn(table, "tableColumn").map((column, index) => {
    const cell = cells.get(cellName(columnNumber(letters) + index, Number(top)));
    const old = (column.getAttribute("name") ?? "").replace(/_x000a_/gi, "\n");
    const header = cell ? headerOf(cell, texts) : "";
    // An empty header, or one that differs only in its white space, leaves the name alone: "Net
    // fee" in the cell still fits a column whose name has a line break between the words.
    const isSame = !header.trim() || header.replace(/\s+/g, " ") === old.replace(/\s+/g, " ");
    return { column, cell, old, header: isSame ? null : header };
  });
  // Kept names go first, so a changed header that meets one gets the number, and its cell is then
  // rewritten to match.
  const taken = new Set(columns.filter(({ header }) => header === null).map(({ old }) => old.toLowerCase()));
  for (const { column, cell, old, header } of columns) {
    if (header === null || !cell) continue;
    const name = freeName(header, taken);
    if (name !== header) writeText(cell, name);
    column.setAttribute("name", name.replaceAll("\n", "_x000a_"));
    renamed.set(asWritten(old), asWritten(name));
  }
  return renamed;
}

/** Without the reading aids of Japanese. */
const textOf = (element: Element) =>
  elementsIn(element, "t")
    .filter((one) => one.parentNode?.localName !== "rPh")
    .map((one) => one.textContent)
    .join("");

/**
 * Gives "" for a number, a formula's result or an unknown index, which `renameColumns` takes as no
 * change.
 */
function headerOf(cell: Element, texts: readonly string[]): string {
  const type = cell.getAttribute("t");
  if (type === "inlineStr") return textOf(cell);
  return type === "s" ? (texts[Number(elementsIn(cell, "v")[0]?.textContent)] ?? "") : "";
}

/**
 * The text goes into the cell itself, because a shared one may also be shown by other cells.
 */
function writeText(cell: Element, text: string): void {
  clear(cell);
  cell.setAttribute("t", "inlineStr");
  const content = elementLike(cell, "is");
  content.appendChild(elementLike(cell, "t", text));
  cell.appendChild(content);
}

/**
 * A column "Fee [#]" is written `Fee '['#']` within a formula.
 */
const asWritten = (column: string) => column.replace(/['#[\]]/g, "'$&");

/**
 * Quoted text matches without a table and is returned whole, as are tables without renamed
 * columns. Everything is replaced in one pass, so two columns that swap names come out right:
 * `Sales[Fee]-Sales[Tax]` becomes `Sales[Tax]-Sales[Fee]`.
 */
function formulaWithColumns(formula: string, byTable: ReadonlyMap<string, Renamed>): string {
  return formula.replace(COLUMNS_OF_TABLE, (whole, table?: string, columns = "") => {
    const renamed = table && byTable.get(table.toLowerCase());
    if (!renamed) return whole;
    const inside = columns.slice(1, -1);
    // In `[#This Row],[Fee]` each bracket is looked up by itself. `#This Row` is never found,
    // since a column of that name would have its sign escaped as `'#`.
    const fresh = inside.startsWith("[")
      ? inside.replace(/\[((?:'.|[^'[\]])*)\]/g, (one: string, name: string) =>
          renamed.has(name) ? `[${renamed.get(name)}]` : one,
        )
      : (renamed.get(inside) ?? inside);
    return `${table}[${fresh}]`;
  });
}
