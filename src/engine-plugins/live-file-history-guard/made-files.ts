import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { WORK_FOLDER } from "../work-folder.ts";
import type { LiveFiles } from "./known-files.ts";
import { digestOf } from "./live-file.ts";

/**
 * The office programs make a file anew only while it is as they have noted it, since anything else may be the user's
 * work. What a call of the assistant did to such a file is not.
 */
export async function noteOwnChanges(
  before: LiveFiles,
  changed: LiveFiles,
  directory: string,
): Promise<void> {
  for (const [file, { content }] of changed) {
    const note = path.join(directory, WORK_FOLDER, "made", digestOf(file).slice(0, 32));
    const noted = await readFile(note, "utf8").catch(() => "");
    const contentBefore = before.get(file)?.content;
    if (contentBefore && noted.split("\n").includes(contentBefore))
      await writeFile(note, `${noted}\n${content}`);
  }
}
