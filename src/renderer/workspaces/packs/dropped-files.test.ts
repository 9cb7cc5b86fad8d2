/*
 * Sends one drop of nine files through routeDroppedFiles with stubbed dependencies, and records
 * imports and attachments in one shared list, so that both the outcome and the order can be
 * checked.
 */
import { expect, test, vi } from "vitest";
import { routeDroppedFiles } from "./dropped-files.ts";
import type { PackReviewDecision, RecognizedPack } from "./review.ts";

test("a drop is sorted file by file, and nothing that fails loses the others", async () => {
  // The rejected import of failing.zip is logged by the router; the mock keeps that out of the
  // test's output.
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const decisions: Record<string, PackReviewDecision> = {
    "failing.zip": { action: "import", selectedAutomationIndexes: [] },
    "wanted.zip": { action: "import", selectedAutomationIndexes: [1] },
    "attached.zip": { action: "attach" },
    "closed.zip": { action: "cancel" },
  };
  // Only the last four names, the keys of decisions, count as recognised packs.
  const names = ["pathless", "notes.txt", "card.PNG", "data.json", "unreadable", ...Object.keys(decisions)];
  const done: unknown[] = [];
  const unless = <Value>(fails: boolean, value: Value) =>
    fails ? Promise.reject(new Error("no")) : Promise.resolve(value);

  await routeDroppedFiles(
    names.map((name) => new File([], name)),
    {
      resolvePath: async ({ name }) => (name === "pathless" ? "" : name),
      previewCharacterSource: (path) => unless(path === "data.json", true),
      inspectPath: (filePath) =>
        unless(filePath === "unreadable", {
          ok: true,
          recognized: filePath in decisions,
          filePath,
        } as RecognizedPack),
      reviewPackage: async ({ filePath }) => decisions[filePath] ?? { action: "cancel" },
      importPackage: (request) =>
        unless(request.filePath === "failing.zip", request).then((made) => done.push(made)),
      attachFiles: async (files) => done.push(files.map(({ name }) => name)),
    },
  );
  // The import stands first because attachFiles runs once, after the loop. card.PNG was taken by
  // the preview and closed.zip was cancelled, so neither appears.
  expect(done).toEqual([
    { filePath: "wanted.zip", selectedAutomationIndexes: [1] },
    ["pathless", "notes.txt", "data.json", "unreadable", "failing.zip", "attached.zip"],
  ]);
});
