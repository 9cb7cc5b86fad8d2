/*
 * Whoever keeps a list of wages private means what is in it. The user copies such a file in the file manager, or gets it back out
 * of a backup, so a file that holds the same is private too.
 */
import { createHash } from "node:crypto";
import type { Dirent, Stats } from "node:fs";
import { lstat, open, readdir } from "node:fs/promises";
import path from "node:path";
import { z } from "zod";
import { errorMessage, getLogger, JsonDocument, withZipArchive, type ZipEntry } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";

/** In one look, so that no turn waits for it. The rest follows at the next ones. */
const MOST_LOOKED_AT = 20_000;
const MOST_READ_BYTES = 64 * 2 ** 20;
/** Of larger files, blocks from all over tell whether they are the same. */
const BLOCKS = 64;
const BLOCK_BYTES = 64 * 1024;

const contents = z.object({
  /** What stands, or stood last, in the private places, by its path. */
  files: z.record(
    z.string(),
    z.object({ size: z.number(), changedAt: z.number(), digest: z.string(), since: z.number() }),
  ),
  /** What the user has taken off a list. */
  opened: z.array(z.string()),
});
type Contents = z.output<typeof contents>;

const document = new JsonDocument<Contents>({
  file: () => userDataPath("private-contents.json"),
  parse: (content) => contents.safeParse(content).data,
  isExpendable: true,
});

export interface NamedPlace {
  readonly folder: string;
  readonly name: string;
}
interface ListedPlace extends NamedPlace {
  /** When it came on the list. */
  readonly since: number;
}
interface FoundFile {
  readonly place: string;
  readonly stats: Stats;
}
interface Sought {
  readonly secrets: ReadonlyMap<string, number>;
  readonly sizes: ReadonlySet<number>;
  readonly reader: Reader;
}

/**
 * The new files of these folders that hold what a private place does, or did when it was last there; a folder that holds nothing
 * else stands for them, and an archive for what it holds. What stood openly before as well, such as a letterhead, is no secret.
 */
export async function findPrivateCopies(
  folders: readonly string[],
  named: readonly ListedPlace[],
  skipped: readonly string[],
): Promise<NamedPlace[]> {
  const reader = new Reader();
  const closed = new Map(
    named.map(({ folder, name, since }) => [path.join(folder, name).normalize(), since]),
  );
  const known = document.readOr({ files: {}, opened: [] });
  const files: Contents["files"] = {};
  const opened = new Set(known.opened);
  const closedAbove = (place: string): string => {
    if (closed.has(place.normalize())) return place.normalize();
    return path.dirname(place) === place ? "" : closedAbove(path.dirname(place));
  };
  for (const [place, content] of Object.entries(known.files)) {
    if (closedAbove(place)) files[place] = content;
    else opened.add(content.digest);
  }
  const knownPlaces = new Set(Object.keys(files).map(closedAbove));
  for (const { place, stats } of await filesIn([...closed.keys()], { skipped })) {
    const { size, mtimeMs: changedAt, ctimeMs } = stats;
    const earlier = files[place];
    if (size === 0 || (earlier?.size === size && earlier.changedAt === changedAt)) continue;
    const digest = await reader.digestOf(place, stats);
    if (!digest) continue;
    if (!earlier) opened.delete(digest);
    const above = closedAbove(place);
    const since = knownPlaces.has(above) ? ctimeMs : Math.max(ctimeMs, closed.get(above) ?? 0);
    files[place] = { size, changedAt, digest, since: earlier?.digest === digest ? earlier.since : since };
  }
  const places = await findAlike(folders, closed, { files, opened, skipped, reader });
  const now = { files, opened: [...opened] };
  if (JSON.stringify(now) !== JSON.stringify(known)) document.write(now);
  return places;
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
  }: Pick<Contents, "files"> & {
    readonly opened: ReadonlySet<string>;
    readonly skipped: readonly string[];
    readonly reader: Reader;
  },
): Promise<NamedPlace[]> {
  const secrets = secretsIn(files, opened);
  const sizes = new Set(Object.values(files).map(({ size }) => size));
  if (secrets.size === 0) return [];
  const others = await filesIn(folders, { skipped, isLeftOut: (place) => closed.has(place.normalize()) });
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
  for (const { place, stats, digest, since } of found)
    files[place] = { size: stats.size, changedAt: stats.mtimeMs, digest, since };
  for (const { place, stats, holds } of await archivesWith(others, { secrets, sizes, reader })) {
    const digest = await reader.digestOf(place, stats);
    if (!digest || opened.has(digest)) continue;
    const since = secrets.get(holds) ?? stats.ctimeMs;
    files[place] = { size: stats.size, changedAt: stats.mtimeMs, digest, since };
    places.push(place);
  }
  return withWholeFolders(folders, places, others);
}

