/*
 * A workspace's list names by its path what the user keeps private, and in the file manager a folder gets another name, or
 * goes elsewhere. What it names is therefore known by its identity on the disk too, and the list follows.
 */
import { existsSync } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import path from "node:path";
import { isPathIn, PASSED_OVER_LIST } from "../../shared/engine-plugins/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger, isFolderOrInside, realPathOf } from "../base/index.ts";
import { noteCopy, userFolders } from "../config/index.ts";
import { listedIn, noteReplaced, suspect } from "./judged-places.ts";
import { findMovedFiles, type SearchedFolders } from "./moved-private-files.ts";
import { closedPlaces, type NamedPlace, placeAbove, readContents } from "./private-contents.ts";
import { withWholeFolders } from "./private-copies.ts";
import {
  addToList,
  hasFresh,
  identityOf,
  type KnownPlaces,
  type ListLine,
  linesIn,
  listedPlaces,
  noteFresh,
  takeOffList,
} from "./private-lists.ts";
import { tellAlike, tellClosed, tellListed } from "./private-news.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { isClosing } from "./suspicion.ts";

const MOST_LOOKED_AT = 20_000;
/** Other programs fill them with very many files, and none of the user's. */
export const SKIPPED_NAMES = ["node_modules", ".git", ".tovix-work"];
/** In the home folder, of programs too. */
const PROGRAMS_FOLDER = /^(?:\..*|Library|AppData)$/;

/** Sought in vain since a turn last began. */
const sought = new Set<string>();

let hasSaves = false;
/** Something may have been saved in a private place since the last call. */
export function noteSaves(): void {
  hasSaves = true;
}

/** Gets the places in which something private may be saved or moved next. */
type Watch = (places: readonly string[]) => void;

/** Answers what is nowhere, if it `forgets` that. */
export async function follow(workspace: string, forgets: boolean, watch: Watch): Promise<NamedPlace[]> {
  const begunAt = Date.now();
  try {
    const folders = findPrivatePlaces(workspace).workspaces;
    const read = listedPlaces.read();
    const known = read.state === "ok" ? read.value : {};
    const now: KnownPlaces = {};
    const note = (folder: string, name: string, place: KnownPlaces[string][string]) => {
      now[folder] = { ...now[folder], [name]: place };
    };
    const left = new Map<string, ListLine>();
    for (const line of linesIn(folders, known)) {
      const { folder, name, since, isOwn, original } = line;
      const identity = await identityOf(path.join(folder, name));
      const before = known[folder]?.[name];
      if (identity) note(folder, name, { identity, since, isOwn, original });
      if (identity && !before && !isOwn) {
        // Who opens one file of a private folder names the others one by one.
        const wasPrivate = Object.keys(known[folder] ?? {}).some((place) => isPathIn(place, name));
        if (!wasPrivate) tellListed(path.join(folder, name), folder);
        noteFresh(path.join(folder, name));
      }
      // Something new may stand there already, as this year's table in the place of last year's.
      if (before && before.identity !== identity) left.set(before.identity, line);
    }
    const isUnsought = (identity: string) => !sought.has(identity);
    const hasNews = hasFresh() || [...left.keys()].some(isUnsought);
    for (const { identity } of Object.values(now).flatMap(Object.values)) left.delete(identity);
    if (forgets) sought.clear();
    const wanted = new Set([...left.keys()].filter(isUnsought));
    if (wanted.size > 0) {
      for (const { folder, name, identity } of await find(folders, wanted)) {
        const from = left.get(identity);
        if (folders.includes(folder)) {
          const { since = 0, original } = from ?? {};
          if (addToList(folder, name, true, original)) tellClosed(name);
          note(folder, name, { identity, since, isOwn: true, original });
          if (from && !now[from.folder]?.[from.name]) takeOffList(from);
        } else if (from) {
          // No list names what lies there. It is as private as a copy of it, for as long as the first name is on the list.
          noteCopy(path.join(folder, name), [path.join(from.folder, from.name)]);
          tellClosed(path.join(folder, name));
          noteFresh(path.join(folder, name));
        }
        left.delete(identity);
      }
    }
    const lost = [...left].filter(([, { folder, name }]) => !now[folder]?.[name]);
    if (!forgets) {
      for (const [identity, { folder, name, since, isOwn, original }] of lost) {
        sought.add(identity);
        note(folder, name, { identity, since, isOwn, original });
      }
    } else for (const [, place] of lost) takeOffList(place);
    if (JSON.stringify(now) !== JSON.stringify(known)) listedPlaces.write(now);
    if (forgets || hasNews || hasSaves || (await haveChanged())) await followFiles(folders, begunAt, watch);
    // Of what was closed only for what it says, the user need not be told that it is gone.
    return forgets ? lost.flatMap(([, place]) => (place.original === undefined ? place : [])) : [];
  } catch (error) {
    getLogger("files").warn("renamed private folders were not looked for: %s", errorMessage(error));
    return [];
  }
}

