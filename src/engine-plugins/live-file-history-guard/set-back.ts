import path from "node:path";
import { FILE_VERDICTS_FILE, isPathIn } from "../../shared/engine-plugins/index.ts";
import { firstNames, listOf, recordsOf, shorten, textOf } from "../../shared/values/index.ts";
import { linesOf, sheetsOf } from "../file-lines.ts";
import { placeOf } from "../file-tools.ts";
import { readAppData } from "../private-files.ts";
import { cellsSetBack } from "./workbook-changes.ts";
import { linesBack } from "./written-lines.ts";

const MAX_SHOWN_LETTERS = 80;

/**
 * For the model: what of its own work in a file is undone. `states` are the digests of what the file held before its calls changed
 * it, and after each. Whoever saves from a window that was open before writes back what that had read. Empty for none.
 */
export async function describeSetBack(states: readonly string[] | undefined, is: string): Promise<string> {
  const [from = "", to = ""] = [states?.[0], states?.at(-1)];
  if (from === to || states?.includes(is)) return "";
  const cause = "perhaps by a save from a window that was open before";
  if ((await sheetsOf(is))?.size) {
    const cells = await cellsSetBack([from, to, is]);
    return cells && `cells that you wrote have their former values again, ${cause}: ${cells}`;
  }
  const [before, own, now] = await Promise.all([from, to, is].map(linesOf));
  const back = before && own && now ? linesBack(before, own, now) : [];
  const lines = back.map((line) => JSON.stringify(shorten(line, MAX_SHOWN_LETTERS)));
  return lines.length > 0
    ? `lines that you had changed or taken out are there again, ${cause}: ${firstNames(lines)}`
    : "";
}

/** Whether the user has rejected changes of the file since then, or restored an earlier version of it. What stands there is what they want. */
export function hasUserTakenBack(file: string, since: number): boolean {
  return recordsOf(readAppData(FILE_VERDICTS_FILE)).some(({ at, kind, folder, files }) => {
    if (Number(at) <= since || (kind !== "taken_back" && kind !== "restored")) return false;
    const [root, names] = [textOf(folder), listOf(files)];
    // A whole version names no files.
    if (names.length === 0) return isPathIn(placeOf(root), file);
    return names.some((name) => placeOf(path.resolve(root, textOf(name))) === file);
  });
}
