import { attributeOf } from "../../../shared/sheet-cells/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { scanSheet } from "./sheet-text.ts";

/** Wherever a program has put its sheets. The former data of pivot tables may be large, and has texts of its own. */
const MAY_BE_SHEET = /^(?!xl\/(?:sharedStrings\.xml$|pivotCache\/)).*\.xml$/i;
const TEXT = /<((?:[\w.-]+:)?)si(?:\s[^>]*?)?(?:\/>|>.*?<\/\1si>)/gs;

/**
 * A workbook keeps the texts of its cells in one list, where anybody who unpacks the file could still read what was written
 * over. Cells name them by their places in it, so each leaves an empty one behind.
 */
export async function emptyUnusedTexts(workbook: OfficePackage): Promise<void> {
  const [list] = workbook.names(/^xl\/sharedStrings\.xml$/);
  if (!list) return;
  const used = new Set<number>();
  for (const name of workbook.names(MAY_BE_SHEET)) {
    const xml = await workbook.text(name);
    if (xml.includes("sheetData"))
      scanSheet(xml, {
        cell: (cell) => attributeOf(cell, "t") === "s" && used.add(Number(cell.value)),
      });
  }
  let place = 0;
  const emptied = (await workbook.text(list)).replace(TEXT, (text, prefix) =>
    used.has(place++) ? text : `<${prefix}si><${prefix}t/></${prefix}si>`,
  );
  workbook.write(list, emptied);
}
