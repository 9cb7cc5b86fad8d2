/*
 * The lists of all workspaces, by which everything else knows what is private: what stands on them, since when, and whether the user has
 * put it there.
 */
import { appendFileSync, closeSync, ftruncateSync, openSync, writeSync } from "node:fs";
import { lstat } from "node:fs/promises";
import path from "node:path";
import { z } from "zod";
import {
  isPathIn,
  PASSED_OVER_LIST,
  PRIVATE_PLACES_FILE,
  privateNamesIn,
} from "../../shared/engine-plugins/index.ts";
import { JsonDocument, statOrNull } from "../base/index.ts";
import { keepCopiesPrivate, userDataPath } from "../config/index.ts";
import { keepAsGone, type ListedPlace, type NamedPlace } from "./private-contents.ts";
import { untell } from "./private-news.ts";
import { findPrivatePlaces, readTextIfAny } from "./private-places.ts";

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
export type KnownPlaces = z.output<typeof knownPlaces>;

export const listedPlaces = new JsonDocument<KnownPlaces>({
  file: () => userDataPath(PRIVATE_PLACES_FILE),
  parse: (content) => knownPlaces.safeParse(content).data,
  backup: "same",
});

/** The number of a deleted file goes to a new one, which is younger. */
export async function identityOf(place: string): Promise<string> {
  const stats = await lstat(place, { bigint: true }).catch(() => null);
  return stats ? `${stats.dev}:${stats.ino}:${stats.birthtimeNs}` : "";
}

/** All that has become private since the guards were last told. */
const fresh: string[] = [];
export const noteFresh = (place: string): void => void fresh.push(place);
export const hasFresh = (): boolean => fresh.length > 0;
export const takeFresh = (): readonly string[] => fresh.splice(0);

/** What the application has put on a list in this look. */
const added = new Map<string, NamedPlace & { readonly original: string | undefined }>();

export interface ListLine extends ListedPlace {
  /** Whether the application has put it there, and not the user. */
  readonly isOwn: boolean;
  readonly original: string | undefined;
}

export function linesIn(folders: readonly string[], known = listedPlaces.readOr({})): ListLine[] {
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

const listedAt = (folder: string): number => statOrNull(path.join(folder, PASSED_OVER_LIST))?.mtimeMs ?? 0;

/** False for what is on it already. What only may be private takes nothing out of the logs of jobs, for which nobody is asked. */
export function addToList(folder: string, name: string, isSure = true, original?: string): boolean {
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
export async function noteAdded(): Promise<void> {
  if (added.size === 0) return;
  const now = { ...listedPlaces.readOr({}) };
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
  listedPlaces.write(now);
}

/** Searches take these signs for a pattern. */
const lineOf = (name: string): string => name.replace(/[*?[\]!#\\]/g, "\\$&");

/** Another file may get the name, and nobody would know why it is private. What the user has written there stays. */
export function takeOffList({ folder, name, isOwn }: Pick<ListLine, "folder" | "name" | "isOwn">): void {
  if (!isOwn) return;
  const place = path.join(folder, name);
  const others = linesIn(findPrivatePlaces(folder).workspaces).filter((line) => !line.isOwn);
  keepCopiesPrivate(
    place,
    others.map((line) => path.join(line.folder, line.name)),
  );
  added.delete(place);
  // Nobody need be told of it.
  untell(name);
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
