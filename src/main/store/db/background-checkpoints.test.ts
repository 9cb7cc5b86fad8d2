import { statSync, symlinkSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { expect, it, onTestFinished } from "vitest";
import { builtPrograms } from "../../../shared/testing/built-programs.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { PROJECT_ROOT } from "../../config/index.ts";
import { openDatabase } from "./db.ts";

const programs = builtPrograms(fileURLToPath(new URL("checkpoint-worker.ts", import.meta.url)));

it("has a thread copy the log into the main file, while the owner goes on writing", async () => {
  symlinkSync(path.join(PROJECT_ROOT, "node_modules"), path.join(programs, "node_modules"), "junction");
  const file = path.join(folderForTest(), "messages.db");
  const db = openDatabase(file);
  onTestFinished(() => db.close());
  db.exec("CREATE TABLE notes (text TEXT)");
  db.checkpoint();
  const before = statSync(file).size;
  db.checkpointInBackground(path.join(programs, "checkpoint-worker.js"));
  const write = () => db.run("INSERT INTO notes VALUES (?)", "x".repeat(4000));

  for (let count = 0; count < 400; count += 1) write();
  await expect.poll(() => statSync(file).size, { timeout: 10_000 }).toBeGreaterThan(before + 400_000);
  write();
  expect(db.get("SELECT COUNT(*) AS count FROM notes")).toEqual({ count: 401 });
  expect(db.pragma("integrity_check")).toBe("ok");
});
