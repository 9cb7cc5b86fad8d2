/*
 * Tests the search for old bundles on a made-up folder listing, and the whole offer on real
 * folders with faked dialogs and a faked Trash. The second test depends on the order of its calls,
 * because each one reads the answer that an earlier one stored.
 */
import { mkdirSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MessageDialogOptions } from "../../shell/types.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import {
  detectLegacyMacInstalls,
  legacyMacSignature,
  maybeHealLegacyInstallsMac,
} from "./legacy-installs-mac.ts";

let folder = "";
const applications = () => path.join(folder, "Applications");

beforeEach(() => {
  folder = dataFolderForTest();
  vi.stubEnv("TOVIX_HOME", folder);
  vi.stubEnv("TOVIX_LEGACY_INSTALL_HEAL", "");
  // The offer ends at once on any other platform, so the tests pretend to run on macOS.
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
});
afterEach(() => {
  vi.restoreAllMocks();
});

test("finds bundles of former names, never the running one", () => {
  const entries: Record<string, string[]> = {
    "/Applications": ["青岚.app", "tovix-desktop.app", "TOVIX-DESKTOP.app", "Other.app"],
    "/Users/a/Applications": ["青岚.app"],
  };
  const find = (currentBundlePath: string) =>
    detectLegacyMacInstalls({
      // Gives undefined for `/missing`, which must count as an empty folder.
      listDir: (name) => entries[name],
      currentBundlePath,
      applicationsDirs: ["/Applications", "/missing", "/Users/a/Applications"],
    });
  // The trailing slash of the running bundle is ignored, the upper-case name doesn't match, and
  // the same bundle name in another folder is still found.
  expect(find("/Applications/青岚.app/").map((finding) => finding.bundlePath)).toEqual([
    "/Applications/tovix-desktop.app",
    "/Users/a/Applications/青岚.app",
  ]);
  expect(legacyMacSignature(find(""))).toBe(legacyMacSignature(find("").reverse()));
});

test("asks once for each set of findings and tells what could not be moved", async () => {
  const shown: MessageDialogOptions[] = [];
  // Button indexes in order: 1 declines the first offer, 0 accepts the second, and the last 0
  // closes the report.
  const answers = [1, 0, 0];
  const context = {
    getLocale: () => "ar",
    dialogs: {
      message: async (options: MessageDialogOptions) => {
        shown.push(options);
        return answers.shift() ?? 1;
      },
    },
    system: {
      trash: async (bundle: string) => {
        // One bundle refuses to move, so the last run has one success and one failure.
        if (bundle.includes("青岚.app")) throw new Error("in use");
      },
    },
  };
  mkdirSync(path.join(applications(), "青岚.app"), { recursive: true });
  expect(await maybeHealLegacyInstallsMac(context)).toEqual({ checked: true, found: 1, action: "dismissed" });
  expect(await maybeHealLegacyInstallsMac(context)).toEqual({ checked: true, found: 1, skipped: "handled" });

  // A second bundle changes the signature, so the stored refusal no longer applies.
  mkdirSync(path.join(applications(), "tovix-desktop.app"));
  expect(await maybeHealLegacyInstallsMac(context)).toEqual({
    checked: true,
    found: 2,
    action: "healed",
    failed: 1,
  });
  // Two offers and one report; the skipped run showed nothing.
  expect(shown).toHaveLength(3);
  expect(shown[2]).toMatchObject({
    kind: "warning",
    title: "Removed 1; 1 need manual removal",
    detail: `• ${path.join(applications(), "青岚.app")}: in use`,
  });
});
