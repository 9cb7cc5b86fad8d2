/*
 * A workspace's list names by its path what the user keeps private, and in the file manager a folder gets another name, or
 * goes elsewhere. What it names is therefore known by its identity on the disk too, and the list follows.
 */
import { appendFileSync } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import path from "node:path";
import { z } from "zod";
import { isPathIn, PASSED_OVER_LIST, privateNamesIn } from "../../shared/engine-plugins/index.ts";
import { distinct } from "../../shared/values/index.ts";
import {
  errorMessage,
  getLogger,
  isFolderOrInside,
  JsonDocument,
  realPathOf,
  statOrNull,
} from "../base/index.ts";
import { noteCopy, userDataPath, userFolders } from "../config/index.ts";
import { findCopiesElsewhere, findPrivateCopies } from "./private-copies.ts";
import { findPrivatePlaces, readTextIfAny } from "./private-places.ts";

const MOST_LOOKED_AT = 20_000;
/** Other programs fill them with very many files, and none of the user's. */
const SKIPPED_NAMES = ["node_modules", ".git", ".tovix-work"];
/** In the home folder, of programs too. */
const PROGRAMS_FOLDER = /^(?:\..*|Library|AppData)$/;

const place = z.object({
  identity: z.string(),
  /** When it came on a list, under its first name. The list's own date changes with each other line. */
  since: z.number(),
});
/** By the workspace's folder and the name in its list. Earlier versions of the application kept the identity alone. */
const knownPlaces = z.record(
  z.string(),
  z.record(z.string(), place.or(z.string().transform((identity) => ({ identity, since: 0 })))),
);
type KnownPlaces = z.output<typeof knownPlaces>;

const document = new JsonDocument<KnownPlaces>({
  file: () => userDataPath("private-places.json"),
  parse: (content) => knownPlaces.safeParse(content).data,
  backup: "same",
});

/** The number of a deleted file goes to a new one, which is younger. */
async function identityOf(place: string): Promise<string> {
  const stats = await lstat(place, { bigint: true }).catch(() => null);
  return stats ? `${stats.dev}:${stats.ino}:${stats.birthtimeNs}` : "";
}

/** Sought in vain since a turn last began. */
const sought = new Set<string>();

/** Of two at once, both would put it on the list. */
let latest: Promise<unknown> = Promise.resolve();

/** What is private for the sake of something else since a turn last began: it is that, or holds the same. */
const closed = new Set<string>();
/** What somebody has put on a list that nobody was told of, and what the application has put there itself. */
const listed = new Map<string, string>();
const followed = new Set<string>();

/** Puts on the lists of all workspaces what has left its place since the last call, and closes it elsewhere in the user's folder. */
export async function followPrivatePlaces(workspace: string): Promise<void> {
  await inOrder(() => follow(workspace, false));
}

/** By their names. */
export interface PrivateNews {
  /** What is nowhere. Each is told once, and forgotten then. */
  readonly lost: readonly string[];
  readonly closed: readonly string[];
}

/** The same as a turn begins, and with copies, for which all files are looked at. */
export const lookForPrivatePlaces = (workspace: string): Promise<PrivateNews> =>
  inOrder(async () => {
    const lost = await follow(workspace, true);
    await closeCopies(workspace);
    const news = { lost, closed: [...closed] };
    closed.clear();
    return news;
  });

/** What is newly on the workspace's own list, by its names. Each is told once, and to nobody who works elsewhere. */
export function takeListedPlaces(workspace: string): readonly string[] {
  const own = [...listed].filter(([, folder]) => folder === realPathOf(workspace));
  for (const [place] of own) listed.delete(place);
  return own.map(([place, folder]) => path.relative(folder, place));
}

export const lookForPrivateCopies = (workspace: string): Promise<void> =>
  inOrder(() => closeCopies(workspace));

/** In the user's own folders too, where there may be very many files, so no turn waits for this. */
export async function closeCopiesElsewhere(workspace: string): Promise<void> {
  try {
    const { workspaces } = findPrivatePlaces(workspace);
    const folders = userFolders().filter(
      (folder) => !workspaces.some((own) => isFolderOrInside(own, folder)),
    );
    const isOfPrograms = (place: string) =>
      folders.includes(path.dirname(place)) && PROGRAMS_FOLDER.test(path.basename(place));
    const isLeftOut = (place: string) => workspaces.includes(place) || isOfPrograms(place);
    const copies = await findCopiesElsewhere(folders, { skipped: SKIPPED_NAMES, isLeftOut });
    const { places } = findPrivatePlaces(workspace);
    const isOpen = (file: string) => !places.some((place) => isPathIn(place, realPathOf(file)));
    for (const { place, original } of copies.filter((copy) => isOpen(copy.place))) {
      noteCopy(place, [original]);
      closed.add(place);
    }
  } catch (error) {
    getLogger("files").warn("copies of private files elsewhere were not looked for: %s", errorMessage(error));
  }
}

