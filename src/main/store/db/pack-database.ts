/*
 * The program of a process that writes an engine's database anew, since SQLite leaves in the file what was deleted from it.
 * It may be ended at any moment: SQLite then keeps the file as it was. Its arguments are the database and a mark that lies
 * there until this is done.
 */

import { rmSync, statfsSync, statSync } from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";

/** The new file stands beside the old one and in the write-ahead log, and others need room meanwhile. */
const NEEDED_ROOM = 4;

/** The application may have been started again, and read something. */
const BUSY_TIMEOUT_MS = 5000;

const [file = "", mark = ""] = process.argv.slice(2);
const { bavail, bsize } = statfsSync(path.dirname(file));
const { size } = statSync(file);
// SQLite would take an empty file for a new database, and delete the log beside it.
if (size > 0 && bavail * bsize > NEEDED_ROOM * size) {
  const connection = new Database(file, { fileMustExist: true, timeout: BUSY_TIMEOUT_MS });
  connection.pragma("synchronous = NORMAL");
  connection.exec("VACUUM");
  const isBusy = connection.pragma("wal_checkpoint(TRUNCATE)", { simple: true }) !== 0;
  connection.close();
  if (!isBusy) rmSync(mark, { force: true });
}
