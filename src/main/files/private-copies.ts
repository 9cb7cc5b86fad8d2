/*
 * Whoever keeps a list of wages private means what is in it. The user copies such a file in the file manager, or gets it back out
 * of a backup, so a file that holds the same is private too.
 */
import path from "node:path";
import { PASSED_OVER_LIST } from "../../shared/engine-plugins/index.ts";
import { errorMessage, getLogger, withZipArchive } from "../base/index.ts";
import { copiesMade } from "../config/index.ts";
import { waiting } from "./conversations-work.ts";
import {
  type Contents,
  closedPlaces,
  contentOf,
  type FoundFile,
  filesIn,
  type ListedPlace,
  lookIntoPlaces,
  MOST_LOOKED_AT,
  type NamedPlace,
  type OpenedFiles,
  Reader,
  readContents,
  writeContents,
} from "./private-contents.ts";
import { beginComparison, findSimilarFiles } from "./saved-as.ts";
import { isClosing, type Suspicion } from "./suspicion.ts";
import { findWritten, noteArrivals } from "./written-by-jobs.ts";

interface Sought {
  readonly secrets: ReadonlyMap<string, number>;
  readonly sizes: ReadonlySet<number>;
  readonly reader: Reader;
}

export interface FoundCopies {
  readonly copies: readonly NamedPlace[];
  readonly similar: readonly (NamedPlace & Suspicion)[];
  /** When somebody looked last. */
  readonly lookedAt: number;
}

/**
 * The new files of these folders that hold what a private place does, or did when it was last there; a folder that holds nothing
 * else stands for them, and an archive for what it holds. What stood openly before as well, such as a letterhead, is no secret.
 */
export async function findPrivateCopies(
  folders: readonly string[],
  named: readonly ListedPlace[],
  skipped: readonly string[],
): Promise<FoundCopies> {
  const begunAt = Date.now();
  const reader = new Reader();
  const closed = closedPlaces(named);
  const { files, opened } = await lookIntoPlaces(closed, { skipped, reader });
  const found = await findAlike(folders, closed, { files, opened, skipped, reader, begunAt });
  writeContents({ files, opened: Object.fromEntries(opened) });
  return found;
}

/** Notes them among `files`: the user may take them off the list before the next look. */
async function findAlike(
  folders: readonly string[],
  closed: ReadonlyMap<string, number>,
  {
    files,
    opened,
    skipped,
    reader,
    begunAt,
  }: Pick<Contents, "files"> & {
    readonly opened: OpenedFiles;
    readonly skipped: readonly string[];
    readonly reader: Reader;
    readonly begunAt: number;
  },
): Promise<FoundCopies> {
  const secrets = secretsIn(files, opened);
  const sizes = new Set(Object.values(files).map(({ size }) => size));
  if (sizes.size === 0) return { copies: [], similar: [], lookedAt: begunAt };
  // What was made of private files makes nothing known.
  const made = copiesMade();
  const isLeftOut = (place: string) =>
    closed.has(place.normalize()) || (made.has(place) && !waiting.has(place));
  const others = await filesIn(folders, { skipped, isLeftOut });
  const alike = others.filter(({ stats }) => sizes.has(stats.size));
  const oldest = Math.min(...secrets.values());
  const newSizes = new Set(alike.flatMap(({ stats }) => (stats.ctimeMs > oldest ? stats.size : [])));
  const copies: (FoundFile & { readonly digest: string; readonly since: number })[] = [];
  for (const { place, stats } of alike) {
    const digest = newSizes.has(stats.size) ? await reader.digestOf(place, stats) : "";
    const since = secrets.get(digest);
    if (since === undefined) continue;
    if (stats.ctimeMs > since) copies.push({ place, stats, digest, since });
    else secrets.delete(digest);
  }
  const found = copies.filter(({ digest }) => secrets.has(digest));
  const places = found.map(({ place }) => place);
  for (const { place, stats, digest, since } of found) files[place] = contentOf(stats, digest, since);
  for (const { place, stats, holds } of await archivesWith(others, { secrets, sizes, reader })) {
    const digest = await reader.digestOf(place, stats);
    if (!digest || opened.has(digest)) continue;
    const since = secrets.get(holds) ?? stats.ctimeMs;
    files[place] = contentOf(stats, digest, since);
    places.push(place);
  }
  const left = others.filter(({ place }) => !places.includes(place));
  const lookedAt = beginComparison(begunAt);
  const similar = await findSimilarFiles(left, { files, opened, secrets, lookedAt });
  for (const { place, stats, marks } of similar.filter(isClosing)) {
    const digest = await reader.digestOf(place, stats);
    if (digest) files[place] = { ...contentOf(stats, digest, stats.ctimeMs), marks, isLikePrivate: true };
  }
  const come = new Set([...places, ...similar.filter(isClosing).map(({ place }) => place)]);
  await noteArrivals(
    others.filter(({ place }) => come.has(place)),
    lookedAt,
  );
  const isOpen = ({ place }: FoundFile) =>
    !places.includes(place) && path.basename(place) !== PASSED_OVER_LIST;
  const written = await findWritten(others.filter(isOpen), { files, opened });
  return {
    copies: withWholeFolders(folders, places, others),
    similar: [...similar, ...written].map(({ place, original, sign }) => ({
      ...namedIn(folders, place),
      original,
      sign,
    })),
    lookedAt,
  };
}

