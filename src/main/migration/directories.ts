import {
  constants,
  copyFileSync,
  type Dirent,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  statSync,
  symlinkSync,
} from "node:fs";
import path from "node:path";
import { copyFileAtomic, discard, isShipIgnoredEntry, moveIntoPlaceSync, OWNER_ONLY } from "../base/index.ts";

/** Files that hold model keys, whatever permissions an earlier version gave them. */
const KEY_FILES: ReadonlySet<string> = new Set(["settings.json", "model-settings.json"]);

/** What SQLite keeps beside a database. The index of its log ("-shm") is made anew by whoever opens the file. */
const DATABASE_COMPANIONS = ["-wal", "-journal"] as const;
const IS_COMPANION = /-(wal|shm|journal)$/;

/**
 * Adds to `destination` what it lacks. Nothing there is overwritten or deleted, and `source` stays whole.
 * `immutable` files are never written again by anybody, so both folders may share them.
 */
export function mergeDirectory(source: string, destination: string, immutable = false): void {
  if (!isFolder(source)) return;
  mkdirSync(destination, { recursive: true });
  for (const entry of wantedEntries(source)) {
    const from = path.join(source, entry.name);
    const to = path.join(destination, entry.name);
    if (entry.isDirectory()) {
      if (!existsSync(to) || isFolder(to)) mergeDirectory(from, to, immutable);
    } else if (!existsSync(to)) {
      if (!(immutable && linked(from, to))) copyEntry(from, to);
    }
  }
}

/**
 * Moves what `destination` lacks out of `source`. False when something that is wanted could not be moved:
 * then `source` must not be removed.
 */
export function moveMissingEntries(source: string, destination: string): boolean {
  mkdirSync(destination, { recursive: true });
  let complete = true;
  for (const entry of wantedEntries(source)) {
    const from = path.join(source, entry.name);
    const to = path.join(destination, entry.name);
    if (!existsSync(to)) complete = moved(from, to) && complete;
    else if (entry.isDirectory() && isFolder(to)) complete = moveMissingEntries(from, to) && complete;
  }
  return complete;
}

/**
 * Copies a database with its log, which holds what was written last. The database comes last: a log without
 * one is nothing, while a log beside a database that it doesn't belong to would damage it.
 */
export function copyDatabase(source: string, target: string): void {
  for (const suffix of DATABASE_COMPANIONS) {
    if (existsSync(source + suffix)) copyFileAtomic(source + suffix, target + suffix);
    else discard(target + suffix);
  }
  discard(`${target}-shm`);
  copyFileAtomic(source, target);
}

export function isFolder(folder: string): boolean {
  return statSync(folder, { throwIfNoEntry: false })?.isDirectory() ?? false;
}

/** Companions travel with their database, never alone. */
function wantedEntries(folder: string): Dirent[] {
  const entries = readdirSync(folder, { withFileTypes: true });
  const names = new Set(entries.map((entry) => entry.name));
  const isCompanion = (name: string) => IS_COMPANION.test(name) && names.has(name.replace(IS_COMPANION, ""));
  return entries.filter(
    (entry) => !isShipIgnoredEntry(entry.name, entry.isDirectory()) && !isCompanion(entry.name),
  );
}

function copyEntry(from: string, to: string): void {
  const found = statSync(from, { throwIfNoEntry: false });
  if (found?.isDirectory()) {
    symlinkSync(readlinkSync(from), to, "junction");
  } else if (found?.isFile()) {
    if (KEY_FILES.has(path.basename(from))) copyFileAtomic(from, to, { mode: OWNER_ONLY });
    else if (DATABASE_COMPANIONS.some((suffix) => existsSync(from + suffix))) copyDatabase(from, to);
    else copyQuickly(from, to);
  }
}

/** Thousands of small files: whoever needs them on the disk for good flushes once, after the last one. */
function copyQuickly(from: string, to: string): void {
  const temporary = `${to}.${process.pid}.tmp`;
  try {
    copyFileSync(from, temporary, constants.COPYFILE_FICLONE);
    moveIntoPlaceSync(temporary, to);
  } catch (error) {
    discard(temporary);
    throw error;
  }
}

/** False where the file system has no links, or the folders lie on two disks. */
function linked(from: string, to: string): boolean {
  try {
    linkSync(from, to);
    return true;
  } catch {
    return false;
  }
}

function moved(from: string, to: string): boolean {
  try {
    for (const suffix of DATABASE_COMPANIONS) {
      if (existsSync(from + suffix)) moveIntoPlaceSync(from + suffix, to + suffix);
    }
    moveIntoPlaceSync(from, to);
    return true;
  } catch {
    return false;
  }
}
