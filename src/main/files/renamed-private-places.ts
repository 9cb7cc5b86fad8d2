/*
 * A workspace's list names by its path what the user keeps private, and in the file manager a folder gets another name, or
 * goes elsewhere. What it names is therefore known by its identity on the disk too, and the list follows.
 */
import { appendFileSync, closeSync, existsSync, ftruncateSync, openSync, writeSync } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import path from "node:path";
import { z } from "zod";
import {
  isPathIn,
  PASSED_OVER_LIST,
  PRIVATE_PLACES_FILE,
  privateNamesIn,
} from "../../shared/engine-plugins/index.ts";
import { distinct } from "../../shared/values/index.ts";
import {
  errorMessage,
  getLogger,
  isFolderOrInside,
  JsonDocument,
  realPathOf,
  statOrNull,
} from "../base/index.ts";
import { keepCopiesPrivate, noteCopy, userDataPath, userFolders } from "../config/index.ts";
import { beginLook } from "./held-files.ts";
import { findMovedFiles, readPhrases, type SearchedFolders, standsElsewhere } from "./moved-private-files.ts";
import { isSomethingElse, marksOf } from "./phrases.ts";
import { PlaceWatch } from "./place-watch.ts";
import {
  closedPlaces,
  forgetContents,
  forgetGone,
  identityIn,
  keepAsGone,
  type ListedPlace,
  type NamedPlace,
  placeAbove,
  Reader,
  readContents,
} from "./private-contents.ts";
import { findCopiesElsewhere, findPrivateCopies, namedIn, withWholeFolders } from "./private-copies.ts";
import { findPrivatePlaces, readTextIfAny } from "./private-places.ts";
import { takeUnread } from "./saved-as.ts";
import { isClosing, type Suspicion } from "./suspicion.ts";
import { isLeftToApplication } from "./written-by-jobs.ts";

const MOST_LOOKED_AT = 20_000;
/** Other programs fill them with very many files, and none of the user's. */
export const SKIPPED_NAMES = ["node_modules", ".git", ".tovix-work"];
/** In the home folder, of programs too. */
const PROGRAMS_FOLDER = /^(?:\..*|Library|AppData)$/;

const place = z.object({
  identity: z.string(),
  /** When it came on a list, under its first name. The list's own date changes with each other line. */
  since: z.number(),
  /** Whether the application has put it on the list, and not the user. */
  isOwn: z.boolean().optional(),
  /** The private file that says the same. The assistant is told why it can't open this one. */
  original: z.string().optional(),
});
/** By the workspace's folder and the name in its list. Earlier versions of the application kept the identity alone. */
const knownPlaces = z.record(
  z.string(),
  z.record(
    z.string(),
    place.or(
      z.string().transform((identity) => ({ identity, since: 0, isOwn: undefined, original: undefined })),
    ),
  ),
);
type KnownPlaces = z.output<typeof knownPlaces>;

const document = new JsonDocument<KnownPlaces>({
  file: () => userDataPath(PRIVATE_PLACES_FILE),
  parse: (content) => knownPlaces.safeParse(content).data,
  backup: "same",
});

/** The number of a deleted file goes to a new one, which is younger. */
async function identityOf(place: string): Promise<string> {
  const stats = await lstat(place, { bigint: true }).catch(() => null);
  return stats ? `${stats.dev}:${stats.ino}:${stats.birthtimeNs}` : "";
}

/** What the guard of the jobs has found while the application was closed, and nobody could be told. */
const news = z.object({
  closed: z.array(z.string()),
  alike: z.array(
    z.object({ name: z.string(), original: z.string(), sign: z.enum(["words", "unread", "name", "size"]) }),
  ),
});
const newsForLater = new JsonDocument<z.output<typeof news>>({
  file: () => userDataPath("private-news.json"),
  parse: (content) => news.safeParse(content).data,
  isExpendable: true,
});
const NO_NEWS = { closed: [], alike: [] };

/** Sought in vain since a turn last began. */
const sought = new Set<string>();

/** Of two at once, both would put it on the list. */
let latest: Promise<unknown> = Promise.resolve();

