import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { WORK_FOLDER } from "../work-folder.ts";
import type { LiveFiles } from "./known-files.ts";
import { digestOf } from "./live-file.ts";

/**
 * The office programs make a file anew only while it is as they noted it, since anything else may be the user's work. What
 * a call of the assistant did to such a file is not.
 */
export async function noteOwnChanges(
  before: LiveFiles,
  changed: LiveFiles,
  directory: string,
): Promise<void> {
  for (const [file, { content }] of changed) {
    const note = path.join(directory, WORK_FOLDER, "made", digestOf(file).slice(0, 32));
    const noted = await readFile(note, "utf8").catch(() => null);
    if (noted !== null && noted === before.get(file)?.content) await writeFile(note, content);
  }
}
