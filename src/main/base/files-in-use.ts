import { execFile } from "node:child_process";
import { lstatSync, readdirSync, readFileSync, readlinkSync, statSync } from "node:fs";
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { isFolderOrInside, realPathOf } from "./path-guard.ts";

/** The mode of a descriptor's link in `/proc` tells how the file was opened. */
const OWNER_MAY_WRITE = 0o200;
const LSOF_TIMEOUT_MS = 10_000;
const LSOF_MAX_BYTES = 64 * 1024 * 1024;
/** SQLite keeps these beside a database while it is open. */
const COMPANIONS = ["-wal", "-shm", "-journal"];

/** Many files are asked for one after another, and a program is not closed sooner. */
const LOOK_LASTS_MS = 1000;

interface OpenFiles {
  readonly written: ReadonlySet<string>;
  /** By inode. */
  readonly locked: ReadonlySet<number | undefined>;
}

let latest: { readonly root: string; readonly at: number; readonly open: Promise<OpenFiles> } | undefined;

/**
 * Tells of a file's real path whether a program has it open for writing: were the file replaced, that program would go on
 * writing into one that has no name any more. A folder is in use with any of its files. Looks at all processes once, whatever
 * the number of files.
 */
export async function findFilesInUse(folder: string): Promise<(file: string) => boolean> {
  const root = realPathOf(folder);
  if (latest?.root !== root || Date.now() - latest.at > LOOK_LASTS_MS)
    latest = {
      root,
      at: Date.now(),
      open: process.platform === "linux" ? openOnLinux(root) : openByLsof(root),
    };
  const open = await latest.open;
  return (file) => {
    const database = databaseOf(file);
    const shared = unlessGone(() => statSync(`${database}-shm`).ino);
    return (
      ["", ...COMPANIONS].some((one) => open.written.has(database + one)) ||
      [...open.written].some((one) => isFolderOrInside(file, one)) ||
      open.locked.has(shared)
    );
  };
}

/** A database and its companions are one: none can be replaced alone. Any other file stands for itself. */
export function databaseOf(file: string): string {
  const suffix = COMPANIONS.find((one) => file.endsWith(one)) ?? "";
  return file.slice(0, file.length - suffix.length);
}

/**
 * A program that was killed has left its last writes beside its database, and SQLite would put them into an earlier one
 * that stands there instead.
 */
export function hasWritesBeside(file: string): boolean {
  const sizes = ["-wal", "-journal"].map((one) => unlessGone(() => statSync(databaseOf(file) + one).size));
  return sizes.some(Boolean);
}

async function openOnLinux(root: string): Promise<OpenFiles> {
  const written = new Set<string>();
  for (const pid of (unlessGone(() => readdirSync("/proc")) ?? []).filter((name) => /^\d+$/.test(name))) {
    await nextRound();
    const descriptors = `/proc/${pid}/fd`;
    for (const name of unlessGone(() => readdirSync(descriptors)) ?? []) {
      const link = path.join(descriptors, name);
      // Never the file itself, which may lie on a server that does not answer.
      const file = unlessGone(() => readlinkSync(link));
      if (!file || !isFolderOrInside(root, file)) continue;
      if ((unlessGone(() => lstatSync(link).mode) ?? 0) & OWNER_MAY_WRITE) written.add(file);
    }
  }
  // Whoever has a database open that has a `-shm` holds a lock on it, and the locks of other users' programs are shown too.
  const locks = unlessGone(() => readFileSync("/proc/locks", "utf8")) ?? "";
  const inodes = [...locks.matchAll(/ [0-9a-f]+:[0-9a-f]+:(\d+) /g)].map(([, inode]) => Number(inode));
  return { written, locked: new Set(inodes) };
}

/** Windows has no such program, and does not let an open file be replaced. */
async function openByLsof(root: string): Promise<OpenFiles> {
  const command = ["-w", "-n", "-P", "-l", "-u", String(process.getuid?.()), "-F", "an"];
  // Without a locale it writes other letters than ASCII as numbers.
  const options = {
    timeout: LSOF_TIMEOUT_MS,
    maxBuffer: LSOF_MAX_BYTES,
    env: { ...process.env, LC_ALL: "en_US.UTF-8" },
  };
  const output = await new Promise<string>((resolve) =>
    // It also fails when it could not look at one file of many.
    execFile("lsof", command, options, (_error, found) => resolve(found)),
  );
  const written = [...output.matchAll(/^a[uw]\nn(.+)$/gm)].map(([, file = ""]) => file);
  return { written: new Set(written.filter((file) => isFolderOrInside(root, file))), locked: new Set() };
}

/** A process may end while it is looked at, and those of other users are closed. */
function unlessGone<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
