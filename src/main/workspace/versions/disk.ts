import { createHash, subtle } from "node:crypto";
import { lstat, readFile, type Stats } from "node:fs";
import { mkdir, stat, statfs, writeFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { errorCode } from "../../base/index.ts";

/** Keeps the system's file threads at work, and bounds what is in memory at once. */
const AT_ONCE = 8;
const SMALL_BYTES = 256 * 1024;

const nullOn =
  (...codes: string[]) =>
  async <Result>(work: Promise<Result>): Promise<Result | null> => {
    try {
      return await work;
    } catch (error) {
      if (codes.includes(errorCode(error))) return null;
      throw error;
    }
  };

/** Null when what the work reads is not there. A path below a file is missing too. */
export const unlessMissing = nullOn("ENOENT", "ENOTDIR");
/** Null when only another user may read it. */
export const unlessClosed = nullOn("EACCES", "EPERM");

// Over thousands of files the functions with callbacks take half the time of those in `fs/promises`.
const [lstatOf, readWhole] = [promisify(lstat), promisify(readFile)];

/** Links are not followed. */
export const examine = (absolute: string): Promise<Stats | null> => unlessMissing(lstatOf(absolute));

export interface BornFile {
  /**
   * The same as long as the file lasts, whatever its name is and whatever is written to it. Null where the disk does not tell when it
   * was born: a number alone goes to the next new file once the first is deleted.
   */
  readonly id: string | null;
  /** 0 where the disk does not tell. */
  readonly bornAt: number;
}

/** Numbers on Windows are too long to be told without `bigint`. */
export async function examineBorn(absolute: string): Promise<BornFile | null> {
  const stats = await unlessMissing(lstatOf(absolute, { bigint: true }));
  if (!stats) return null;
  const { dev, ino, birthtimeNs } = stats;
  return { id: birthtimeNs > 0n ? `${dev}:${ino}:${birthtimeNs}` : null, bornAt: Number(birthtimeNs) / 1e6 };
}

/** A loop of links leads nowhere. */
const unlessUnreachable = nullOn("ENOENT", "ENOTDIR", "ELOOP", "EACCES", "EPERM");

/** The same for all names that lead to a file, links too. Null where there is none. */
export async function fileIdOf(absolute: string): Promise<string | null> {
  const stats = await unlessUnreachable(stat(absolute, { bigint: true }));
  return stats?.isFile() ? `${stats.dev}:${stats.ino}` : null;
}

export const contentOf = (absolute: string) => unlessMissing(readWhole(absolute));

const FREE_ON_UNKNOWN_DISK = 4 * 2 ** 30;

export async function freeBytesAt(folder: string): Promise<number> {
  const { blocks, bavail, bsize } = await statfs(folder);
  // Some network drives do not tell.
  return blocks === 0 ? FREE_ON_UNKNOWN_DISK : bavail * bsize;
}

export async function writeBelow(
  folder: string,
  relative: string,
  content: Uint8Array,
  options: { mode?: number; flush?: boolean } = {},
) {
  const target = path.join(folder, relative);
  await mkdir(path.dirname(target), { recursive: true });
  await writeFile(target, content, options);
}

/** Maps a few items at a time. A failure is thrown only when no work runs any more, so the caller can tidy up. */
export async function mapFew<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const failures: unknown[] = [];
  const waiting = items.entries();
  const takeItems = async () => {
    for (const [index, item] of waiting) {
      if (failures.length > 0) return;
      results[index] = await work(item);
    }
  };
  await Promise.all(
    Array.from({ length: AT_ONCE }, () => takeItems().catch((error) => failures.push(error))),
  );
  if (failures.length > 0) throw failures[0];
  return results;
}

/** That of a large file is computed beside the main loop, which it would hold up. */
export async function digestOf(algorithm: "SHA-1" | "SHA-256", content: Uint8Array<ArrayBuffer>) {
  if (content.length < SMALL_BYTES) return createHash(algorithm).update(content).digest("hex");
  return Buffer.from(await subtle.digest(algorithm, content)).toString("hex");
}

/** By which git names a content. */
export const blobIdOf = (content: Buffer): Promise<string> =>
  digestOf("SHA-1", Buffer.concat([Buffer.from(`blob ${content.length}\0`), content]));
