/*
 * Damages real database files in several ways and checks what `openOrReplaceDamaged` rescues, sets
 * aside and reports. Each test starts from a copied database whose log still holds half of the
 * rows. The later tests cover failures that are no damage, and damage that a query meets only
 * after opening.
 */
import {
  closeSync,
  copyFileSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { startupProblems } from "../../base/index.ts";
import { type Db, openDatabase, openOrReplaceDamaged } from "./index.ts";

let folder: string;
let filePath: string;

const rows = (db: Db) => db.get("SELECT count(*) AS count, sum(length(text)) AS length FROM entries");
const open = (file: string) => {
  const db = openDatabase(file);
  db.migrate([(target) => target.exec("CREATE TABLE entries (text TEXT)")]);
  return db;
};

/** A database of 100 rows, 50 of them in its write-ahead log only: as a killed process leaves it. */
beforeEach(() => {
  folder = folderForTest();
  filePath = path.join(folder, "test.db");
  const live = path.join(folder, "live.db");
  const db = open(live);
  const addRows = () => {
    for (let count = 0; count < 50; count += 1) db.run("INSERT INTO entries VALUES (?)", "x".repeat(1000));
  };
  addRows();
  db.checkpoint();
  addRows();
  // Copied while the database is still open, because closing it would move the log into the main
  // file and delete it.
  for (const part of ["", "-wal"]) copyFileSync(live + part, filePath + part);
  db.close();
  rmSync(live);
});

it.each<[string, () => void, rescued?: number]>([
  ["holds something else", () => writeFileSync(filePath, "not a database ".repeat(1000))],
  [
    "was cut off",
    () => {
      // Without its log, only the five pages left below can be read: the schema, the table's root
      // and three leaves. Four rows of 1000 characters fit on a page of 4096 bytes, which gives 3
      // × 4 = 12 rescued rows.
      rmSync(`${filePath}-wal`);
      truncateSync(filePath, 5 * 4096);
    },
    12,
  ],
  ["was emptied, but not its log", () => truncateSync(filePath, 0)],
  ["is gone, but not its log", () => rmSync(filePath)],
])("sets a database aside whole and goes on with what can be read when it %s", (_, damage, rescued = 0) => {
  damage();
  const contents = () => readdirSync(folder).map((name) => readFileSync(path.join(folder, name), "latin1"));
  const before = contents();

  const db = openOrReplaceDamaged(filePath, open);
  // SQL's sum over no rows is NULL, hence the `|| null` when nothing was rescued; 12 rows give
  // 12,000.
  expect(rows(db)).toEqual({ count: rescued, length: rescued * 1000 || null });
  db.close();
  // Files are compared by content, since setting them aside changes their names.
  expect(contents()).toEqual(expect.arrayContaining(before));
  const aside = readdirSync(folder).filter((name) => name.includes(".damaged-"));
  expect(aside).toHaveLength(before.length);
  // The main file's name sorts before the same name with `-wal`, so the first is the one reported.
  expect(startupProblems().at(-1)?.file).toBe(path.join(folder, aside.sort()[0] ?? ""));
});

it("keeps a sound database in place, whatever else keeps it from opening", () => {
  const failing = (file: string) => {
    // Opening works first, so the error that follows can't come from the file.
    open(file).close();
    throw new Error("on purpose");
  };
  expect(() => openOrReplaceDamaged(filePath, failing)).toThrow("on purpose");
  const db = openOrReplaceDamaged(filePath, open);
  expect(rows(db)).toEqual({ count: 100, length: 100_000 });
  db.close();
});

it("does not take for a lost database what a full disk has left of a new one", () => {
  const fresh = path.join(folder, "new.db");
  // Fails only the first `exec`; the second attempt runs the real one.
  const full = vi.spyOn(Database.prototype, "exec").mockImplementationOnce(() => {
    throw new Database.SqliteError("database or disk is full", "SQLITE_FULL");
  });
  onTestFinished(() => full.mockRestore());
  expect(() => openOrReplaceDamaged(fresh, open)).toThrow("full");
  openOrReplaceDamaged(fresh, open).close();
  expect(startupProblems().filter(({ file }) => file.startsWith(fresh))).toEqual([]);
});

it("repairs damage that shows only in use, but not under another connection", () => {
  const db = open(filePath);
  // `ncell` is the number of rows on the chosen leaf, and so the number that will be lost.
  const leaf = db.get("SELECT pageno, ncell FROM dbstat WHERE name = 'entries' LIMIT 1 OFFSET 5");
  const pageSize = Number(db.pragma("page_size"));
  db.close();
  const descriptor = openSync(filePath, "r+");
  // Pages are numbered from 1, so page 7 begins at 6 × `pageSize`.
  writeSync(descriptor, Buffer.alloc(pageSize), 0, pageSize, (Number(leaf?.pageno) - 1) * pageSize);
  closeSync(descriptor);

  const blocked = openOrReplaceDamaged(filePath, open);
  // This second connection keeps the `-shm` file in place, which makes the repair refuse to move
  // the database.
  const other = open(filePath);
  expect(() => rows(blocked)).toThrow("malformed");
  expect(startupProblems().at(-1)).toMatchObject({ code: "DATABASE_DAMAGED", file: filePath });
  // The first row lies on another page and can still be read.
  expect(blocked.get("SELECT length(text) AS length FROM entries LIMIT 1")).toEqual({ length: 1000 });
  other.close();
  blocked.close();

  const alone = openOrReplaceDamaged(filePath, open);
  // With no other connection, the same count that failed above succeeds, short only of the wiped
  // page's rows.
  expect(rows(alone)?.count).toBe(100 - Number(leaf?.ncell));
  expect(startupProblems().at(-1)?.code).toBe("DATABASE_PARTLY_LOST");
  alone.close();
});
