import { type Db, openDatabase, openOrReplaceDamaged } from "../db/index.ts";
import { MIGRATIONS } from "./migrations.ts";

/**
 * Opens `messages.db` and brings it up to date. A file of a newer build is taken as it is; a damaged one is an
 * error and stays untouched.
 */
export function openMessageDatabase(filePath: string): Db {
  const db = openDatabase(filePath);
  try {
    db.migrate(MIGRATIONS);
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

/** The same for the main process at its start: a damaged file is set aside and the user told of it. */
export function openOrReplaceMessageDatabase(filePath: string): Db {
  return openOrReplaceDamaged(filePath, openMessageDatabase);
}
