import { readFile } from "node:fs/promises";
import path from "node:path";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import { placeOf } from "../file-tools.ts";
import { SECTION } from "./line-ends.ts";
import type { LiveFile } from "./live-file.ts";

/** What a command has printed. */
export interface Output {
  readonly text: string;
  readonly endedAt: number;
}

interface Edit {
  readonly args: unknown;
  readonly directory: string;
}

/**
 * Some models read with `cat`, `sed` or `grep`. That counts while the file is as a command has printed it, and for the lines
 * that an edit replaces while nobody has written to the file since.
 */
export async function wasPrinted(
  file: string,
  { size, changedAt }: LiveFile,
  outputs: readonly Output[],
  { args, directory }: Edit,
): Promise<boolean> {
  const since = outputs.filter(({ endedAt }) => endedAt > changedAt);
  const replaced = replacedLines(args, file, directory);
  if (replaced.length > 0 && replaced.every((line) => since.some(({ text }) => text.includes(line))))
    return true;
  // A character of a text takes up to three bytes of a file.
  const long = outputs.filter(({ text }) => text.length >= size / 3);
  if (long.length === 0) return false;
  const whole = (await readFile(file, "utf8")).trim();
  return long.some(({ text }) => text.includes(whole));
}

/** With those around them, as an edit or a patch names them. */
function replacedLines(args: unknown, file: string, directory: string): string[] {
  const { oldString, old_string: old, patchText } = fieldsOf(args);
  const lines = textOf(oldString ?? old).split("\n");
  let isOfFile = false;
  for (const line of textOf(patchText).split("\n")) {
    const [section, updated = ""] = SECTION.exec(line) ?? [];
    if (section) isOfFile = updated !== "" && placeOf(path.resolve(directory, updated.trim())) === file;
    else if (isOfFile && /^[ -]/.test(line)) lines.push(line.slice(1));
  }
  return lines.map((line) => line.trim()).filter(Boolean);
}
