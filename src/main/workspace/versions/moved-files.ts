import path from "node:path";
import { errorMessage, getLogger } from "../../base/index.ts";
import { examine, mapFew } from "./disk.ts";
import type { FollowedNames } from "./followed-names.ts";
import { linesOfAll, readStored, readTexts } from "./lost-files.ts";
import { findInRenamed } from "./moved-folders.ts";
import type { DiskId, StoredFiles, VersionStore } from "./store.ts";
import { examineFiles } from "./walk.ts";

/** Git compares each file that is gone with each new one, and with more of them only their whole contents. */
const MOST_COMPARED = 200;
/** Of what is larger, such as a photo, an edit leaves hardly any bytes as they were. */
const COMPARED_BYTES = 2 ** 20;
/** Git keeps only so much of a file's number. */
const DISK_IDS = 2 ** 32;
/** What git gives for `renamesIn`. */
export const RENAMES = ["-r", "-z", "-M", `-l${MOST_COMPARED}`, "--diff-filter=R", "--name-status"];

/** The new names by the old ones. */
export function renamesIn(output: string): Map<string, string> {
  const renames = new Map<string, string>();
  const fields = output.split("\0");
  for (let index = 0; index + 2 < fields.length; index += 3)
    renames.set(fields[index + 1] ?? "", fields[index + 2] ?? "");
  return renames;
}

interface Then {
  readonly id: string;
  readonly stored: StoredFiles["stored"];
  readonly savedAt: number;
}

/** The former names by the new ones. */
export interface KnownRenames {
  /** Others' commits have brought these. */
  readonly byGit?: ReadonlyMap<string, string>;
  /** Somebody here has, as with `git mv`: what is written there later changes nothing in that. */
  readonly staged?: ReadonlyMap<string, string>;
  /** What earlier looks have found. */
  readonly names: FollowedNames;
}

/**
 * Which names of then and now are those of one file: where its content has `moved`, by the old name, and what was `renamed` and
 * written to, by the new one. Of what git itself has renamed it is known.
 */
export async function pairNames(
  store: VersionStore,
  root: string,
  touched: readonly string[],
  { id, stored, savedAt }: Then,
  { byGit = new Map(), staged = new Map(), names }: KnownRenames,
) {
  const known = new Set([...byGit].flat());
  const take = (pairs: Iterable<[string, string]>) => {
    const free = [...pairs].filter((pair) => !pair.some((one) => known.has(one)));
    for (const one of free.flat()) known.add(one);
    return free;
  };
  const moved = new Map(take(await findMoved(store, root, touched, stored)));
  const inFolders = take(await findInRenamed(root, touched, { stored, savedAt }));
  const inGit = take([...staged].map(([to, from]) => [from, to]));
  const followed = take([...(await names.find(root, touched, stored))].map(([to, from]) => [from, to]));
  const others = await findRenamed(store, root, { id, stored, touched, known });
  const renamed = new Map([
    ...[...inFolders, ...inGit, ...followed].map(([from, to]) => [to, from] as const),
    ...others,
  ]);
  await names.note(root, new Map([...[...moved].map(([from, to]) => [to, from] as const), ...renamed]));
  return { moved, renamed };
}

/** The files of a version that have other names now and may have been written to, by the new names. */
export async function findRenamed(
  store: VersionStore,
  root: string,
  {
    id,
    stored,
    touched,
    known,
  }: Omit<Then, "savedAt"> & {
    readonly touched: readonly string[];
    /** Of these it is known already, by both names. */
    readonly known: ReadonlySet<string>;
  },
): Promise<Map<string, string>> {
  const open = touched.filter((one) => !known.has(one));
  const present = new Map((await examineFiles(root, open)).map((file) => [file.relative, file]));
  const sizeOf = (one: string) => stored.get(one)?.size ?? 0;
  const missing = open.filter((one) => !present.has(one) && sizeOf(one) > 0 && sizeOf(one) <= COMPARED_BYTES);
  const fresh = open.filter((one) => {
    const { size = 0, isClosed = true } = present.get(one) ?? {};
    return !stored.has(one) && !isClosed && size <= COMPARED_BYTES;
  });
  if (missing.length === 0 || missing.length > MOST_COMPARED || fresh.length === 0) return new Map();
  const same = await findOnDisk(store, root, missing, fresh);
  const found = new Set([...same].flat());
  const gone = missing.filter((one) => !found.has(one));
  const added = fresh.filter((one) => {
    const size = present.get(one)?.size ?? 0;
    // Half of the longer one has to be in the other.
    const isAlike = (other: string) => size <= 2 * sizeOf(other) && sizeOf(other) <= 2 * size;
    return !found.has(one) && gone.some(isAlike);
  });
  const isPossible = added.length > 0 && gone.length * added.length <= MOST_COMPARED ** 2;
  // Git gives up on all of them when one changes meanwhile.
  const finding = (isPossible && store.findRenamed?.(id, [...gone, ...added])) || new Map<string, string>();
  const renames = await Promise.resolve(finding).catch((error) => {
    getLogger("workspace-version").warn("renamed files are not compared: %s", errorMessage(error));
    return new Map<string, string>();
  });
  const alike = [...renames].map(([from, to]) => [to, from] as const);
  for (const one of alike.flat()) found.add(one);
  const left = (some: readonly string[]) => some.filter((one) => !found.has(one));
  const grown = await findGrown(store, root, { id, stored, gone: left(gone), added: left(fresh) });
  return new Map([...same, ...alike, ...grown]);
}

