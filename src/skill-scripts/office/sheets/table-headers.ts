/* A table's column is called as its header's cell says, else Excel takes the file for damaged. */
import type { Element } from "@xmldom/xmldom";
import { clear, elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { linksPartOf, targetOf } from "../package-links.ts";
import { FORMULA_ELEMENTS } from "./new-names.ts";
import { cellName, columnNumber, sheetParts } from "./sheet-text.ts";

/** As in `Sales[Fee]` and `Sales[[#This Row],[Fee]]`. */
const COLUMNS_OF_TABLE =
  /"(?:[^"]|"")*"|([\p{L}_\\][\p{L}\p{N}_.\\]*)(\[(?:'.|[^'[\]]|\[(?:'.|[^'[\]])*\])*\])/gu;

type Renamed = Map<string, string>;

/** Gives the columns of all tables the names that their headers have now, also in formulas. */
export async function followHeaders(workbook: OfficePackage): Promise<void> {
  if (!workbook.names(/^xl\/tables\//).length) return;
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
    const isSame = !header.trim() || header.replace(/\s+/g, " ") === old.replace(/\s+/g, " ");
    return { column, cell, old, header: isSame ? null : header };
  });
  const taken = new Set(columns.filter(({ header }) => header === null).map(({ old }) => old.toLowerCase()));
  for (const { column, cell, old, header } of columns) {
    if (header === null || !cell) continue;
    let name = header;
    for (let number = 2; taken.has(name.toLowerCase()); number += 1) name = `${header} ${number}`;
    taken.add(name.toLowerCase());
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

function headerOf(cell: Element, texts: readonly string[]): string {
  const type = cell.getAttribute("t");
  if (type === "inlineStr") return textOf(cell);
  return type === "s" ? (texts[Number(elementsIn(cell, "v")[0]?.textContent)] ?? "") : "";
}

function writeText(cell: Element, text: string): void {
  clear(cell);
  cell.setAttribute("t", "inlineStr");
  const content = elementLike(cell, "is");
  content.appendChild(elementLike(cell, "t", text));
  cell.appendChild(content);
}

const asWritten = (column: string) => column.replace(/['#[\]]/g, "'$&");

function formulaWithColumns(formula: string, byTable: ReadonlyMap<string, Renamed>): string {
  return formula.replace(COLUMNS_OF_TABLE, (whole, table?: string, columns = "") => {
    const renamed = table && byTable.get(table.toLowerCase());
    if (!renamed) return whole;
    const inside = columns.slice(1, -1);
    const fresh = inside.startsWith("[")
      ? inside.replace(/\[((?:'.|[^'[\]])*)\]/g, (one: string, name: string) =>
          renamed.has(name) ? `[${renamed.get(name)}]` : one,
        )
      : (renamed.get(inside) ?? inside);
    return `${table}[${fresh}]`;
  });
}
