import { realpathSync } from "node:fs";
import path from "node:path";
import { writtenPaths } from "../shared/turn/index.ts";

/** The arguments of writing tools that hold content of their files. */
export const BODY_KEYS = [
  "content",
  "text",
  "data",
  "oldString",
  "newString",
  "old_string",
  "new_string",
  "patchText",
  "patch",
  "input",
];

/** The files that a call names, in its arguments or in a patch. */
export const targetPaths = (args: unknown, directory: string): string[] => [
  ...new Set(writtenPaths(args).map((name) => placeOf(path.resolve(directory, name)))),
];

/** One place for each file, also where a link leads to its folder. A new file has none yet. */
export function placeOf(file: string): string {
  try {
    return realpathSync.native(file);
  } catch {
    return file;
  }
}
