import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { type Db, openDatabase } from "./index.ts";

let folder: string;
let filePath: string;
let db: Db;

beforeEach(() => {
  folder = folderForTest();
  filePath = path.join(folder, "missing", "parents", "test.db");
  db = openDatabase(filePath);
  db.exec(`
    CREATE TABLE entries (name TEXT PRIMARY KEY);
    CREATE TABLE links (name TEXT REFERENCES entries (name) DEFERRABLE INITIALLY DEFERRED);
  `);
});

afterEach(() => {
  db.close();
});

const add = (name: string) => db.run("INSERT INTO entries VALUES (?)", name);
const names = () => db.all<{ name: string }>("SELECT name FROM entries ORDER BY name").map((row) => row.name);
const fail = () => {
  throw new Error("on purpose");
};

it("opens with a write-ahead log and enforced keys, and closes more than once", () => {
  expect(db.pragma("journal_mode")).toBe("wal");
  expect(db.pragma("foreign_keys")).toBe(1);
  expect(db.pragma("busy_timeout")).toBe(5000);
  db.close();
  expect(() => db.close()).not.toThrow();
  expect(() => names()).toThrow();
});

it("leaves nothing of a deleted row in the file", () => {
  for (const name of ["zebra", "zebra ".repeat(2000)]) add(name);
  db.run("DELETE FROM entries");
  db.pragma("wal_checkpoint(TRUNCATE)");
  expect(readFileSync(filePath).includes("zebra")).toBe(false);
});

describe("transactions", () => {
  it("undo exactly the level that threw, when the level above goes on", () => {
    db.transaction(() => {
      add("outer");
      const middle = db.transaction(() => {
        add("middle");
        db.transaction(() => {
          add("inner");
          fail();
        })();
      });
      expect(middle).toThrow("on purpose");
      db.transaction(() => add("sibling"))();
    })();
    expect(names()).toEqual(["outer", "sibling"]);
  });

  it("leave nothing behind when the error reaches the top or the commit fails", () => {
    const nested = db.transaction(() => {
      add("one");
      db.transaction(fail)();
    });
    expect(nested).toThrow("on purpose");
    const broken = db.transaction(() => {
      add("two");
      db.run("INSERT INTO links VALUES ('nobody')");
    });
    expect(broken).toThrow(/FOREIGN KEY/);
    expect(names()).toEqual([]);

    db.transaction(() => db.transaction(() => add("three"))())();
    expect(names()).toEqual(["three"]);
  });

  it("write nothing more once SQLite itself has undone them", () => {
    add("taken");
    const goesOn = db.transaction(() => {
      add("before");
      // What a full disk does to a transaction, made on purpose.
      expect(() => db.run("INSERT OR ROLLBACK INTO entries VALUES ('taken')")).toThrow(/UNIQUE/);
      try {
        db.transaction(() => add("after"))();
      } catch {
        add("after all");
      }
    });
    expect(goesOn).toThrow(/was undone/);
    expect(names()).toEqual(["taken"]);
  });
});

describe("a second process", () => {
  /** Runs a script with a connection `db` of its own, and waits until it says that it is ready. */
  async function startProcess(script: string): Promise<{ ended: Promise<unknown>; stop: () => void }> {
    const preamble = 'const db = new (require("better-sqlite3"))(process.argv[1], { timeout: 5000 });';
    const child = spawn(process.execPath, ["-e", preamble + script, filePath], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    onTestFinished(() => void child.kill("SIGKILL"));
    const ended = once(child, "exit");
    await once(child.stdout, "data");
    return { ended, stop: () => child.kill("SIGKILL") };
  }

  it("is waited for by a transaction that reads before it writes", async () => {
    const holder = await startProcess(`
      db.exec("BEGIN IMMEDIATE; INSERT INTO entries VALUES ('theirs')");
      console.log("locked");
      setTimeout(() => db.exec("COMMIT"), 150);`);
    db.transaction(() => add(`after ${names().join()}`))();
    expect(names()).toEqual(["after theirs", "theirs"]);
    await holder.ended;
  });

  it("may write all the time, and be killed at it, while this one numbers its rows", async () => {
    const writer = await startProcess(`
      const add = db.prepare("INSERT INTO entries VALUES ('theirs ' || (SELECT count(*) FROM entries))");
      add.run();
      console.log("writing");
      while (true) add.run();`);
    const addNext = db.transaction(() => {
      const row = db.get<{ next: number }>(
        "SELECT count(*) + 1 AS next FROM entries WHERE name LIKE 'ours %'",
      );
      add(`ours ${String(row?.next).padStart(3, "0")}`);
    });
    for (let count = 0; count < 200; count += 1) addNext();
    writer.stop();
    await writer.ended;
    expect(names().filter((name) => name.startsWith("ours"))).toHaveLength(200);
    expect(names()).toContain("ours 200");
    expect(db.pragma("integrity_check")).toBe("ok");
  });

  it("may take a migration step first, which is then not taken again", async () => {
    const upgrade = await startProcess(`
      db.exec("BEGIN IMMEDIATE; CREATE TABLE first (id); PRAGMA user_version = 1");
      console.log("upgrading");
      setTimeout(() => db.exec("COMMIT"), 150);`);
    const steps = ["first", "second"].map((name) => (target: Db) => target.exec(`CREATE TABLE ${name} (id)`));
    expect(db.migrate(steps)).toBe(2);
    await upgrade.ended;
  });
});

describe("migrations", () => {
  const first = (target: Db) => target.exec("CREATE TABLE first (id)");
  const second = (target: Db) => target.exec("CREATE TABLE second (id)");
  const tables = () => db.all("SELECT name FROM sqlite_schema WHERE name IN ('first', 'second')").length;

  it("run once each, and leave a newer file alone", () => {
    expect(db.migrate([first, second])).toBe(2);
    expect(db.migrate([first, second])).toBe(2);
    expect(db.migrate([first])).toBe(2);
    expect(tables()).toBe(2);
  });

  it("stop at the step that fails, undone whole, and go on from there", () => {
    const halfway = (target: Db) => {
      second(target);
      fail();
    };
    expect(() => db.migrate([first, halfway])).toThrow("on purpose");
    expect(db.pragma("user_version")).toBe(1);
    expect(tables()).toBe(1);
    expect(db.migrate([first, second])).toBe(2);
  });
});
