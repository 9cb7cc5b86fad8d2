import path from "node:path";
import { isInsideFolder, statOrNull } from "../base/index.ts";

/** A tool call that may have changed any file, and when it ran. */
export interface ChangingCall {
  readonly id: string;
  readonly startedAt: number;
  readonly endedAt: number;
}

/** The engine tells of a call a little late, and file systems keep times less exactly than clocks. */
const TOLERANCE_MS = 1000;

/**
 * The call during which the file last changed; undefined when none ran then: it was somebody else, mostly the user.
 * Of a file that is gone the folder tells.
 */
export function callThatChanged(location: string, calls: readonly ChangingCall[]): ChangingCall | undefined {
  const stats = statOrNull(location);
  // No program can set this time back, as unpacking or copying does with the time of the content.
  return callAt(stats ? stats.ctimeMs : folderChangedAt(path.dirname(location)), calls);
}

/** The call that moved a folder here with the new file in it, of which only the folder tells. */
export function callThatBrought(
  location: string,
  workspace: string,
  calls: readonly ChangingCall[],
): ChangingCall | undefined {
  const folder = path.dirname(location);
  if (!isInsideFolder(workspace, folder)) return undefined;
  return callAt(statOrNull(folder)?.ctimeMs ?? 0, calls) ?? callThatBrought(folder, workspace, calls);
}

const callAt = (time: number, calls: readonly ChangingCall[]) =>
  calls.findLast(
    ({ startedAt, endedAt }) => time >= startedAt - TOLERANCE_MS && time <= endedAt + TOLERANCE_MS,
  );

function folderChangedAt(folder: string): number {
  const stats = statOrNull(folder);
  return stats || folder === path.dirname(folder)
    ? (stats?.mtimeMs ?? 0)
    : folderChangedAt(path.dirname(folder));
}
