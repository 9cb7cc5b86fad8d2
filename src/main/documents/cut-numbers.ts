/* Excel keeps 15 digits of a number. Other programs write more, and nobody sees that the end of an order's number is gone. */
import { attributeOf, columnLetters, partsOfSheets, scanSheet } from "../../shared/sheet-cells/index.ts";
import { withZipArchive, type ZipEntry } from "../base/index.ts";

const KEPT_DIGITS = 15;
/** What names something does so in each row. So a sheet's beginning tells, and a large workbook takes no longer than a small one. */
const MAX_BYTES = 256 * 1024;
const MAX_SHEETS = 20;
const MAX_PARTS = 10_000;
/** Of a column's numbers. Powers and factorials get as long at their end. */
const LEAST_SHARE = 1 / 3;

export interface CutNumbers {
  readonly sheet: string;
  /** Its letters. */
  readonly column: string;
  /** As the file has it. */
  readonly example: string;
}

/** The columns of a workbook whose whole numbers are too long for Excel. Throws for what is no workbook. */
export const findCutNumbers = (file: string): Promise<CutNumbers[]> =>
  withZipArchive(file, MAX_PARTS, async (archive) => {
    const [workbook, links] = await Promise.all(
      ["xl/workbook.xml", "xl/_rels/workbook.xml.rels"].map(async (part) =>
        String((await archive.get(part)?.read()) ?? ""),
      ),
    );
    const found: CutNumbers[] = [];
    for (const [sheet, part] of [...partsOfSheets(workbook ?? "", links ?? "")].slice(0, MAX_SHEETS)) {
      const entry = archive.get(part);
      const columns = entry ? columnsIn(await beginningOf(entry)) : [];
      found.push(...columns.map((column) => ({ sheet, ...column })));
    }
    return found;
  });

async function beginningOf(entry: ZipEntry): Promise<string> {
  const pieces: Buffer[] = [];
  let length = 0;
  for await (const piece of entry.pieces()) {
    pieces.push(piece);
    length += piece.length;
    if (length >= MAX_BYTES) break;
  }
  return Buffer.concat(pieces).toString();
}

function columnsIn(xml: string): Omit<CutNumbers, "sheet">[] {
  const columns = new Map<number, { numbers: number; cut: string[] }>();
  scanSheet(xml, {
    cell: (cell) => {
      if (!cell.value || cell.formula || (attributeOf(cell, "t") ?? "n") !== "n") return;
      const column = columns.get(cell.column) ?? { numbers: 0, cut: [] };
      columns.set(cell.column, column);
      column.numbers += 1;
      if (isCut(cell.value)) column.cut.push(cell.value);
    },
  });
  return [...columns].flatMap(
    ([
      column,
      {
        numbers,
        cut: [example = "", ...others],
      },
    ]) =>
      example && 1 + others.length >= numbers * LEAST_SHARE ? { column: columnLetters(column), example } : [],
  );
}

/** Also where a program has cut it already, and so filled all digits that are kept: 2.5e+20 was never longer. */
function isCut(written: string): boolean {
  const [digits = ""] = written.split(/e/i);
  const told = digits.replace(/\D/g, "").replace(/0+$/, "");
  return told.length >= KEPT_DIGITS && Math.abs(Number(written)) >= 10 ** KEPT_DIGITS;
}
