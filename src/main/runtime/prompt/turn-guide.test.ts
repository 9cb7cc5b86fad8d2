/*
 * Checks against a real folder when a guide is kept in a file with only its mark returned, and
 * when the full text comes back.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { TURN_GUIDE_MARK as MARK } from "../../../shared/engine-plugins/index.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { bindRuntimePaths, removeEngineSessionFiles, turnGuides } from "../../config/index.ts";
import { keepTurnGuide } from "./turn-guide.ts";

it("keeps the latest guide for the engine, and sends it whole where that is not possible", () => {
  const userData = folderForTest();
  bindRuntimePaths({ userData, home: userData, documents: userData });
  const file = path.join(turnGuides.folder, "ses_1.md");

  // The second guide differs from the first, so the file has to be overwritten, and its Chinese
  // text has to survive the UTF-8 round trip.
  for (const guide of ["Be brief.", "Be brief. 用中文。"]) {
    expect(keepTurnGuide("ses_1", guide)).toBe(MARK);
    expect(readFileSync(file, "utf8")).toBe(guide);
  }
  removeEngineSessionFiles(["ses_1", "../ses_1"]);
  expect(() => readFileSync(file)).toThrow("ENOENT");

  expect(keepTurnGuide("../ses_1", "Be brief.")).toBe("Be brief.");
  // A folder with something in it, under the guide's own name, can be neither read as text nor
  // replaced by a file.
  mkdirSync(file);
  writeFileSync(path.join(file, "in the way"), "");
  expect(keepTurnGuide("ses_1", "Be brief.")).toBe("Be brief.");
});
