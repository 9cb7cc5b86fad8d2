/*
 * A formula may read the same cells of several sheets, as `SUM('Week 1:Week 3'!B3)` does. LibreOffice knows no such names in
 * quotes, and answers an error for a sum that is right in Excel.
 */
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { FORMULAS, NAMES } from "./renamed-sheet.ts";
import { sheetParts } from "./sheet-text.ts";

/** Quoted texts, and references. Only those with their sheets are in groups. */
const REFERENCES =
  /"(?:[^"]|"")*"|('(?:[^']|'')*'|(?<![\p{L}\p{N}_.$!\]])[\p{L}\p{N}_.]+:[\p{L}\p{N}_.]+)!(\$?[a-z]{1,3}\$?\d{1,7}(?::\$?[a-z]{1,3}\$?\d{1,7})?|\$?[a-z]{1,3}:\$?[a-z]{1,3}|\$?\d{1,7}:\$?\d{1,7})(?![\p{L}\p{N}_.(])/giu;

const quoted = (sheet: string) => `'${sheet.replaceAll("'", "''")}'`;

/** With each sheet named by itself: `SUM(('Week 1'!B3,'Week 2'!B3,'Week 3'!B3))`. */
function writtenOut(formula: string, sheets: readonly string[]): string {
  return formula.replace(REFERENCES, (token, written?: string, cells?: string) => {
    const ends =
      written
        ?.replace(/^'(.*)'$/, "$1")
        .replaceAll("''", "'")
        .toLowerCase()
        .split(":") ?? [];
    const places = ends.map((end) => sheets.findIndex((sheet) => sheet.toLowerCase() === end));
    if (places.length !== 2 || places.includes(-1)) return token;
    const meant = sheets.slice(Math.min(...places), Math.max(...places) + 1);
    return `(${meant.map((sheet) => `${quoted(sheet)}!${cells}`).join()})`;
  });
}

/** Prepares a copy for LibreOffice. Answers whether there was anything to change. */
export async function writeOutSheets(workbook: OfficePackage): Promise<boolean> {
  const sheets = [...(await sheetParts(workbook)).keys()];
  let isChanged = false;
  for (const part of workbook.names(/^xl\/(?:workbook|worksheets\/[^/]+)\.xml$/)) {
    const xml = await workbook.text(part);
    const withOwn = (whole: string, before: string, text: string) => {
      const formula = text.includes("!") && text.includes(":") ? decodeXml(text) : "";
      const own = writtenOut(formula, sheets);
      return own === formula ? whole : before + escapeXml(own);
    };
    const now = xml.replace(FORMULAS, withOwn).replace(NAMES, withOwn);
    if (now === xml) continue;
    workbook.write(part, now);
    isChanged = true;
  }
  return isChanged;
}
