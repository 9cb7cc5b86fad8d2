/*
 * Runs the built packing program on a real SQLite file, since deleting rows alone leaves their
 * bytes in place. The same call is made twice: without the deletion mark it must do nothing, with
 * it the deleted text must vanish and the remaining row survive.
 */
import { existsSync, readFileSync, statSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { builtPrograms } from "../../../shared/testing/built-programs.ts";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { noteDeletionIn, packAfterDeletions } from "./engine-database.ts";

const programs = builtPrograms(fileURLToPath(new URL("../../store/db/pack-database.ts", import.meta.url)));
const program = path.join(programs, "pack-database.js");

it("leaves nothing in the engine's database of what was deleted, however little of a page that was", async () => {
  const file = path.join(folderForFile(), "opencode.db");
  const engine = new Database(file);
  // Row 1 shares its page with row 2, which stays; row 3, with 9008 characters, spills over
  // several pages. So both leftovers inside a used page and whole freed pages are covered.
  engine.exec(
    "PRAGMA journal_mode = WAL; CREATE TABLE part (id INTEGER PRIMARY KEY, conversation, text);" +
      "INSERT INTO part (conversation, text) VALUES (1, 'Haddadin'), (2, 'plan'), (1, printf('%.9000c', 'x') || 'Haddadin')",
  );
  engine.exec("DELETE FROM part WHERE conversation = 1");
  engine.close();
  const hasName = () => readFileSync(file).includes("Haddadin");
  await packAfterDeletions(file, program);
  expect(hasName()).toBe(true);

  noteDeletionIn(file);
  await packAfterDeletions(file, program);
  // The call waits only 500 ms for the packing, which may go on after it, so the mark's removal is
  // polled for.
  await expect.poll(() => existsSync(`${file}-holds-deleted`)).toBe(false);
  expect(hasName()).toBe(false);
  expect(statSync(`${file}-wal`, { throwIfNoEntry: false })?.size ?? 0).toBe(0);
  expect(new Database(file).prepare("SELECT id, text FROM part").all()).toEqual([{ id: 2, text: "plan" }]);
});
