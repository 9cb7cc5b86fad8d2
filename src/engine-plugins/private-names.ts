import { statSync } from "node:fs";
import path from "node:path";
import { isPathIn, KEPT_PRIVATE_NAME } from "../shared/engine-plugins/index.ts";
import { distinct, forSearch, type LooseRecord, textOf } from "../shared/values/index.ts";
import { placeOf } from "./file-tools.ts";
import { placesClosedTo, privateFilesIn, type Reader } from "./private-files.ts";
import { search } from "./search.ts";

/**
 * A file that is closed alone leaves its name in its folder and on the list, and that may tell whom it is about. Hides such names from a
 * conversation in which nobody has written them, and answers whether it has. Not those that the name of an open file holds as well: the
 * model could not find that any more. Without an ending, a name may be any word.
 */
export async function hidePrivateNames(
  directory: string,
  result: LooseRecord,
  written: () => string,
  reader: Reader,
): Promise<boolean> {
  const text = textOf(result.output);
  const folders = [path.resolve(directory), placeOf(directory)];
  const isShown = (place: string) =>
    path.extname(place) !== "" &&
    text.includes(path.basename(place)) &&
    folders.some((folder) => isPathIn(folder, place));
  const { places } = placesClosedTo(directory, reader);
  const files = places.filter((place) => isShown(place) && !isFolder(place));
  if (files.length === 0) return false;
  // A shell wants signs before blanks, and people leave out the ending.
  const known = forSearch(written().replaceAll("\\", ""));
  const names = distinct(files.map((file) => path.basename(file))).filter(
    (name) => !known.includes(forSearch(path.parse(name).name)),
  );
  if (names.length === 0) return false;
  const globs = names.map((name) => `--glob=*${name.replace(/[*?[\]{}\\!]/g, "?")}*`);
  const alike = await search(directory, ["--files", "--hidden", "--no-ignore", "--null", ...globs, "."]);
  const isPrivate = privateFilesIn(directory, reader);
  const open = alike.split("\0").filter((file) => file && !isPrivate(file));
  const hidden = names.filter((name) => !open.some((file) => path.basename(file).includes(name)));
  // One may end as another does.
  hidden.sort((one, other) => other.length - one.length);
  result.output = hidden.reduce((shown, name) => shown.replaceAll(name, KEPT_PRIVATE_NAME), text);
  return hidden.length > 0;
}

const isFolder = (place: string) => statSync(place, { throwIfNoEntry: false })?.isDirectory() === true;
