import { closeSync, existsSync, openSync, readSync, rmSync, statSync } from "node:fs";
import Database from "better-sqlite3";
import {
  errorMessage,
  moveIntoPlaceSync,
  reportStartupProblem,
  type StartupProblemCode,
  setAsideDamagedFile,
} from "../../base/index.ts";
import { type Db, isDamage } from "./db.ts";
import { type Salvaged, salvageDatabase } from "./salvage.ts";

const FIRST_BYTES = Buffer.from("SQLite format 3\0");

const OUTCOMES: Record<Salvaged, StartupProblemCode> = {
  all: "DATABASE_REPAIRED",
  part: "DATABASE_PARTLY_LOST",
  nothing: "DATABASE_LOST",
};

/**
 * Opens a database with `open`. A damaged one is moved aside, with its write-ahead log, and named to the user; a new
 * one with all that could still be read takes its place. The same happens when damage shows later, in use. Any other
 * failure (a lock, a full disk, a step that fails) says nothing about the file and is thrown.
 *
 * Only whoever opens the file first may call this: reading it past SQLite drops the locks that this process holds.
 */
export function openOrReplaceDamaged(filePath: string, open: (filePath: string) => Db): Db {
  const db = openSound(filePath, open);
  db.repairWith((damage) => {
    // The last connection removes this file. Anyone else would go on writing into the one that was moved aside.
    if (existsSync(`${filePath}-shm`)) throw new Error("It is still open elsewhere.");
    replaceDamaged(filePath, errorMessage(damage));
    open(filePath).close();
  });
  return db;
}

function openSound(filePath: string, open: (filePath: string) => Db): Db {
  // SQLite takes an empty file for a new one, and doesn't notice foreign content beside a log of the real database.
  if (existsSync(filePath) && !beginsAsDatabase(filePath)) {
    replaceDamaged(filePath, "The file holds no database.");
  }
  try {
    return open(filePath);
  } catch (error) {
    if (!isDamage(error)) throw error;
    replaceDamaged(filePath, errorMessage(error));
  }
  return open(filePath);
}

/** The new file is complete before the damaged one leaves its place, so a full disk changes nothing. */
function replaceDamaged(filePath: string, reason: string): void {
  const rebuilt = `${filePath}.rebuilt.tmp`;
  const removeRebuilt = () => {
    for (const part of ["", "-journal"]) rmSync(rebuilt + part, { force: true });
  };
  removeRebuilt();
  try {
    const canBeRead = existsSync(filePath) && beginsAsDatabase(filePath);
    const salvaged = canBeRead ? salvageDatabase(filePath, rebuilt) : "nothing";
    const aside = setAsideDatabase(filePath);
    if (salvaged !== "nothing") moveIntoPlaceSync(rebuilt, filePath);
    reportStartupProblem({ code: OUTCOMES[salvaged], file: aside, reason });
  } finally {
    removeRebuilt();
  }
}

/** What is broken in another program's database; null when it is sound. Reads the whole file, and writes nothing. */
export function findDamage(filePath: string): string | null {
  const connection = new Database(filePath, { readonly: true });
  try {
    const verdict = String(connection.pragma("quick_check(1)", { simple: true }));
    return verdict === "ok" ? null : verdict;
  } catch (error) {
    if (isDamage(error)) return errorMessage(error);
    throw error;
  } finally {
    connection.close();
  }
}

function beginsAsDatabase(filePath: string): boolean {
  const found = Buffer.alloc(FIRST_BYTES.length);
  const descriptor = openSync(filePath, "r");
  try {
    readSync(descriptor, found);
    return found.equals(FIRST_BYTES);
  } finally {
    closeSync(descriptor);
  }
}

/** The log keeps its place beside the file, so that a repair by hand finds both. */
export function setAsideDatabase(filePath: string): string {
  const log = `${filePath}-wal`;
  rmSync(`${filePath}-shm`, { force: true });
  if (!existsSync(filePath)) return setAsideDamagedFile(log);
  const aside = setAsideDamagedFile(filePath);
  if (statSync(log, { throwIfNoEntry: false })?.size) moveIntoPlaceSync(log, `${aside}-wal`);
  else rmSync(log, { force: true });
  return aside;
}
