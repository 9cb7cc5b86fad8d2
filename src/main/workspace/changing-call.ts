import path from "node:path";
import type { ToolRecord } from "../../shared/records/index.ts";
import { isFileWritingTool } from "../../shared/turn/index.ts";
import { isInsideFolder, statOrNull } from "../base/index.ts";
import { resolveToolSemantics } from "../tools/index.ts";

/** A tool call that may have changed files which it does not name, and when it ran. */
export interface ChangingCall {
  readonly id: string;
  readonly startedAt: number;
  readonly endedAt: number;
}

/** The calls that may have changed files which they do not name. */
export const changingCalls = (tools: Iterable<ToolRecord>): ChangingCall[] =>
  [...tools].flatMap(({ id, name = "", startedAt, endedAt }) =>
    // Asked without the input: what a command does, its words do not tell.
    startedAt && !isFileWritingTool(name) && !resolveToolSemantics(name).readOnly
      ? [{ id, startedAt, endedAt: endedAt ?? Date.now() }]
      : [],
  );

/** The engine tells of a call's start a little late, and file systems keep times less exactly than clocks. */
const TOLERANCE_MS = 1000;
/** A clock's milliseconds are rounded down, and a file's time is not. */
const TICK_MS = 1;

/**
 * The call during which the file last changed; undefined when none ran then: it was somebody else, mostly the user.
 * Of a file that is gone the folder tells.
 */
export const callThatChanged = (location: string, calls: readonly ChangingCall[]): ChangingCall | undefined =>
  callAt(lastChangeOf(location), calls);

export function lastChangeOf(location: string): number {
  const stats = statOrNull(location);
  // No program can set this time back, as unpacking or copying does with the time of the content.
  return stats ? stats.ctimeMs : folderChangedAt(path.dirname(location));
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

export const callAt = (time: number, calls: readonly ChangingCall[]): ChangingCall | undefined =>
  calls.findLast(({ startedAt, endedAt }) => time >= startedAt - TOLERANCE_MS && time < endedAt + TICK_MS);

function folderChangedAt(folder: string): number {
  const stats = statOrNull(folder);
  return stats || folder === path.dirname(folder)
    ? (stats?.mtimeMs ?? 0)
    : folderChangedAt(path.dirname(folder));
}