/** The user has had these deleted, and is not asked where they are. */
export function forgetDeleted(workspace: string, deleted: readonly string[]): void {
  if (deleted.length === 0) return;
  const known = listedPlaces.readOr({});
  const now = { ...known };
  for (const line of linesIn(findPrivatePlaces(workspace).workspaces, known)) {
    const { folder, name } = line;
    const place = path.join(folder, name);
    if (existsSync(place) || !deleted.some((file) => isPathIn(place, file))) continue;
    takeOffList(line);
    const { [name]: _, ...others } = now[folder] ?? {};
    now[folder] = others;
  }
  listedPlaces.write(now);
}

/** The folders in private places, and when each has changed last. */
let inner = new Map<string, number>();
/** Some disks count the time in steps, and two changes in one of them look like one. */
const STEP_MS = 50;

const changedAt = async (place: string): Promise<number> =>
  (await lstat(place).catch(() => null))?.mtimeMs ?? 0;

async function haveChanged(): Promise<boolean> {
  const times = await Promise.all([...inner.keys()].map(changedAt));
  return [...inner.values()].some((time, index) => time !== times[index]);
}

/** What lies in a private folder is on no list by its own name. */
async function followFiles(folders: readonly string[], begunAt: number, watch: Watch): Promise<void> {
  hasSaves = false;
  await noteReplaced(folders);
  const groups = [{ folders }, foldersBeside(folders)];
  const { found, others } = await findMovedFiles(listedIn(folders), SKIPPED_NAMES, groups);
  const isHere = ({ place }: { readonly place: string }) => folders.some((folder) => isPathIn(folder, place));
  const here = found.filter(isHere);
  const sure = here.flatMap(({ place, suspicion }) => (suspicion ? [] : place));
  for (const { folder, name } of withWholeFolders(folders, sure, others))
    if (addToList(folder, name)) tellClosed(name);
  for (const { place, suspicion } of here)
    if (suspicion)
      for (const { folder, name } of withWholeFolders(folders, [place], others))
        suspect(folder, name, suspicion);
  // A folder that was moved there is closed as a whole.
  const { places } = findPrivatePlaces(folders[0] ?? "");
  const isOpen = (file: string) => !places.some((place) => isPathIn(place, realPathOf(file)));
  for (const { place, original, suspicion } of found.filter((file) => !isHere(file) && isOpen(file.place))) {
    if (suspicion && !isClosing(suspicion)) {
      suspect("", place, suspicion);
      continue;
    }
    noteCopy(place, [original]);
    if (suspicion) {
      tellAlike({ name: place, ...suspicion });
      continue;
    }
    noteFresh(place);
    tellClosed(place);
  }
  await noteInnerFolders(folders, begunAt, watch);
}

async function noteInnerFolders(folders: readonly string[], begunAt: number, watch: Watch): Promise<void> {
  const places = closedPlaces(listedIn(folders));
  const around = Object.keys(readContents().files).map((file) => path.dirname(file));
  const within = distinct([...places.keys(), ...around.filter((folder) => placeAbove(places, folder))]);
  const times = await Promise.all(within.map(changedAt));
  inner = new Map(
    within.map((place, index) => {
      const time = times[index] ?? 0;
      return [place, time > begunAt - STEP_MS ? Number.NaN : time];
    }),
  );
  const lists = folders.map((folder) => path.join(folder, PASSED_OVER_LIST));
  watch([...lists, ...within]);
}

export function foldersBeside(workspaces: readonly string[]): Required<SearchedFolders> {
  const folders = userFolders().filter((folder) => !workspaces.some((own) => isFolderOrInside(own, folder)));
  const isOfPrograms = (place: string) =>
    folders.includes(path.dirname(place)) && PROGRAMS_FOLDER.test(path.basename(place));
  return { folders, isLeftOut: (place) => workspaces.includes(place) || isOfPrograms(place) };
}

async function find(workspaces: readonly string[], identities: ReadonlySet<string>) {
  const found = new Map<string, { folder: string; name: string; identity: string }>();
  let budget = MOST_LOOKED_AT;
  for (const folder of distinct([...workspaces, ...userFolders()])) {
    const isOutside = !workspaces.includes(folder);
    const open = [folder];
    for (const each of open) {
      if (found.size === identities.size || budget <= 0) return found.values();
      const entries = (await readdir(each, { withFileTypes: true }).catch(() => [])).slice(0, budget);
      budget -= entries.length;
      // At once, since a command waits for this, and a disk in the network answers slowly.
      const all = await Promise.all(entries.map((entry) => identityOf(path.join(each, entry.name))));
      for (const [index, entry] of entries.entries()) {
        const place = path.join(each, entry.name);
        const isPrograms = each === folder && PROGRAMS_FOLDER.test(entry.name);
        if (isOutside && (isPrograms || workspaces.includes(place))) continue;
        const identity = all[index] ?? "";
        const name = path.relative(folder, place).split(path.sep).join("/");
        if (identities.has(identity)) found.set(identity, { folder, name, identity });
        else if (entry.isDirectory() && !SKIPPED_NAMES.includes(entry.name)) open.push(place);
      }
    }
  }
  return found.values();
}
