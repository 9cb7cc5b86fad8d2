/* The files that a call opens, as far as its words tell. */

import { existsSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { distinct, placesNamedIn } from "../../shared/values/index.ts";
import { placeOf } from "../file-tools.ts";

export const MOST_FILES = 300;

/** The files that are there of those that the words of a call may name. */
export async function filesNamedIn(input: unknown, directory: string): Promise<string[]> {
  const places = await placesIn(input, directory);
  const isThere = await Promise.all(places.map(hasContent));
  return distinct(places.filter((_, index) => isThere[index]).map(placeOf)).slice(0, MOST_FILES);
}

/** Where nothing is. Words name much that never was a file, too. */
export const emptyPlacesIn = async (input: unknown, directory: string): Promise<string[]> =>
  (await placesIn(input, directory)).filter((place) => !existsSync(place));

const placesIn = (input: unknown, directory: string) =>
  placesNamedIn(input, MOST_FILES, { ...disk, resolve: (name) => path.resolve(directory, name) });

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