/** The former names of files that hold most of what stood there, and more than git takes for an edit. */
async function findGrown(
  store: VersionStore,
  root: string,
  {
    id,
    stored,
    gone,
    added,
  }: Pick<Then, "id" | "stored"> & { readonly gone: readonly string[]; readonly added: readonly string[] },
): Promise<[to: string, from: string][]> {
  const examined = await examineFiles(root, added);
  const bytes = [...gone.map((one) => stored.get(one)?.size ?? 0), ...examined.map(({ size }) => size)];
  if (gone.length === 0 || bytes.reduce((sum, size) => sum + size, 0) > COMPARED_BYTES) return [];
  const [held, present] = await Promise.all([readStored(store, id, gone, stored), readTexts(examined)]);
  const linesOf = (text: Buffer | null | undefined) => [...linesOfAll(text ? [text] : []).keys()];
  const texts = new Map([...present].map(([to, text]) => [to, new Set(linesOf(text))]));
  const pairs = gone.flatMap((from) => {
    const lines = linesOf(held.get(from)?.content);
    const isIn = (there: ReadonlySet<string>) =>
      2 * lines.filter((line) => there.has(line)).length > lines.length;
    return [...texts].flatMap(([to, there]): [string, string][] => (isIn(there) ? [[to, from]] : []));
  });
  // What has come of several files, or has become several, is none of them.
  const isAlone = (place: string) => pairs.filter((pair) => pair.includes(place)).length === 1;
  return pairs.filter((pair) => pair.every(isAlone));
}

/** The former names of what is still the same file on the disk, whatever was written to it since. */
async function findOnDisk(
  store: VersionStore,
  root: string,
  missing: readonly string[],
  fresh: readonly string[],
): Promise<Map<string, string>> {
  if (!store.diskIds) return new Map();
  const ids = await store.diskIds(missing).catch((error) => {
    getLogger("workspace-version").warn("renamed files are not known: %s", errorMessage(error));
    return new Map<string, DiskId>();
  });
  // Some systems tell none.
  const places = new Map([...ids].flatMap(([from, { number }]) => (number ? [[number, from]] : [])));
  if (places.size === 0) return new Map();
  const found = await mapFew(fresh, async (to): Promise<[to: string, from: string][]> => {
    const { ino = 0, birthtimeMs = 0 } = (await examine(path.join(root, to))) ?? {};
    const from = places.get(ino % DISK_IDS) ?? "";
    const isSame = birthtimeMs > 0 && birthtimeMs <= (ids.get(from)?.changedAt ?? 0);
    return isSame ? [[to, from]] : [];
  });
  return new Map(found.flat());
}

/** Where the content of a version's files stands that are gone from their place, by that place. */
export async function findMoved(
  store: VersionStore,
  root: string,
  touched: readonly string[],
  stored: StoredFiles["stored"],
): Promise<Map<string, string>> {
  const present = await examineFiles(root, touched);
  const names = new Set(present.map(({ relative }) => relative));
  const gone = touched.flatMap((one) => {
    const file = names.has(one) ? undefined : stored.get(one);
    return file?.size ? [{ path: one, ...file }] : [];
  });
  const sizes = new Set(gone.map(({ size }) => size));
  const places = new Map<string, string[]>();
  await mapFew(present, async (file) => {
    const digest = sizes.has(file.size) ? await store.digestOfFile(file) : null;
    if (!digest || stored.get(file.relative)?.digest === digest) return;
    places.set(digest, [...(places.get(digest) ?? []), file.relative]);
  });
  const earlier = new Map<string, string[]>();
  for (const { path: from, digest } of gone)
    if (places.has(digest)) earlier.set(digest, [...(earlier.get(digest) ?? []), from]);
  const moved = await mapFew([...earlier], async ([digest, files]) => {
    const found = places.get(digest) ?? [];
    return pairMoved(files, found.length > files.length ? await firstBorn(root, found, files.length) : found);
  });
  return new Map(moved.flat());
}

/** A file keeps the time of its birth where it goes, and its copies are born later. */
async function firstBorn(root: string, files: readonly string[], count: number): Promise<string[]> {
  const born = await mapFew(files, async (file) => {
    return { file, at: (await examine(path.join(root, file)))?.birthtimeMs ?? Number.POSITIVE_INFINITY };
  });
  return born
    .toSorted((one, other) => one.at - other.at)
    .slice(0, count)
    .map(({ file }) => file);
}

/** Of files with the same content, those belong together whose paths have most of their ends in common. */
function pairMoved(files: readonly string[], places: readonly string[]): [from: string, to: string][] {
  const moved = new Map<string, string>();
  const free = new Set(places);
  const endOf = (file: string, depth: number) => file.split("/").slice(-depth).join("/");
  for (let depth = Math.max(...files.map((file) => file.split("/").length)); depth > 0; depth -= 1) {
    const byEnd = new Map([...free].map((place) => [endOf(place, depth), place]));
    for (const from of files) {
      const to = moved.has(from) ? undefined : byEnd.get(endOf(from, depth));
      if (!to || !free.delete(to)) continue;
      moved.set(from, to);
    }
  }
  const left = [...free];
  // What stood in two places may stand in one now.
  return files.flatMap((from) => {
    const to = moved.get(from) ?? left.shift() ?? places[0];
    return to ? [[from, to]] : [];
  });
}