async function closeCopies(workspace: string): Promise<void> {
  try {
    const folders = findPrivatePlaces(workspace).workspaces;
    const known = document.readOr({});
    const named = folders.flatMap((folder) =>
      privateNamesIn(readTextIfAny(path.join(folder, PASSED_OVER_LIST))).map((name) => {
        return { folder, name, since: known[folder]?.[name]?.since ?? listedAt(folder) };
      }),
    );
    for (const { folder, name } of await findPrivateCopies(folders, named, SKIPPED_NAMES)) {
      addToList(folder, name);
      closed.add(name);
    }
  } catch (error) {
    getLogger("files").warn("copies of private files were not looked for: %s", errorMessage(error));
  }
}

const listedAt = (folder: string): number => statOrNull(path.join(folder, PASSED_OVER_LIST))?.mtimeMs ?? 0;

function inOrder<Result>(work: () => Promise<Result>): Promise<Result> {
  const result = latest.then(work);
  latest = result;
  return result;
}

async function follow(workspace: string, forgets: boolean): Promise<string[]> {
  try {
    const folders = findPrivatePlaces(workspace).workspaces;
    const read = document.read();
    const known = read.state === "ok" ? read.value : {};
    const now: KnownPlaces = {};
    const note = (folder: string, name: string, place: KnownPlaces[string][string]) => {
      now[folder] = { ...now[folder], [name]: place };
    };
    const left = new Map<
      string,
      { readonly folder: string; readonly name: string; readonly since: number }
    >();
    for (const folder of folders) {
      for (const name of privateNamesIn(readTextIfAny(path.join(folder, PASSED_OVER_LIST)))) {
        const identity = await identityOf(path.join(folder, name));
        const before = known[folder]?.[name];
        const since = before?.since ?? listedAt(folder);
        if (identity) note(folder, name, { identity, since });
        const isNew = identity && !before && !followed.has(path.join(folder, name));
        if (isNew) listed.set(path.join(folder, name), folder);
        // Something new may stand there already, as this year's table in the place of last year's.
        if (before && before.identity !== identity) left.set(before.identity, { folder, name, since });
      }
    }
    for (const { identity } of Object.values(now).flatMap(Object.values)) left.delete(identity);
    if (forgets) sought.clear();
    const wanted = new Set([...left.keys()].filter((identity) => !sought.has(identity)));
    if (wanted.size > 0) {
      for (const { folder, name, identity } of await find(folders, wanted)) {
        const from = left.get(identity);
        if (folders.includes(folder)) {
          addToList(folder, name);
          note(folder, name, { identity, since: from?.since ?? 0 });
          closed.add(name);
        } else if (from) {
          // No list names what lies there. It is as private as a copy of it, for as long as the first name is on the list.
          noteCopy(path.join(folder, name), [path.join(from.folder, from.name)]);
          closed.add(path.join(folder, name));
        }
        left.delete(identity);
      }
    }
    const lost = [...left].filter(([, { folder, name }]) => !now[folder]?.[name]);
    if (!forgets) {
      for (const [identity, { folder, name, since }] of lost) {
        sought.add(identity);
        note(folder, name, { identity, since });
      }
    }
    if (JSON.stringify(now) !== JSON.stringify(known)) document.write(now);
    return forgets ? lost.map(([, { name }]) => name) : [];
  } catch (error) {
    getLogger("files").warn("renamed private folders were not looked for: %s", errorMessage(error));
    return [];
  }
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

function addToList(folder: string, name: string): void {
  followed.add(path.join(folder, name));
  const list = path.join(folder, PASSED_OVER_LIST);
  const text = readTextIfAny(list);
  const heading = privateNamesIn(`${text}\nx`).includes("x") ? "" : "# private\n";
  // Searches take these signs for a pattern.
  const line = name.replace(/[*?[\]!#\\]/g, "\\$&");
  appendFileSync(list, `${text && !text.endsWith("\n") ? "\n" : ""}${heading}${line}\n`);
}