/** What is private for the sake of something else since a turn last began: it is that, or holds the same. */
const closed = new Set<string>();
/** What may be private, and has been closed or is asked about, by its name. */
let alike: (Suspicion & { readonly name: string })[] = [];
/** What the user has been asked about since the application began. */
const asked = new Set<string>();
/** All that has become private since the guards were last told. */
const fresh: string[] = [];
/** What somebody has put on a list that nobody was told of. */
const listed = new Map<string, string>();
/** What the application has put on a list in this look. */
const added = new Map<string, NamedPlace & { readonly original: string | undefined }>();

/**
 * Keeps from the model what was read of something before it became private. Called as a look begins, which looks for copies too if it
 * is a whole one. The answer is called at its end with what has become private, and whoever has asked for the look waits for it.
 */
export type PrivacyGuard = (isWhole: boolean) => Promise<(places: readonly string[]) => Promise<void>>;
const guards = new Set<PrivacyGuard>();
let hasSaves = false;
const saves = new PlaceWatch(() => void noticePrivatePlaces(latestWorkspace));
let latestWorkspace = "";

/** From the next look on, what is saved or moved in private places is noticed at once, and not only when a command begins. */
export function guardPrivatePlaces(guard: PrivacyGuard): () => void {
  guards.add(guard);
  return () => {
    guards.delete(guard);
    if (guards.size === 0) saves.watch([]);
  };
}

/** The look for which nobody waits: as the application starts, so that nothing new leaves a private folder unseen, and after each save. */
export async function noticePrivatePlaces(workspace: string): Promise<void> {
  hasSaves = true;
  await followPrivatePlaces(workspace);
  await readPhrases();
}

/** Puts on the lists of all workspaces what has left its place since the last call, and closes it elsewhere in the user's folder. */
export async function followPrivatePlaces(workspace: string): Promise<void> {
  await inOrder(false, () => follow(workspace, false));
}

/** By their names. */
export interface PrivateNews {
  /** What is nowhere. Each is told once, and forgotten then. */
  readonly lost: readonly string[];
  readonly closed: readonly string[];
  /** What may be private too, with what speaks for it. The original is named as the user knows it. */
  readonly alike: readonly (Suspicion & { readonly name: string })[];
}

/** The same as a turn begins, and with copies, for which all files are looked at. */
export const lookForPrivatePlaces = (workspace: string): Promise<PrivateNews> =>
  inOrder(true, async () => {
    const gone = await follow(workspace, true);
    await closeCopies(workspace);
    const folders = findPrivatePlaces(workspace).workspaces;
    takeNews(folders);
    const isFound = (place: string) =>
      standsElsewhere(place) || alike.some(({ original }) => isPathIn(place, original));
    const lost = gone.filter(({ folder, name }) => !isFound(path.join(folder, name)));
    const news = {
      lost: lost.map(({ name }) => name),
      closed: [...closed],
      alike: [...new Map(alike.map((one) => [one.name, one])).values()].map((one) => ({
        ...one,
        original: nameIn(folders, one.original),
      })),
    };
    closed.clear();
    alike = [];
    forgetGone(closedPlaces(linesIn(folders)));
    return news;
  });

function keepNews(): void {
  if (!isLeftToApplication() || closed.size + alike.length === 0) return;
  const before = newsForLater.readOr(NO_NEWS);
  newsForLater.write({ closed: [...before.closed, ...closed], alike: [...before.alike, ...alike] });
  closed.clear();
  alike = [];
}

/** By now it may be gone, or have turned out to be nothing private. */
function takeNews(folders: readonly string[]): void {
  const found = newsForLater.readOr(NO_NEWS);
  if (found.closed.length + found.alike.length === 0) return;
  newsForLater.write(NO_NEWS);
  const names = new Set(linesIn(folders).map(({ name }) => name));
  const isClosed = (name: string) => names.has(name) || (path.isAbsolute(name) && existsSync(name));
  for (const name of found.closed.filter(isClosed)) closed.add(name);
  alike = [...found.alike.filter((one) => !isClosing(one) || isClosed(one.name)), ...alike];
}

/** In the innermost of the workspaces that it lies in. */
function nameIn(folders: readonly string[], place: string): string {
  const around = folders.filter((folder) => isPathIn(folder, place));
  const [folder = path.dirname(place)] = around.sort((one, other) => other.length - one.length);
  return path.relative(folder, place);
}

