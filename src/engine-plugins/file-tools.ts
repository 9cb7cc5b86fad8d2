import { realpathSync } from "node:fs";
import path from "node:path";
import { fieldsOf, textOf } from "../shared/values/index.ts";

const EDIT_BODY = ["oldString", "newString", "old_string", "new_string", "content"];
const PATCH_BODY = ["patch", "patchText", "input", "content"];
const PATH_ARGUMENTS = ["filePath", "file_path", "path", "file", "filename"];

/** The tools that write files, each with the arguments that hold content of those files. */
export const WRITE_TOOLS: ReadonlyMap<string, readonly string[]> = new Map([
  ["write", ["content", "text", "data"]],
  ["edit", EDIT_BODY],
  ["multiedit", EDIT_BODY],
  ["apply_patch", PATCH_BODY],
  ["patch", PATCH_BODY],
]);

/** The files that a call names, in its arguments or in a patch. */
export function targetPaths(args: unknown, directory: string): string[] {
  const given = fieldsOf(args);
  const patched = PATCH_BODY.flatMap((name) => [
    ...textOf(given[name]).matchAll(/^\*\*\* (?:Add|Update|Delete) File:(.*)$/gm),
  ]);
  const names = [...PATH_ARGUMENTS.map((name) => given[name]), ...patched.map((line) => line[1])]
    .map((name) => textOf(name).trim())
    .filter(Boolean);
  return [...new Set(names.map((name) => placeOf(path.resolve(directory, name))))];
}

/** One place for each file, also where a link leads to its folder. A new file has none yet. */
function placeOf(file: string): string {
  try {
    return realpathSync.native(file);
  } catch {
    return file;
  }
}
