/*
 * Checks which files count as in use while another program holds them open. Before each test a
 * child process opens a log for appending, a text for reading and a database in WAL mode, and
 * stays alive. The tests then ask for the same folder in three ways: as the platform does it,
 * through lsof, and with the rights of another user.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { findFilesInUse } from "./files-in-use.ts";

/**
 * The first three are written by the setup, the database files by the child. "data.db.csv" is
 * never made: it only begins like the database and must not pass for a companion.
 */
const FILES = ["log.txt", "read.txt", "idle.txt", "data.db", "data.db-wal", "data.db-shm", "data.db.csv"];
let folder = "";

beforeEach(async () => {
  folder = folderForTest();
  for (const name of FILES.slice(0, 3)) writeFileSync(path.join(folder, name), "text");
  const program = spawn(
    process.execPath,
    [
      "-e",
      `const { openSync } = require("node:fs");
      const Database = require("better-sqlite3");
      process.chdir(process.argv[1]);
      openSync("log.txt", "a");
      openSync("read.txt", "r");
      const db = new Database("data.db");
      db.pragma("journal_mode = WAL");
      db.exec("CREATE TABLE reading (value)");
      console.log("open");
      setInterval(() => {}, 1000);`,
      folder,
    ],
    { stdio: ["ignore", "pipe", "inherit"] },
  );
  onTestFinished(() => void program.kill("SIGKILL"));
  // The child prints only after everything is open, so no test looks too early.
  await once(program.stdout, "data");
});

/**
 * The answer is a function that judges one path; the results keep the order of `FILES`.
 */
const inUse = async () => {
  const isInUse = await findFilesInUse(folder);
  return FILES.filter((name) => isInUse(path.join(folder, name)));
};
const DATABASE = ["data.db", "data.db-wal", "data.db-shm"];

test.skipIf(process.platform === "win32")(
  "a file that a program may write to is in use, one that it reads is not, and a database is one with its companions",
  async () => {
    expect(await inUse()).toEqual(["log.txt", ...DATABASE]);
  },
);

const hasLsof = () => {
  try {
    // With its output ignored the call returns null on success, and it throws when lsof is
    // missing.
    return execFileSync("lsof", ["-v"], { stdio: "ignore" }) === null;
  } catch {
    return false;
  }
};

test.skipIf(process.platform !== "linux" || !hasLsof())("macOS has no /proc and asks lsof", async () => {
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  onTestFinished(() => void vi.restoreAllMocks());
  expect(await inUse()).toEqual(["log.txt", ...DATABASE]);
});

test.skipIf(process.platform !== "linux" || process.getuid?.() !== 0)(
  "a database that another user's program has open is known by its lock",
  async () => {
    // Lets the other user enter the folder. Only root can change its user, hence the condition
    // above.
    chmodSync(folder, 0o755);
    process.seteuid?.(65_534);
    try {
      expect(await inUse()).toEqual(DATABASE);
    } finally {
      // Goes back to root even after a failure, or whatever runs next in this process would lack
      // its rights.
      process.seteuid?.(0);
    }
  },
);
