import { statSync } from "node:fs";
import Database from "better-sqlite3";
import { errorCode, errorMessage } from "../../base/index.ts";

/**
 * Why SQLite cannot read the file's list of tables, or null. Opens it read-only and past `Db`, which would write the
 * journal mode. Never waits: a file that another process holds is not a damaged one.
 */
export function whyUnreadable(file: string): string | null {
  // SQLite would take an empty file for a new database, and delete the log beside it.
  if (statSync(file).size === 0) return null;
  let connection: Database.Database | undefined;
  try {
    connection = new Database(file, { readonly: true, fileMustExist: true, timeout: 0 });
    connection.prepare("SELECT count(*) FROM sqlite_master").get();
    return null;
  } catch (error) {
    return /^SQLITE_(?:CORRUPT|NOTADB|CANTOPEN)/.test(errorCode(error)) ? errorMessage(error) : null;
  } finally {
    connection?.close();
  }
}
