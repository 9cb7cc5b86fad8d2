import { existsSync, statSync } from "node:fs";
import path from "node:path";
import { isFileWritingTool, writtenPaths } from "../../../shared/turn/index.ts";
import { recordsOf, uniqueStrings } from "../../../shared/values/index.ts";
import { filesReadBy } from "../policy/index.ts";
import type { PermissionSubject } from "./types.ts";

/**
 * How the files of a request stand, by their path. Noted when its card is shown: the assistant has made up the new
 * text by then, and would write it over whatever the user saves while the card is open.
 */
export function stampFiles(
  { toolName, input }: PermissionSubject,
  folder: string,
): ReadonlyMap<string, string> {
  const named = isFileWritingTool(toolName) ? writtenPaths(input) : [];
  return stampAll(named, folder);
}

/** The same of those that a call sends, or that its command reads or runs. */
export function stampSentFiles({ input }: PermissionSubject, folder: string): ReadonlyMap<string, string> {
  const named = [...attachedFiles(input), ...uniqueStrings(input.paths), ...filesReadBy(input, folder)];
  return stampAll(
    named.filter((name) => existsSync(path.resolve(folder, name))),
    folder,
  );
}

export const attachedFiles = (input: PermissionSubject["input"]): string[] =>
  uniqueStrings(recordsOf(input.attachments).map((file) => file.path));

export const stampAll = (named: readonly string[], folder: string): ReadonlyMap<string, string> =>
  new Map(named.map((name) => path.resolve(folder, name)).map((file) => [file, stampOf(file)]));

export const changedFilesOf = (stamps: ReadonlyMap<string, string>): string[] =>
  [...stamps].filter(([file, stamp]) => stampOf(file) !== stamp).map(([file]) => file);

export const haveFilesChanged = (stamps: ReadonlyMap<string, string>): boolean =>
  changedFilesOf(stamps).length > 0;

function stampOf(file: string): string {
  const stats = statSync(file, { throwIfNoEntry: false });
  return stats ? `${stats.mtimeMs}:${stats.size}:${stats.ino}` : "";
}
