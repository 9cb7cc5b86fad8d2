/*
 * Runs the built worker against a real database and judges it by the sizes of the main file and
 * the log. One test keeps writing during the copy, the other waits for the pause after the last
 * write.
 */
import { statSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import { builtPrograms } from "../../../shared/testing/built-programs.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { type Db, openDatabase } from "./db.ts";

const programs = builtPrograms(fileURLToPath(new URL("checkpoint-worker.ts", import.meta.url)));

describe("a thread copies the log into the main file", () => {
  let db: Db;
  const mainFile = () => statSync(db.filePath).size;
  const logFile = () => statSync(`${db.filePath}-wal`).size;
  const write = () => db.run("INSERT INTO notes VALUES (?)", "x".repeat(4000));

  beforeEach(() => {
    db = openDatabase(path.join(folderForTest(), "messages.db"));
    onTestFinished(() => db.close());
    db.exec("CREATE TABLE notes (text TEXT)");
    // Empties the log first, so that later growth of the main file comes from the thread.
    db.checkpoint();
    db.checkpointInBackground(path.join(programs, "checkpoint-worker.js"));
  });

  it("while its owner goes on writing", async () => {
    for (let count = 0; count < 3000; count += 1) write();
    // Each poll writes as well, so the database never falls quiet.
    const copied = () => {
      write();
      return mainFile();
    };
    await expect.poll(copied, { timeout: 10_000, interval: 20 }).toBeGreaterThan(3000 * 4000);
    expect(db.pragma("integrity_check")).toBe("ok");
  });

  it("once nothing is written, and begins the log anew", async () => {
    for (let count = 0; count < 100; count += 1) write();
    // A hundred rows of 4000 characters take over 400,000 bytes of log. Less than 10,000, but not
    // 0, means it was emptied and its first small write made.
    const isBegunAnew = () => logFile() > 0 && logFile() < 10_000;
    await expect.poll(isBegunAnew, { timeout: 10_000 }).toBe(true);
    expect(mainFile()).toBeGreaterThan(100 * 4000);
    write();
    expect(db.get("SELECT COUNT(*) AS count FROM notes")).toEqual({ count: 101 });
    expect(db.pragma("integrity_check")).toBe("ok");
  });
});
