import { readFile } from "node:fs/promises";
import path from "node:path";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import { placeOf } from "../file-tools.ts";
import { SECTION } from "./line-ends.ts";

export interface SeenTexts {
  /** By commands. */
  readonly printed: readonly string[];
  /** What calls were given and have answered. */
  readonly all: readonly string[];
}

interface Edit {
  readonly args: unknown;
  readonly directory: string;
}

/**
 * Some models read with `cat`, `sed` or `grep`, and write with commands. That counts while the file is as a command has
 * printed it, and for the lines that an edit replaces while they stand there: it leaves alone what others write beside them.
 */
export async function wasSeen(
  file: string,
  size: number,
  { printed, all }: SeenTexts,
  { args, directory }: Edit,
): Promise<boolean> {
  const replaced = replacedParts(args, file, directory);
  const lines = replaced.flatMap(linesOf);
  const areSeen = lines.length > 0 && lines.every((line) => all.some((text) => text.includes(line)));
  // A character of a text takes up to three bytes of a file.
  const long = printed.filter((text) => text.length >= size / 3);
  if (!areSeen && long.length === 0) return false;
  const whole = (await readFile(file, "utf8")).trim();
  const present = linesOf(whole).join("\n");
  const areThere = replaced.every((part) => present.includes(linesOf(part).join("\n")));
  return (areSeen && areThere) || long.some((text) => text.includes(whole));
}

const linesOf = (text: string): string[] =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

/** With the lines around them, as an edit or a patch names them. */
function replacedParts(args: unknown, file: string, directory: string): string[] {
  const { oldString, old_string: old, patchText } = fieldsOf(args);
  const parts = [textOf(oldString ?? old)];
  let isOfFile = false;
  for (const line of textOf(patchText).split("\n")) {
    const [section, updated = ""] = SECTION.exec(line) ?? [];
    if (section) isOfFile = updated !== "" && placeOf(path.resolve(directory, updated.trim())) === file;
    if (!isOfFile || line.startsWith("+")) continue;
    if (/^[ -]/.test(line)) parts.push(`${parts.pop()}\n${line.slice(1)}`);
    else parts.push("");
  }
  return parts.filter((part) => part.trim());
}
