/*
 * Checks against real folders which workspace the climb from a folder finds, and that a marker
 * folder lying directly among the temporary files is passed over.
 */
import { mkdirSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { workFolderFor } from "./work-folder.ts";

test("what one work leaves among the temporary files isn't taken for the workspace of another one", () => {
  const temporary = folderForTest();
  // The search stops at `tmpdir()`, which follows this variable.
  vi.stubEnv("TMPDIR", temporary);
  const [workspace, part] = ["a", "a/part"].map((name) => path.join(temporary, name)) as [string, string];
  mkdirSync(part, { recursive: true });
  mkdirSync(path.join(temporary, ".tovix-work"));
  expect(workFolderFor(workspace)).toBe(path.join(workspace, ".tovix-work"));

  // Now the climb from `a/part` meets the marker in `a` before it gets to the temporary folder.
  mkdirSync(path.join(workspace, ".tovix-work"));
  expect(workFolderFor(part)).toBe(path.join(workspace, ".tovix-work"));
});
