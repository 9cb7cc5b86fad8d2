import { decodeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { callsForeign } from "./foreign-functions.ts";
import { attributeOf, cellName, scanSheet, sheetParts } from "./sheet-text.ts";

/** LibreOffice writes a function or a cell of another workbook in small letters when it doesn't know it. */
const UNKNOWN =
  /\b_xlfn\.(?:_xlws\.)?[a-z]|\b_xll\.|\b(?:cube[a-z]+|rtd|phonetic)\(|\[\d+\][^!]*!\$?[a-z]{1,3}\$?\d/;

/** Of a workbook that LibreOffice has computed, by sheet and cell, and the formulas that it does not know. Doubtful are macros and misspelt names. */
export async function resultsIn(computed: OfficePackage) {
  const results = new Map<string, Map<string, { readonly type: string; readonly value: string }>>();
  const [lacking, doubtful] = [new Set<string>(), new Set<string>()];
  for (const [name, part] of await sheetParts(computed)) {
    const ofSheet = new Map();
    results.set(name, ofSheet);
    scanSheet(await computed.text(part), {
      cell: (cell) => {
        if (!cell.formula) return;
        const place = cellName(cell.column, cell.row);
        ofSheet.set(place, { type: attributeOf(cell, "t") ?? "n", value: cell.value });
        if (UNKNOWN.test(cell.formula)) lacking.add(`${name}!${place}`);
        else if (callsForeign(decodeXml(cell.formula))) doubtful.add(`${name}!${place}`);
      },
    });
  }
  return { results, lacking, doubtful };
}