/** Since when each content is private. */
function secretsIn(files: Contents["files"], opened: ReadonlySet<string>): Map<string, number> {
  const secrets = new Map<string, number>();
  for (const { digest, since } of Object.values(files))
    if (!opened.has(digest)) secrets.set(digest, Math.min(since, secrets.get(digest) ?? since));
  return secrets;
}

/** Those that were packed since, each with one of the contents. What has a password opens to nobody else either. */
async function archivesWith(
  all: readonly FoundFile[],
  { secrets, sizes, reader }: Sought,
): Promise<(FoundFile & { readonly holds: string })[]> {
  const found = [];
  const oldest = Math.min(...secrets.values());
  for (const archive of all) {
    const { place, stats } = archive;
    if (!/\.zip$/i.test(place) || stats.ctimeMs <= oldest) continue;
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
  const { files, opened } = document.readOr({ files: {}, opened: [] });
  const secrets = secretsIn(files, new Set(opened));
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
function withWholeFolders(
  folders: readonly string[],
  places: readonly string[],
  all: readonly FoundFile[],
): NamedPlace[] {
  const workspaceOf = (place: string) => folders.find((folder) => place.startsWith(folder + path.sep)) ?? "";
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
  return [...shown].map((place) => {
    const folder = workspaceOf(place);
    return { folder, name: path.relative(folder, place).split(path.sep).join("/") };
  });
}

async function filesIn(
  places: readonly string[],
  { skipped, isLeftOut }: { readonly skipped: readonly string[]; isLeftOut?(place: string): boolean },
): Promise<FoundFile[]> {
  const found = new Map<string, Stats>();
  const seen = new Set(places);
  let budget = MOST_LOOKED_AT;
  const take = async (place: string) => {
    const stats = await lstat(place).catch(() => null);
    if (stats?.isFile()) found.set(place, stats);
  };
  for (const folder of seen) {
    const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
    // It may be a file itself.
    if (entries.length === 0) await take(folder);
    const open = entries
      .slice(0, budget)
      .map((entry) => ({ entry, place: path.join(folder, entry.name) }))
      .filter(({ place }) => !isLeftOut?.(place));
    budget -= entries.length;
    for (const { entry, place } of open)
      if (entry.isDirectory() && !skipped.includes(entry.name)) seen.add(place);
    await Promise.all(open.map(({ entry, place }) => entry.isFile() && take(place)));
    if (budget <= 0) break;
  }
  return [...found].map(([place, stats]) => ({ place, stats }));
}

/** Since the application's start, by place and time. */
const digests = new Map<string, string>();

class Reader {
  #left = MOST_READ_BYTES;

  /** Empty for what can't be read now. */
  digestOf(place: string, { size, mtimeMs }: Stats): Promise<string> {
    return this.#once(`${size}:${mtimeMs}:${place}`, async () => {
      const file = await open(place);
      const block = Buffer.alloc(BLOCK_BYTES);
      try {
        return await this.#digest(size, async (start) => {
          const { bytesRead } = await file.read(block, 0, BLOCK_BYTES, start);
          return block.subarray(0, bytesRead);
        });
      } finally {
        await file.close();
      }
    });
  }

  digestIn({ place, stats }: FoundFile, entry: ZipEntry): Promise<string> {
    const size = entry.declaredBytes;
    return this.#once(`${stats.size}:${stats.mtimeMs}:${place}:${entry.name}`, async () => {
      if (size > this.#left) return undefined;
      const content = await entry.read();
      return this.#digest(size, async (start) => content.subarray(start, start + BLOCK_BYTES));
    });
  }

  async #once(key: string, read: () => Promise<string | undefined>): Promise<string> {
    const known = digests.get(key);
    if (known !== undefined || this.#left <= 0) return known ?? "";
    const digest = await read().catch(() => undefined);
    if (digest) digests.set(key, digest);
    return digest ?? "";
  }

  async #digest(size: number, readAt: (start: number) => Promise<Buffer>): Promise<string> {
    const hash = createHash("sha256").update(`${size}:`);
    const step = Math.max(BLOCK_BYTES, (size - BLOCK_BYTES) / (BLOCKS - 1));
    for (let start = 0; start < size; start += step) {
      const block = await readAt(Math.floor(start));
      hash.update(block);
      this.#left -= block.length;
    }
    return hash.digest("base64");
  }
}
