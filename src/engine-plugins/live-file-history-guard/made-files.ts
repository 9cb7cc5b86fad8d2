import { existsSync } from "node:fs";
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
    const [note, noted] = [noteOf(file, directory), await statesNoted(file, directory)];
    const contentBefore = before.get(file)?.content;
    const isOwn = contentBefore && noted.includes(contentBefore) && !existsSync(`${note}.others`);
    if (isOwn) await writeFile(note, [...noted, content].join("\n"));
  }
}

/** Whether the office programs were the last to write to a file, be it theirs or the user's. */
export async function isAsMade(file: string, content: string, directory: string): Promise<boolean> {
  const [left, noted] = [await statesLeft(file, directory), await statesNoted(file, directory)];
  return [left, noted].some((states) => states.at(-1) === content);
}

/** What the office programs last left there, also in a file that is gone. */
export async function lastLeft(file: string, directory: string): Promise<string | undefined> {
  const [left, noted] = [await statesLeft(file, directory), await statesNoted(file, directory)];
  return noted.at(-1) || left.at(-1) || undefined;
}

/** Whether nobody but the office programs wrote to a file between two of its states. */
export async function isOfficesWork(
  file: string,
  [from, to]: readonly [string, string],
  directory: string,
): Promise<boolean> {
  const states = await statesLeft(file, directory);
  return states.at(-1) === to && states.includes(from);
}

const noteOf = (file: string, directory: string): string =>
  path.join(directory, WORK_FOLDER, "made", digestOf(file).slice(0, 32));

const statesNoted = (file: string, directory: string): Promise<string[]> =>
  linesOfNote(noteOf(file, directory));

const statesLeft = (file: string, directory: string): Promise<string[]> =>
  linesOfNote(`${noteOf(file, directory)}.left`);

const linesOfNote = async (note: string): Promise<string[]> =>
  (await readFile(note, "utf8").catch(() => "")).split("\n");
