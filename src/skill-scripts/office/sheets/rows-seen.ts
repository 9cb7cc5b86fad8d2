/*
 * A place such as "J98" is another room once somebody has put a row in above it, and nothing in the command tells. So it is
 * asked about when the workbook has changed since the agent was last sent something.
 */
import { UNSEEN_FILES_VARIABLE } from "../../../shared/engine-plugins/index.ts";
import { setting } from "../../base/index.ts";
import { digestOf, isShownAgain } from "../made-files.ts";
import { type Former, type OfficeCall, refusal } from "../office-call.ts";
import type { OfficePackage } from "../office-package.ts";
import { rowsNamed } from "./asked-cells.ts";
import { sharedTexts, wordsOf } from "./figures-as-text.ts";
import { attributeOf, columnLetters, type SheetCell, scanSheet } from "./sheet-text.ts";

const MOST_ROWS = 20;
const LONGEST_TEXT = 60;

const CHANGED_SINCE_READ = (file: string) =>
  `${file} has changed since you last looked, so nothing was written: rows or columns may have moved. "rowsNow" has ` +
  "the rows that you named as they are now. If they are the ones you mean, run the same command again. Else look at the file " +
  "anew, and name the right places.";

/** Once for the same rows, since somebody may go on saving the file while the agent works. */
export async function refuseUnseenRows(
  { env }: OfficeCall,
  { file, content }: Former,
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  asked: Parameters<typeof rowsNamed>[0],
): Promise<void> {
  const unseen = setting(env, UNSEEN_FILES_VARIABLE).split(" ");
  if (!unseen.includes(digestOf(content))) return;
  const [list] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const shared = list ? [...sharedTexts(await workbook.text(list))] : [];
  const rowsNow: Record<string, string> = {};
  for (const [sheet, rows] of rowsNamed(asked, [...parts.keys()])) {
    const xml = await workbook.text(parts.get(sheet) ?? "");
    const texts = new Map([...rows].map((row) => [row, [] as string[]]));
    const textOf = ({ value, formula, contentStart, end, ...cell }: SheetCell) => {
      if (attributeOf(cell, "t") === "s") return shared[Number(value)] ?? "";
      return value || (formula ? `=${wordsOf(formula)}` : wordsOf(xml.slice(contentStart, end)));
    };
    scanSheet(xml, {
      cell: (cell) => {
        const text = texts.has(cell.row) && textOf(cell).slice(0, LONGEST_TEXT);
        if (text) texts.get(cell.row)?.push(`${columnLetters(cell.column)}: ${text}`);
      },
    });
    // "Rooms!98" could be a password, as far as the check of what the agent is shown can tell.
    for (const [row, cells] of texts) rowsNow[`${sheet}!A${row}`] = cells.join(" | ") || "(empty)";
  }
  if (!Object.keys(rowsNow).length) return;
  if (isShownAgain(file, setting(env, "TOVIX_SESSION_ID"), JSON.stringify(rowsNow))) return;
  throw refusal("CHANGED_SINCE_READ", CHANGED_SINCE_READ(file), {
    rowsNow: Object.fromEntries(Object.entries(rowsNow).slice(0, MOST_ROWS)),
  });
}
