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

/**
 * The tables that hold rows; null for what is no database. For a copy only: it takes in what the log beside it holds, and
 * needs none from then on, since with one it could not be opened in a folder that is closed.
 */
export function filledTables(copy: string): string[] | null {
  let connection: Database.Database | undefined;
  try {
    connection = new Database(copy, { fileMustExist: true, timeout: 0 });
    const database = connection;
    database.pragma("journal_mode = DELETE");
    const names = database
      .prepare("SELECT name FROM sqlite_master WHERE type = 'table' AND sql NOT LIKE 'CREATE VIRTUAL%'")
      .pluck()
      .all()
      .map(String);
    return names.filter((name) =>
      database
        .prepare(`SELECT EXISTS (SELECT 1 FROM "${name.replaceAll('"', '""')}")`)
        .pluck()
        .get(),
    );
  } catch {
    return null;
  } finally {
    connection?.close();
  }
}
