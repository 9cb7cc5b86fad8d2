/* The files of a folder by the time of their last change. To move or rename one is a change too. */

import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { placeOf } from "../file-tools.ts";

/** Each request to the model looks at all of them. */
const MOST_FILES = 1000;

export async function filesChanged(folder: string, isMeant: (time: number) => boolean): Promise<string[]> {
  const files = await filesBelow(placeOf(folder), MOST_FILES);
  const isChanged = await Promise.all(
    files.map((file) =>
      stat(file).then(
        ({ ctimeMs }) => isMeant(ctimeMs),
        () => false,
      ),
    ),
  );
  return files.filter((_, index) => isChanged[index]);
}

/** Where a file may be that was moved or renamed since: that changes neither its kind nor what it holds. */
export async function filesLike(file: string, workspace: string, since: number): Promise<string[]> {
  const changed = await filesChanged(workspace, (time) => time > since);
  return changed.filter((one) => path.extname(one) === path.extname(file));
}

/** The nearest first. The folders in it share the room that is left, so that no large one takes it all. */
async function filesBelow(folder: string, most: number): Promise<string[]> {
  const listed = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const entries = listed.filter(({ name }) => !name.startsWith("."));
  const placesOf = (wanted: typeof entries) => wanted.map(({ name }) => path.join(folder, name));
  const found = placesOf(entries.filter((entry) => entry.isFile())).slice(0, most);
  const folders = placesOf(entries.filter((entry) => entry.isDirectory()));
  for (const [index, inside] of folders.entries()) {
    const room = Math.floor((most - found.length) / (folders.length - index));
    if (room > 0) found.push(...(await filesBelow(inside, room)));
  }
  return found;
}
