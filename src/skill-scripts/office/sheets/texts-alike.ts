/* An invisible sign or a hard blank makes a payment one that no formula finds, and its customer one who still owes it. */
import type { OfficePackage } from "../office-package.ts";
import { columnsRead } from "./figures-as-text.ts";
import { listedCells } from "./listed-cells.ts";
import { rangesOf } from "./sheet-changes.ts";
import { attributeOf, type SheetCell, scanSheet, sharedTexts, sheetParts, wordsOf } from "./sheet-text.ts";

const HOW_TO_MEND =
  "Other cells show the same text, but formulas, filters and searches take these for another one: they hold an invisible sign, a hard blank or a blank at their end. Sums may lack them, and a paid invoice may seem open. Write the plain text into these cells with set_cells.cjs, then run recalc.cjs.";

const HARD_BLANKS = /[\u00a0\u202f]/g;
/** Some others decide how the letters beside them look. */
const INVISIBLE = /[\u00ad\u200b\u200e\u200f\u202a-\u202e\u2060\u2066-\u2069\ufeff]/g;

const MAY_HOLD = /[\u00a0\u00ad\u200b\u200e\u200f\u202a-\u202f\u2060\u2066-\u2069\ufeff]|&#| <\//;

const asSeen = (text: string) => text.replace(HARD_BLANKS, " ").replace(INVISIBLE, "").trimEnd();

/** What the agent is told of texts that formulas read, and that differ from others only in what nobody sees. */
export async function textsThatLookAlike(workbook: OfficePackage) {
  const sheets = new Map<string, string>();
  for (const [name, part] of await sheetParts(workbook)) sheets.set(name, await workbook.text(part));
  const [list] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const listed = list ? await workbook.text(list) : "";
  if (![listed, ...sheets.values()].some((xml) => MAY_HOLD.test(xml))) return {};
  const read = columnsRead(sheets);
  const shared = [...sharedTexts(listed)];
  const plain = new Set<string>();
  const others: { sheet: string; cell: SheetCell; seen: string }[] = [];
  for (const [sheet, xml] of sheets)
    scanSheet(xml, {
      cell: (cell) => {
        const { from = 0, to = 0 } = read.get(sheet)?.get(cell.column) ?? {};
        const type = attributeOf(cell, "t");
        if (cell.row < from || cell.row > to || cell.formula || !(type === "s" || type === "inlineStr"))
          return;
        const text =
          type === "s" ? (shared[Number(cell.value)] ?? "") : wordsOf(xml.slice(cell.contentStart, cell.end));
        const seen = asSeen(text);
        // Excel takes no heed of capitals.
        if (text === seen) plain.add(seen.toLowerCase());
        else others.push({ sheet, cell, seen: seen.toLowerCase() });
      },
    });
  const found = others.filter(({ seen }) => seen && plain.has(seen));
  const cells = [...sheets.keys()].flatMap((sheet) =>
    rangesOf(found.flatMap((one) => (one.sheet === sheet ? one.cell : []))).map(
      (range) => `${sheet}!${range}`,
    ),
  );
  return cells.length > 0 && { textsThatLookAlike: { cells: listedCells(cells), message: HOW_TO_MEND } };
}
