/*
 * Checks, on real files in a test data folder, that installing the bundled skills copies a built
 * script into a skill that names it, that a later run with `refresh` replaces it, and that a skill
 * of unknown origin gets no copy.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { builtScriptsDir } from "../../config/index.ts";
import { InstalledSkills } from "../installed/index.ts";
import { installedSkillDir } from "../manifest/index.ts";
import { ensureBundledPresent } from "./built-in.ts";
import { placeBuiltScripts } from "./built-scripts.ts";

vi.mock("../../config/bundles.ts", async (original) => ({
  ...(await original<object>()),
  builtScriptsDir: () => path.join(process.env.TOVIX_USER_DATA_DIR ?? "", "built"),
}));

test("a skill of ours gets its built scripts, and new ones at the next start; a stranger's gets none", () => {
  const folder = dataFolderForTest();
  mkdirSync(builtScriptsDir());
  const script = path.join("scripts", "websearch.cjs");
  // The builds differ in length, 5 bytes against 6, so the second is copied whatever the
  // timestamps say.
  for (const [build, refresh] of [
    ["first", false],
    ["second", true],
  ] as const) {
    writeFileSync(path.join(builtScriptsDir(), "websearch.cjs"), build);
    ensureBundledPresent(new InstalledSkills(), { refresh });
    expect(readFileSync(path.join(installedSkillDir("websearch"), script), "utf8")).toBe(build);
  }
  // The script exists and a placeholder names it, so only the id keeps it out.
  placeBuiltScripts(
    { schemaVersion: 1, id: "stranger", placeholders: { "{{S}}": "scripts/websearch.cjs" } },
    folder,
  );
  expect(existsSync(path.join(folder, script))).toBe(false);
});
