/* The files that a call opens, as far as its words tell. */

import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { ATTACHED_PLACE } from "../../shared/engine-plugins/index.ts";
import { distinct, escapeRegExp } from "../../shared/values/index.ts";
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
    const places = await placesLike(path.resolve(directory, name));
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

/** What a shell puts in place of a name with `*` or `?`. Any other name stands for itself. */
async function placesLike(name: string): Promise<string[]> {
  if (!/[*?]/.test(name)) return [name];
  const { root } = path.parse(name);
  let places = [root];
  for (const part of name.slice(root.length).split(path.sep)) {
    if (!/[*?]/.test(part)) {
      places = places.map((place) => path.join(place, part));
      continue;
    }
    const anyName = escapeRegExp(part).replaceAll("\\*", ".*").replaceAll("\\?", ".");
    const pattern = new RegExp(`^(?!\\.)${anyName}$`);
    const found = places.map(async (place) => {
      const names = await readdir(place).catch((): string[] => []);
      return names.filter((each) => pattern.test(each)).map((each) => path.join(place, each));
    });
    places = (await Promise.all(found)).flat().slice(0, MOST_FILES);
  }
  return places;
}

/** Files of the system that are made up as they are read have no size. */
const hasContent = async (file: string) =>
  stat(file).then(
    (found) => found.isFile() && found.size > 0,
    () => false,
  );
