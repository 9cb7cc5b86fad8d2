import { subtle } from "node:crypto";
import { lstat, type Stats } from "node:fs";
import { errorCode } from "../../base/index.ts";

/** Keeps the system's file threads at work, and bounds what is in memory at once. */
const AT_ONCE = 8;

/** A path below a file is missing too. */
const isMissing = (error: unknown): boolean => ["ENOENT", "ENOTDIR"].includes(errorCode(error));

/** Null when what the work reads is not there. */
export async function unlessMissing<Result>(work: Promise<Result>): Promise<Result | null> {
  try {
    return await work;
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** Links are not followed. By callback, which takes half the time of `fs/promises` over thousands of files. */
export const examine = (absolute: string): Promise<Stats | null> =>
  unlessMissing(
    new Promise((resolve, reject) =>
      lstat(absolute, (error, stats) => (error ? reject(error) : resolve(stats))),
    ),
  );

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

/** Computed beside the main loop, which a file of 25 MiB would hold up. */
export async function digestOf(algorithm: "SHA-1" | "SHA-256", content: Uint8Array<ArrayBuffer>) {
  return Buffer.from(await subtle.digest(algorithm, content)).toString("hex");
}
