import { statSync } from "node:fs";
import path from "node:path";
import { isFileWritingTool, writtenPaths } from "../../../shared/turn/index.ts";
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
  const files = named.map((file) => path.resolve(folder, file));
  return new Map(files.map((file) => [file, stampOf(file)]));
}

export const haveFilesChanged = (stamps: ReadonlyMap<string, string>): boolean =>
  [...stamps].some(([file, stamp]) => stampOf(file) !== stamp);

function stampOf(file: string): string {
  const stats = statSync(file, { throwIfNoEntry: false });
  return stats ? `${stats.mtimeMs}:${stats.size}:${stats.ino}` : "";
}