/** Since when each content is private. */
export function secretsIn(
  files: Contents["files"],
  opened: { has(digest: string): boolean },
): Map<string, number> {
  const secrets = new Map<string, number>();
  for (const { digest, since } of Object.values(files))
    if (!opened.has(digest)) secrets.set(digest, Math.min(since, secrets.get(digest) ?? since));
  return secrets;
}

export const isZip = (place: string): boolean => /\.zip$/i.test(place);

/** Those that were packed since, each with one of the contents. What has a password opens to nobody else either. */
export async function archivesWith(
  all: readonly FoundFile[],
  { secrets, sizes, reader }: Sought,
): Promise<(FoundFile & { readonly holds: string })[]> {
  const found = [];
  const oldest = Math.min(...secrets.values());
  for (const archive of all) {
    const { place, stats } = archive;
    if (!isZip(place) || stats.ctimeMs <= oldest) continue;
    const finding = withZipArchive(place, MOST_LOOKED_AT, async (entries) => {
      for (const entry of entries.values()) {
        const digest = sizes.has(entry.declaredBytes) ? await reader.digestIn(archive, entry) : "";
        if (stats.ctimeMs > (secrets.get(digest) ?? Number.POSITIVE_INFINITY)) return digest;
      }
      return "";
    });
    const holds = await finding.catch((error) => {
      getLogger("files").info("%s was not looked through: %s", place, errorMessage(error));
      return "";
    });
    if (holds) found.push({ ...archive, holds });
  }
  return found;
}

/**
 * The same in folders that have no list, each with the private file whose content it holds. What has stood there from before is
 * left as it is.
 */
export async function findCopiesElsewhere(
  folders: readonly string[],
  which: { readonly skipped: readonly string[]; isLeftOut(place: string): boolean },
): Promise<{ readonly place: string; readonly original: string }[]> {
  const { files, opened } = readContents();
  const secrets = secretsIn(files, new Map(Object.entries(opened)));
  if (secrets.size === 0) return [];
  const reader = new Reader();
  const sizes = new Set(Object.values(files).map(({ size }) => size));
  const originals = new Map(Object.entries(files).map(([place, { digest }]) => [digest, place]));
  const all = await filesIn(folders, which);
  const copies = [];
  for (const file of all) {
    const holds = sizes.has(file.stats.size) ? await reader.digestOf(file.place, file.stats) : "";
    if (file.stats.ctimeMs > (secrets.get(holds) ?? Number.POSITIVE_INFINITY))
      copies.push({ ...file, holds });
  }
  const archives = await archivesWith(all, { secrets, sizes, reader });
  return [...copies, ...archives].map(({ place, holds }) => ({
    place,
    original: originals.get(holds) ?? "",
  }));
}

/** Of one file in a folder the folder tells nothing: others may come. */
export function withWholeFolders(
  folders: readonly string[],
  places: readonly string[],
  all: readonly FoundFile[],
): NamedPlace[] {
  const workspaceOf = (place: string) => namedIn(folders, place).folder;
  const foldersAbove = (place: string): string[] => {
    const folder = path.dirname(place);
    return folder === workspaceOf(place) || folder === place ? [] : [...foldersAbove(folder), folder];
  };
  const countIn = (files: readonly string[], foldersOf: (place: string) => readonly string[]) => {
    const counts = new Map<string, number>();
    for (const folder of files.flatMap(foldersOf)) counts.set(folder, (counts.get(folder) ?? 0) + 1);
    return (folder: string) => counts.get(folder) ?? 0;
  };
  if (places.length === 0) return [];
  const paths = all.map(({ place }) => place);
  const [copied, held] = [countIn(places, foldersAbove), countIn(paths, foldersAbove)];
  const directly = (place: string) => foldersAbove(place).slice(-1);
  const [copiedThere, heldThere] = [countIn(places, directly), countIn(paths, directly)];
  // Last year's wages are copied for the new year, and go on there. What else lies around such a folder stays open.
  const isMostlyCopied = (folder: string) =>
    copied(folder) * 2 > held(folder) && copiedThere(folder) * 2 > heldThere(folder);
  const isWhole = (folder: string) =>
    copied(folder) > 1 && (copied(folder) === held(folder) || isMostlyCopied(folder));
  const shown = new Set(places.map((place) => foldersAbove(place).find(isWhole) ?? place));
  return [...shown].map((place) => namedIn(folders, place));
}

export function namedIn(folders: readonly string[], place: string): NamedPlace {
  const folder = folders.find((one) => place.startsWith(one + path.sep)) ?? "";
  return { folder, name: path.relative(folder, place).split(path.sep).join("/") };
}