/** What is newly on the workspace's own list, by its names. Each is told once, and to nobody who works elsewhere. */
export function takeListedPlaces(workspace: string): readonly string[] {
  const own = [...listed].filter(([, folder]) => folder === realPathOf(workspace));
  for (const [place] of own) listed.delete(place);
  return own.map(([place, folder]) => path.relative(folder, place));
}

export async function lookForPrivateCopies(workspace: string): Promise<void> {
  await inOrder(true, async () => {
    await follow(workspace, false);
    await closeCopies(workspace);
  });
  await readPhrases();
}

/** In the user's own folders too, where there may be very many files, so no turn waits for this. */
export async function closeCopiesElsewhere(workspace: string): Promise<void> {
  try {
    const { folders, isLeftOut } = foldersBeside(findPrivatePlaces(workspace).workspaces);
    const copies = await findCopiesElsewhere(folders, { skipped: SKIPPED_NAMES, isLeftOut });
    const { places } = findPrivatePlaces(workspace);
    const isOpen = (file: string) => !places.some((place) => isPathIn(place, realPathOf(file)));
    for (const { place, original } of copies.filter((copy) => isOpen(copy.place))) {
      noteCopy(place, [original]);
      closed.add(place);
      fresh.push(place);
    }
  } catch (error) {
    getLogger("files").warn("copies of private files elsewhere were not looked for: %s", errorMessage(error));
  }
}

function foldersBeside(workspaces: readonly string[]): Required<SearchedFolders> {
  const folders = userFolders().filter((folder) => !workspaces.some((own) => isFolderOrInside(own, folder)));
  const isOfPrograms = (place: string) =>
    folders.includes(path.dirname(place)) && PROGRAMS_FOLDER.test(path.basename(place));
  return { folders, isLeftOut: (place) => workspaces.includes(place) || isOfPrograms(place) };
}

async function closeCopies(workspace: string): Promise<void> {
  try {
    const folders = findPrivatePlaces(workspace).workspaces;
    await noteReplaced(folders);
    const { copies, similar } = await findPrivateCopies(folders, listedIn(folders), SKIPPED_NAMES);
    for (const { folder, name } of copies) if (addToList(folder, name)) closed.add(name);
    for (const { folder, name, original, sign } of similar) suspect(folder, name, { original, sign }, true);
    for (const [place, reading] of takeUnread())
      void reading.then((found) => settle(namedIn(folders, place), found));
    const lines = linesIn(folders);
    for (const line of [...lines.filter(isReplaced()), ...lines.filter(isOpened(lines))]) takeOffList(line);
  } catch (error) {
    getLogger("files").warn("copies of private files were not looked for: %s", errorMessage(error));
  }
}

/** Closes what holds words of a private file. About what merely resembles one the user is asked once. */
function suspect(folder: string, name: string, suspicion: Suspicion, isSure = false): void {
  const place = path.join(folder, name);
  const isNews = isClosing(suspicion)
    ? addToList(folder, name, isSure, suspicion.original)
    : !asked.has(place);
  if (isNews) alike.push({ name, ...suspicion });
  if (!isClosing(suspicion)) asked.add(place);
}

/** Of what had not been read in time. */
async function settle({ folder, name }: NamedPlace, found: Suspicion | null): Promise<void> {
  try {
    await inOrder(false, async () => {
      if (found && isClosing(found)) {
        addToList(folder, name, true, found.original);
        alike.push({ name, ...found });
        return;
      }
      if (linesIn([folder]).some((line) => line.isOwn && line.name === name)) {
        forgetContents(path.join(folder, name));
        takeOffList({ folder, name, isOwn: true });
      }
      if (found) suspect(folder, name, found);
    });
  } catch (error) {
    getLogger("files").warn("%s stays closed: %s", name, errorMessage(error));
  }
}

interface ListLine extends ListedPlace {
  /** Whether the application has put it there, and not the user. */
  readonly isOwn: boolean;
  readonly original: string | undefined;
}

function linesIn(folders: readonly string[], known = document.readOr({})): ListLine[] {
  return folders.flatMap((folder) =>
    privateNamesIn(readTextIfAny(path.join(folder, PASSED_OVER_LIST))).map((name) => {
      const own = added.get(path.join(folder, name));
      const {
        since = listedAt(folder),
        isOwn = !!own,
        original = own?.original,
      } = known[folder]?.[name] ?? {};
      return { folder, name, since, isOwn, original };
    }),
  );
}

