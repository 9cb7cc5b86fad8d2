/* The files that a call opens, as far as its words tell. */

import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { ATTACHED_PLACE } from "../../shared/engine-plugins/index.ts";
import { distinct, pathsLike } from "../../shared/values/index.ts";
import { placeOf } from "../file-tools.ts";

export const MOST_FILES = 300;
const MOST_WORDS = 500;
const LONGEST_PATH = 400;

/** The files that are there of those that the words of a call may name. */
export async function filesNamedIn(input: unknown, directory: string): Promise<string[]> {
  const texts: string[] = [];
  JSON.stringify(input, (_name, value) => {
    if (typeof value === "string") texts.push(value);
    return value;
  });
  const words = texts.flatMap((text) => [
    text,
    ...text.split(/["'`\n]/),
    ...text.split(/(?<!\\)\s|["'`()<>|;,=]/).map((word) => word.replaceAll("\\ ", " ")),
  ]);
  const names = distinct(words).filter((word) => word.length <= LONGEST_PATH && /[/\\]|\.\w/.test(word));
  const found = names.slice(0, MOST_WORDS).map(async (name) => {
    const places = await pathsLike(path.resolve(directory, name), MOST_FILES, disk);
    const isThere = await Promise.all(places.map(hasContent));
    return places.filter((_, index) => isThere[index]).map(placeOf);
  });
  return distinct((await Promise.all(found)).flat()).slice(0, MOST_FILES);
}

export const attachedFiles = (message: string): string[] =>
  message.split("\n").flatMap((line) => {
    const label = Object.values(ATTACHED_PLACE).find((one) => line.startsWith(one));
    return label ? placeOf(line.slice(label.length)) : [];
  });

const disk = {
  separator: path.sep,
  namesIn: (folder: string) => readdir(folder).catch((): string[] => []),
};

/** Files of the system that are made up as they are read have no size. */
const hasContent = async (file: string) =>
  stat(file).then(
    (found) => found.isFile() && found.size > 0,
    () => false,
  );
