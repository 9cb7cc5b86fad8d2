/*
 * A place such as "J98" is another room once somebody has put a row in above it, and nothing in the command tells. So it is
 * asked about when something else stands there than the agent has been shown.
 */
import {
  haveCellInCommon,
  UNSEEN_FILES_VARIABLE,
  unseenWorkbook,
} from "../../../shared/engine-plugins/index.ts";
import { setting } from "../../base/index.ts";
import { digestOf, isShownAgain } from "../made-files.ts";
import { type Former, type OfficeCall, refusal } from "../office-call.ts";
import type { OfficePackage } from "../office-package.ts";
import { areasNamed } from "./asked-cells.ts";
import { CellStyles } from "./cell-styles.ts";
import { sharedTexts } from "./sheet-text.ts";
import { shownPlace, shownRows } from "./shown-rows.ts";

const MOST_ROWS = 20;

const CHANGED_SINCE_READ = (file: string, moved: string) =>
  `Nothing was written, since ${file} has changed since you last looked${moved && `: ${moved}`}. "rowsNow" has the rows ` +
  "that you named as they are now. If they are the ones you mean, run the same command again. Else name the right places.";

/** Once for the same rows, since somebody may go on saving the file while the agent works. */
export async function refuseUnseenRows(
  { env }: OfficeCall,
  { file, content }: Former,
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  asked: Parameters<typeof areasNamed>[0],
): Promise<void> {
  const unseen = unseenWorkbook(setting(env, UNSEEN_FILES_VARIABLE), digestOf(content));
  if (!unseen) return;
  const rows = new Map<string, Set<number>>();
  for (const named of areasNamed(asked, [...parts.keys()])) {
    if (unseen.areas?.every((area) => !haveCellInCommon(area, named))) continue;
    const ofSheet = rows.get(named.sheet) ?? new Set();
    rows.set(named.sheet, ofSheet);
    for (const row of named.rows) if (Number.isFinite(row)) ofSheet.add(row);
  }
  if (rows.size === 0) return;
  const [list] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const shared = list ? [...sharedTexts(await workbook.text(list))] : [];
  const styles = await CellStyles.of(workbook);
  const rowsNow: Record<string, string> = {};
  for (const [sheet, ofSheet] of rows) {
    const texts = shownRows(await workbook.text(parts.get(sheet) ?? ""), ofSheet, { shared, styles });
    for (const [row, text] of texts) rowsNow[shownPlace(sheet, row)] = text;
  }
  if (isShownAgain(file, setting(env, "TOVIX_SESSION_ID"), JSON.stringify(rowsNow))) return;
  throw refusal("CHANGED_SINCE_READ", CHANGED_SINCE_READ(file, unseen.moved), {
    rowsNow: Object.fromEntries(Object.entries(rowsNow).slice(0, MOST_ROWS)),
  });
}