/** Without those where something else stands now, which is judged like all that is new. Until then the list keeps it closed. */
function listedIn(folders: readonly string[]): ListLine[] {
  const isJudgedAnew = isReplaced();
  return linesIn(folders).filter((line) => !isJudgedAnew(line));
}

function isReplaced(): (line: ListLine) => boolean {
  const { files } = readContents();
  return ({ folder, name, isOwn }) => isOwn && files[path.join(folder, name)]?.isGone === true;
}

/** What was closed for a content that the user has opened since, in whichever file. */
function isOpened(lines: readonly ListLine[]): (line: ListLine) => boolean {
  const { files, opened } = readContents();
  const places = closedPlaces(lines);
  const isOpen = new Map<string, boolean>();
  for (const [file, { digest }] of Object.entries(files)) {
    const place = placeAbove(places, file);
    isOpen.set(place, isOpen.get(place) !== false && digest in opened);
  }
  return ({ folder, name, isOwn }) => isOwn && isOpen.get(path.join(folder, name).normalize()) === true;
}

/** Another file may have got the name of one that the application has closed. The user's own lines hold for any. */
async function noteReplaced(folders: readonly string[]): Promise<void> {
  const { files } = readContents();
  const reader = new Reader();
  for (const { folder, name, isOwn } of listedIn(folders)) {
    const place = path.join(folder, name);
    const earlier = isOwn && files[place];
    const stats = earlier ? await lstat(place).catch(() => null) : null;
    // An empty one is still being written.
    if (!earlier || !stats?.isFile() || !stats.size || stats.ctimeMs === earlier.changedAt) continue;
    if ((await reader.digestOf(place, stats)) === earlier.digest) continue;
    const same = Object.values(files).find(({ digest, marks }) => marks && digest === earlier.digest);
    const now = await marksOf(place);
    const isNewScan = now.phrases.size === 0 && identityIn(stats) !== earlier.identity;
    if (isNewScan) suspect(folder, name, { original: place, sign: "name" });
    if (isNewScan || (same?.marks && isSomethingElse(same.marks, now))) keepAsGone(place);
  }
}

const listedAt = (folder: string): number => statOrNull(path.join(folder, PASSED_OVER_LIST))?.mtimeMs ?? 0;

function inOrder<Result>(isWhole: boolean, work: () => Promise<Result>): Promise<Result> {
  const result = latest.then(async () => {
    const endLook = await beginLook();
    try {
      const ends = await Promise.all([...guards].map((guard) => guard(isWhole)));
      const found = await work();
      await noteAdded();
      const places = fresh.splice(0);
      await Promise.all(ends.map((end) => end(places)));
      keepNews();
      return found;
    } finally {
      endLook();
    }
  });
  // Each command waits for this, and one that failed must not stop all others.
  latest = result.catch(() => undefined);
  return result;
}

