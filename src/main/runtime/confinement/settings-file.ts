/* Git's settings files in a folder where commands can write, perhaps just now. */

import { closeSync, constants, fstatSync, openSync, readFileSync } from "node:fs";
import { mkdir, mkdtemp, open, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { userDataPath } from "../../config/index.ts";

/** Runs a program as commands run. Git obeys settings that these may have written, and links lead where they like. */
export type RunConfined = (
  program: readonly string[],
  place: {
    readonly folder: string;
    readonly openFolders?: readonly string[];
    readonly env?: Readonly<Record<string, string>>;
  },
) => Promise<string>;

const MOST_BYTES = 8 * 1024 * 1024;

/** Null for what is no file: a pipe would hold whoever opens it. */
export function readPlain(file: string): Buffer | null {
  let opened: number | undefined;
  try {
    opened = openSync(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    const found = fstatSync(opened);
    return found.isFile() && found.size < MOST_BYTES ? readFileSync(opened) : null;
  } catch {
    return null;
  } finally {
    if (opened !== undefined) closeSync(opened);
  }
}

/** Work in a folder where no command can write. */
export async function withCopies<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
  const parent = userDataPath("git-settings");
  await mkdir(parent, { recursive: true });
  const folder = await mkdtemp(path.join(parent, "copy-"));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * Not by a new file, as Git does it: commands that still run could write to that. At each moment a reader finds whole
 * settings. False where others are writing there, or have.
 */
export async function replaceContent(settings: string, before: Buffer, after: Buffer): Promise<boolean> {
  const lock = await open(`${settings}.lock`, "wx").catch(() => null);
  if (!lock) return false;
  try {
    if (!readPlain(settings)?.equals(before)) return false;
    // A command that could write there may have left a link to any other file.
    const file = await open(settings, constants.O_RDWR | (constants.O_NOFOLLOW ?? 0));
    const rest = Buffer.alloc(Math.max(before.length - after.length, 0), "\n");
    await file.write(Buffer.concat([after, rest]), 0, undefined, 0);
    await file.truncate(after.length);
    await file.close();
    return true;
  } finally {
    await lock.close();
    await rm(`${settings}.lock`);
  }
}

/** By Git's own reading, without files that they include: each key and its value, with a line end between them. */
const settingsIn = (text: Buffer, run: RunConfined): Promise<string[]> =>
  withCopies(async (folder) => {
    const copy = path.join(folder, "config");
    await writeFile(copy, text);
    if (text.length === 0) return [];
    return (await run(["git", "config", "--file", copy, "--list", "-z"], { folder }))
      .split("\0")
      .filter(Boolean);
  });

/** What `after` has and `before` has not. */
export async function settingsAdded(before: Buffer, after: Buffer, run: RunConfined): Promise<string[]> {
  const known = await settingsIn(before, run);
  return (await settingsIn(after, run)).filter((setting) => !known.includes(setting));
}
