/*
 * Checks that a broken settings file and unknown names all end at the default engine. The module
 * remembers what it read, so it is imported afresh, after the file is in place.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";

let folder = "";

beforeEach(() => {
  folder = dataFolderForTest();
  vi.resetModules();
  vi.stubEnv("TOVIX_ENGINE", "");
});

test("whatever is stored, asked for or chosen, the engine is one that exists", async () => {
  const file = path.join(folder, "engine-settings.json");
  writeFileSync(file, "{broken");
  const { getEngine, listEnginesPublic, setEngine } = await import("./engine-choice.ts");
  expect(getEngine()).toBe("opencode");
  expect(listEnginesPublic().envOverride).toBeNull();
  expect(setEngine("other")).toEqual({ ok: true, engine: "opencode" });
  expect(readFileSync(file, "utf8")).toBe('{\n  "engine": "opencode"\n}');
  vi.stubEnv("TOVIX_ENGINE", "other");
  expect(listEnginesPublic()).toMatchObject({ engine: "opencode", envOverride: "opencode" });
  // The data folder is now itself a file, so nothing can be stored below it, though the name is
  // valid.
  vi.stubEnv("TOVIX_USER_DATA_DIR", file);
  expect(() => setEngine(" OpenCode ")).toThrow("cannot be written");
});
