import path from "node:path";
import { isFolderOrInside } from "../../base/index.ts";
import { examine, mapFew } from "./disk.ts";
import type { MovedFolder } from "./standing-folders.ts";
import type { StoredFile, StoredFiles, TouchedFile } from "./store.ts";

/** Fewer are told one by one. */
const MANY_FILES = 1000;

/**
 * Where a folder with thousands of files has another name or place, the folder stands for them: nobody can look through so
 * many, and it goes back as it went. Not where it holds anything that stood there before.
 */
export function withFoldersMoved(
  touched: readonly TouchedFile[],
  stored: ReadonlyMap<string, StoredFile>,
): readonly TouchedFile[] {
  if (touched.length <= MANY_FILES) return touched;
  const added = new Set(touched.flatMap((file) => (file.wasThere ? [] : file.path)));
  const areMoved = (from: string, to: string) => (file: string) =>
    (moves.has(file) || stored.get(file)?.size === 0) && added.has(to + file.slice(from.length));
  const moves = new Map(touched.flatMap(({ path: from, movedTo }) => (movedTo ? [[from, movedTo]] : [])));
  const kept = filesBelow([...stored.keys()]);
  const whole = new Map<string, string>();
  const seen = new Set<string>();
  for (const [file, movedTo] of moves)
    for (const [from, to] of foldersAbove(file, movedTo)) {
      if (seen.has(`${from}\n${to}`)) break;
      seen.add(`${from}\n${to}`);
      if (kept.has(to) || !kept.get(from)?.every(areMoved(from, to))) break;
      whole.set(from, to);
    }
  const folders = [...whole].filter(([from]) => !parentsOf(from).some((parent) => whole.has(parent)));
  const isInside = new Set<string>();
  // Of a file that is too large for versions, only its move tells that it was there.
  const large = [...moves].filter(([file]) => !stored.has(file));
  for (const [from, to] of folders) {
    for (const file of kept.get(from) ?? []) isInside.add(file).add(to + file.slice(from.length));
    for (const [file, movedTo] of large)
      if (file.startsWith(`${from}/`) && movedTo === to + file.slice(from.length))
        isInside.add(file).add(movedTo);
  }
  const facts = { isKept: false, isBack: false };
  return [
    ...folders.flatMap(([from, to]) => [
      { path: from, wasThere: true, movedTo: to, ...facts },
      { path: to, wasThere: false, movedTo: undefined, ...facts },
    ]),
    ...touched.filter((file) => !isInside.has(file.path)),
  ];
}

/**
 * The new places of files whose folder has got another name or place, by the old ones, whatever was written to them since. A
 * folder that is older than the version, and unknown to it, has that from elsewhere.
 */
export async function findInRenamed(
  root: string,
  touched: readonly string[],
  { stored, savedAt }: { readonly stored: ReadonlyMap<string, StoredFile>; readonly savedAt: number },
): Promise<ReadonlyMap<string, string>> {
  const folders = new Map<string, string[]>();
  for (const file of touched) {
    const folder = path.posix.dirname(file);
    if (folder !== ".") folders.set(folder, [...(folders.get(folder) ?? []), file]);
  }
  const looked = await mapFew([...folders], async ([folder, files]) => {
    const stats = await examine(path.join(root, folder));
    const names = new Set(files.map((file) => path.posix.basename(file)));
    return { folder, files, names, bornAt: stats ? stats.birthtimeMs : null };
  });
  const known = new Set([...stored.keys()].map((file) => path.posix.dirname(file)));
  const gone = looked.filter(({ folder, bornAt }) => bornAt === null && known.has(folder));
  const renamed = looked.filter(({ folder, bornAt }) => bornAt && bornAt < savedAt && !known.has(folder));
  return new Map(
    gone.flatMap(({ files, names }) => {
      const shared = renamed.map((one) => ({
        ...one,
        count: [...names].filter((name) => one.names.has(name)).length,
      }));
      const [best, next] = shared.toSorted((one, other) => other.count - one.count);
      // Of two with the same names nobody knows which it was.
      if (!best || best.count * 2 <= names.size || best.count === next?.count) return [];
      return files.flatMap((file) => {
        const name = path.posix.basename(file);
        return best.names.has(name) ? [[file, path.posix.join(best.folder, name)] as const] : [];
      });
    }),
  );
}

/**
 * The folders that stand elsewhere than in a version, as the names of most of their files tell and the content of one.
 * `present` are the files that the version lacks.
 */
export async function findFoldersMoved(
  root: string,
  moves: ReadonlyMap<string, string>,
  { stored, present }: Pick<StoredFiles, "stored"> & { readonly present: ReadonlySet<string> },
): Promise<readonly MovedFolder[]> {
  const kept = filesBelow([...stored.keys()]);
  const pairs = new Map<string, readonly [from: string, to: string]>();
  for (const [file, movedTo] of moves)
    for (const pair of foldersAbove(file, movedTo)) pairs.set(pair.join("\n"), pair);
  const found: MovedFolder[] = [];
  for (const [from, to] of [...pairs.values()].toSorted(([one], [other]) => one.length - other.length)) {
    const files = kept.get(from) ?? [];
    const there = files.filter((file) => present.has(to + file.slice(from.length)));
    const isMostly = there.length * 2 > files.length && !kept.has(to);
    const isApart = !found.some((one) => isFolderOrInside(one.from, from) || isFolderOrInside(one.to, to));
    if (isMostly && isApart && !(await examine(path.join(root, from)))) found.push({ from, to });
  }
  return found;
}

/** Names a version for a file that it has in another place. */
export const placeIn = (version: string, file: string): string => `${version}:${file}`;

export function readPlace(revision: string): { readonly version: string; readonly place: string } {
  const [version = "", ...place] = revision.split(":");
  return { version, place: place.join(":") };
}

/** The folders around it, the innermost first. */
function parentsOf(place: string): string[] {
  const parent = path.posix.dirname(place);
  return parent === "." ? [] : [parent, ...parentsOf(parent)];
}

/** By each folder that holds them, at whatever depth. */
function filesBelow(files: readonly string[]): ReadonlyMap<string, string[]> {
  const below = new Map<string, string[]>();
  for (const file of files)
    for (const folder of parentsOf(file)) {
      const known = below.get(folder);
      if (known) known.push(file);
      else below.set(folder, [file]);
    }
  return below;
}

/** The folders that may have moved with a file, the innermost first. */
function* foldersAbove(file: string, movedTo: string): Generator<[from: string, to: string]> {
  let [from, to] = [file, movedTo];
  while (path.posix.basename(from) === path.posix.basename(to)) {
    [from, to] = [path.posix.dirname(from), path.posix.dirname(to)];
    if (from === "." || to === ".") return;
    yield [from, to];
  }
}
