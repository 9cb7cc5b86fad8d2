import { closeSync, existsSync, openSync, readSync } from "node:fs";
import Database from "better-sqlite3";
import {
  errorMessage,
  moveIntoPlaceSync,
  reportStartupProblem,
  setAsideDamagedFile,
} from "../../base/index.ts";
import { type Db, isDamage } from "./db.ts";

const FIRST_BYTES = Buffer.from("SQLite format 3\0");

/**
 * Opens a database with `open`. A damaged one is moved aside, with its write-ahead log, and named to the user;
 * a new one takes its place. Any other failure (a lock, a full disk, a step that fails) says nothing about the
 * file and is thrown.
 *
 * Only whoever opens the file first may call this: others would go on writing into the moved file, and reading
 * it past SQLite drops the locks that this process holds on it.
 */
export function openOrReplaceDamaged(filePath: string, open: (filePath: string) => Db): Db {
  try {
    refuseForeignContent(filePath);
    return open(filePath);
  } catch (error) {
    if (!isDamage(error)) throw error;
    const aside = setAside(filePath);
    reportStartupProblem({ file: aside, reason: errorMessage(error) });
  }
  return open(filePath);
}

/** SQLite itself doesn't notice as long as a log of the real database lies beside the file. */
function refuseForeignContent(filePath: string): void {
  if (!existsSync(filePath)) return;
  const found = Buffer.alloc(FIRST_BYTES.length);
  const descriptor = openSync(filePath, "r");
  try {
    if (readSync(descriptor, found) === 0 || found.equals(FIRST_BYTES)) return;
  } finally {
    closeSync(descriptor);
  }
  throw new Database.SqliteError("file is not a database", "SQLITE_NOTADB");
}

/** The log keeps its place beside the file, so that a repair finds both. */
function setAside(filePath: string): string {
  const log = `${filePath}-wal`;
  if (!existsSync(filePath)) return setAsideDamagedFile(log);
  const aside = setAsideDamagedFile(filePath);
  if (existsSync(log)) moveIntoPlaceSync(log, `${aside}-wal`);
  return aside;
}
