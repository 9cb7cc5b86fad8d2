/*
 * Checks that dialogs take their answers from the JSON file named by `TOVIX_SHELL_SCRIPT` before
 * they turn to the page. The link is a stub that collects requests in `shown`, so an empty list
 * proves that the page was not asked. The calls build on each other, since each one takes an
 * answer out of the file.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { folderForFile } from "../../shared/testing/folders.ts";
import type { ShellServiceContext } from "../internal.ts";
import { createDialogs } from "./dialogs.ts";
import { channelScript } from "./test-script.ts";

const folder = folderForFile();
const file = path.join(folder, "script.json");
const shown: unknown[] = [];
const context: ShellServiceContext = {
  ...{ appName: "Test", userDataDir: folder, protocol: () => null, focusWindow: async () => undefined },
  link: { call: async (_name, request) => shown.push(request), handle: () => undefined },
};

beforeEach(() => vi.stubEnv("TOVIX_SHELL_SCRIPT", file));
afterEach(() => {
  vi.unstubAllEnvs();
});

test("written answers are taken one by one; with none left the dialog is shown", async () => {
  const dialogs = createDialogs(context);
  const question = { kind: "info" as const, title: "?", buttons: ["Yes", "No"], cancelButton: 1 };
  writeFileSync(
    file,
    JSON.stringify({
      dialogs: { folder: [["/a"], null], open: [["/b", "/c"]], save: ["/d.txt"], message: [0, 7] },
      channels: { "some:channel": { delayMs: 5 } },
    }),
  );
  expect(await dialogs.open({ files: false, folders: true })).toEqual(["/a"]);
  // The null is an answer of its own, a dialog that was closed; it is not the same as a list with
  // nothing left.
  expect(await dialogs.open({ files: false, folders: true })).toBeNull();
  expect(await dialogs.open({ files: true, folders: true })).toEqual(["/b", "/c"]);
  expect(await dialogs.save({})).toBe("/d.txt");
  expect(await dialogs.message(question)).toBe(0);
  // With two buttons 7 is no valid index. The answer is used up all the same, as the empty list
  // below shows.
  await expect(dialogs.message(question)).rejects.toThrow("Yes, No");
  expect(shown).toEqual([]);
  expect(JSON.parse(readFileSync(file, "utf8")).dialogs.message).toEqual([]);
  expect(channelScript("some:channel")).toEqual({ delayMs: 5 });
  // Names that each object inherits do not count as planned channels.
  expect(channelScript("toString")).toBeNull();

  // The page of this test goes away without an answer, which stands for the way out.
  expect(await dialogs.message(question)).toBe(1);
  expect(shown).toHaveLength(1);
});
