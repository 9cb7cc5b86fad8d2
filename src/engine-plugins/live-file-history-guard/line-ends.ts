import { readFile } from "node:fs/promises";
import path from "node:path";
import { type LooseRecord, textOf } from "../../shared/values/index.ts";

/** Begins the changes of one file. Names it where it is there already. */
export const SECTION = /^\*\*\* (?:Update File:(.*)|(?:Add|Delete) File:)/;

/** The engine ends the lines that a patch changes with "\n", also in a file whose lines end with "\r\n". */
export async function keepLineEnds(args: LooseRecord, directory: string): Promise<void> {
  const patch = textOf(args.patchText);
  if (!patch || patch.includes("\r")) return;
  let end = "";
  const lines: string[] = [];
  for (const line of patch.split("\n")) {
    const [section, updated] = SECTION.exec(line) ?? [];
    if (section) end = updated ? await lineEndOf(path.resolve(directory, updated.trim())) : "";
    lines.push(/^[ +-]/.test(line) ? line + end : line);
  }
  args.patchText = lines.join("\n");
}

/** What stands before each "\n" of the file; empty where that differs. */
async function lineEndOf(file: string): Promise<string> {
  const text = await readFile(file, "latin1").catch(() => "");
  return text.includes("\n") && !/(?<!\r)\n/.test(text) ? "\r" : "";
}