async function follow(workspace: string, forgets: boolean): Promise<NamedPlace[]> {
  const begunAt = Date.now();
  latestWorkspace = workspace;
  try {
    const folders = findPrivatePlaces(workspace).workspaces;
    const read = document.read();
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
        listed.set(path.join(folder, name), folder);
        fresh.push(path.join(folder, name));
      }
      // Something new may stand there already, as this year's table in the place of last year's.
      if (before && before.identity !== identity) left.set(before.identity, line);
    }
    const isUnsought = (identity: string) => !sought.has(identity);
    const hasNews = fresh.length > 0 || [...left.keys()].some(isUnsought);
    for (const { identity } of Object.values(now).flatMap(Object.values)) left.delete(identity);
    if (forgets) sought.clear();
    const wanted = new Set([...left.keys()].filter(isUnsought));
    if (wanted.size > 0) {
      for (const { folder, name, identity } of await find(folders, wanted)) {
        const from = left.get(identity);
        if (folders.includes(folder)) {
          if (addToList(folder, name)) closed.add(name);
          note(folder, name, { identity, since: from?.since ?? 0, isOwn: true });
          if (from && !now[from.folder]?.[from.name]) takeOffList(from);
        } else if (from) {
          // No list names what lies there. It is as private as a copy of it, for as long as the first name is on the list.
          noteCopy(path.join(folder, name), [path.join(from.folder, from.name)]);
          closed.add(path.join(folder, name));
          fresh.push(path.join(folder, name));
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
    if (JSON.stringify(now) !== JSON.stringify(known)) document.write(now);
    if (forgets || hasNews || hasSaves || (await haveChanged())) await followFiles(folders, begunAt);
    return forgets ? lost.map(([, place]) => place) : [];
  } catch (error) {
    getLogger("files").warn("renamed private folders were not looked for: %s", errorMessage(error));
    return [];
  }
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
async function followFiles(folders: readonly string[], begunAt: number): Promise<void> {
  hasSaves = false;
  await noteReplaced(folders);
  const groups = [{ folders }, foldersBeside(folders)];
  const { found, others } = await findMovedFiles(listedIn(folders), SKIPPED_NAMES, groups);
  const isHere = ({ place }: { readonly place: string }) => folders.some((folder) => isPathIn(folder, place));
  const here = found.filter(isHere);
  const sure = here.flatMap(({ place, suspicion }) => (suspicion ? [] : place));
  for (const { folder, name } of withWholeFolders(folders, sure, others))
    if (addToList(folder, name)) closed.add(name);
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
      alike.push({ name: place, ...suspicion });
      continue;
    }
    fresh.push(place);
    closed.add(place);
  }
  await noteInnerFolders(folders, begunAt);
}

async function noteInnerFolders(folders: readonly string[], begunAt: number): Promise<void> {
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
  if (guards.size > 0) saves.watch([...lists, ...within]);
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

/** False for what is on it already. What only may be private takes nothing out of the logs of jobs, for which nobody is asked. */
function addToList(folder: string, name: string, isSure = true, original?: string): boolean {
  const list = path.join(folder, PASSED_OVER_LIST);
  const text = readTextIfAny(list);
  if (privateNamesIn(text).some((other) => isPathIn(other, name))) return false;
  if (isSure) fresh.push(path.join(folder, name));
  const heading = privateNamesIn(`${text}\nx`).includes("x") ? "" : "# private\n";
  appendFileSync(list, `${text && !text.endsWith("\n") ? "\n" : ""}${heading}${lineOf(name)}\n`);
  added.set(path.join(folder, name), { folder, name, original });
  return true;
}

/** By the next look, which may be another process's, the files may be gone, and their names would stay on the list for ever. */
async function noteAdded(): Promise<void> {
  if (added.size === 0) return;
  const now = { ...document.readOr({}) };
  for (const [place, { folder, name, original }] of added) {
    const noted = {
      identity: (await identityOf(place)) || "gone",
      since: listedAt(folder),
      isOwn: true,
      original,
    };
    now[folder] = { [name]: noted, ...now[folder] };
  }
  added.clear();
  document.write(now);
}

/** Searches take these signs for a pattern. */
const lineOf = (name: string): string => name.replace(/[*?[\]!#\\]/g, "\\$&");

/** Another file may get the name, and nobody would know why it is private. What the user has written there stays. */
function takeOffList({ folder, name, isOwn }: Pick<ListLine, "folder" | "name" | "isOwn">): void {
  if (!isOwn) return;
  const place = path.join(folder, name);
  const others = linesIn(findPrivatePlaces(folder).workspaces).filter((line) => !line.isOwn);
  keepCopiesPrivate(
    place,
    others.map((line) => path.join(line.folder, line.name)),
  );
  added.delete(place);
  // Nobody need be told of it.
  closed.delete(name);
  alike = alike.filter((one) => one.name !== name || !isClosing(one));
  keepAsGone(place);
  const list = path.join(folder, PASSED_OVER_LIST);
  const lines = readTextIfAny(list).split("\n");
  const at = lines.lastIndexOf(lineOf(name));
  if (at >= 0) writeInPlace(list, lines.toSpliced(at, 1).join("\n"));
}

/** Running commands can't write the list, so it stays the same file. Empty for a moment, it would open everything to them. */
function writeInPlace(list: string, text: string): void {
  const file = openSync(list, "r+");
  try {
    ftruncateSync(file, writeSync(file, text, 0));
  } finally {
    closeSync(file);
  }
}
