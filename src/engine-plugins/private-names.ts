import { statSync } from "node:fs";
import path from "node:path";
import { isPathIn, KEPT_PRIVATE_NAME } from "../shared/engine-plugins/index.ts";
import { distinct, forSearch, type LooseRecord } from "../shared/values/index.ts";
import { placesClosedTo, privateFilesIn, type Reader, unseenFilesFor } from "./private-files.ts";
import { search } from "./search.ts";
import { changeText, resultText } from "./tool-result.ts";
import { WORK_FOLDER } from "./work-folder.ts";

/**
 * A file that is closed alone leaves its name in its folder and on the list, and that may tell whom it is about. Hides such names from a
 * conversation in which nobody has written them, and answers these. Not those that the name of an open file holds as well: the
 * model could not find that any more. Without an ending, a name may be any word.
 */
export async function hidePrivateNames(
  directory: string,
  result: LooseRecord,
  written: () => string,
  reader: Reader,
  isOfMail = false,
): Promise<readonly string[]> {
  const text = resultText(result) ?? "";
  const { places: closed, workspaces } = placesClosedTo(directory, reader);
  const foldersAround = (place: string) => workspaces.filter((folder) => isPathIn(folder, place));
  // The names in a private folder are seen nowhere else.
  const isUsersFolder = (place: string) =>
    isFolder(place) && foldersAround(place).length > 0 && !place.split(path.sep).includes(WORK_FOLDER);
  const folders = isOfMail ? closed.filter(isUsersFolder) : [];
  const inFolders = folders.length > 0 ? await search(directory, [...ALL_FILES, "--", ...folders]) : "";
  const places = [...closed, ...inFolders.split("\0").filter(Boolean)];
  const isShown = (place: string) =>
    path.extname(place) !== "" &&
    formsOf(path.basename(place)).some((name) => text.includes(name)) &&
    foldersAround(place).length > 0;
  const files = places.filter((place) => isShown(place) && !isFolder(place));
  if (files.length === 0) return [];
  // A shell wants signs before blanks, and people leave out the ending.
  const known = forSearch(written().replaceAll("\\", ""));
  const names = distinct(files.map((file) => path.basename(file))).filter(
    (name) => !known.includes(forSearch(path.parse(name).name)),
  );
  if (names.length === 0) return [];
  const globs = names.map((name) => `--glob=*${name.replace(/[*?[\]{}\\!]/g, "?")}*`);
  const around = distinct([path.resolve(directory), ...files.flatMap(foldersAround)]);
  const alike = await search(directory, [...ALL_FILES, ...globs, "--", ...around]);
  const isPrivate = privateFilesIn(directory, reader);
  const isUnseen = unseenFilesFor(reader);
  const open = alike.split("\0").filter((file) => file && !isPrivate(file) && !isUnseen(file));
  const hidden = names.filter((name) => !open.some((file) => path.basename(file).includes(name)));
  // One may end as another does.
  hidden.sort((one, other) => other.length - one.length);
  changeText(result, (whole) =>
    hidden.flatMap(formsOf).reduce((shown, name) => shown.replaceAll(name, KEPT_PRIVATE_NAME), whole),
  );
  return hidden;
}

const ALL_FILES = ["--files", "--hidden", "--no-ignore", "--null"];

/** Tool servers answer with JSON, in which quotation marks are written otherwise. */
const formsOf = (name: string): string[] => distinct([name, JSON.stringify(name).slice(1, -1)]);

const isFolder = (place: string) => statSync(place, { throwIfNoEntry: false })?.isDirectory() === true;
