/*
 * Checks the import rules on invented paths, so no real source file needs to exist. The table
 * gives `refuseImport` one importer and one target per row, and the second test gives
 * `findCircles` small hand-made graphs, in which each file maps to the files it imports.
 */
import { expect, test } from "vitest";
import { findCircles, refuseImport } from "./check-layers.mjs";

test.each([
  ["main/turn/a", "main/store/index", true],
  ["main/schedules/a", "main/turn/index", true],
  ["main/turn/a", "main/schedules/index", false],
  ["main/store/a", "main/turn/index", false],
  ["main/turn/a", "main/conversation/index", false],
  ["main/turn/a", "main/store/db/index", false],
  ["main/turn/a", "main/base/files", false],
  ["main/turn/a", "shared/turn/timeline", false],
  ["main/turn/a", "main/turn/testing/a", false],
  ["main/turn/a.test", "main/store/db/db", true],
  ["main/mcp/mail/a", "main/mail/index", true],
  ["main/mcp/mail/a", "main/runtime/index", false],
  ["main/app/main", "shell/page/index", false],
  ["renderer/base/a", "main/base/index", false],
  ["renderer/conversation/a", "renderer/composer/index", false],
  ["renderer/conversation/a", "renderer/live-turn/store/index", false],
  ["shell/index", "main/base/index", false],
  ["local-service/a", "main/base/index", true],
  ["local-service/a", "main/store/index", false],
  ["engine-plugins/a/index", "main/base/index", false],
  ["unknown/a", "shared/turn/index", false],
])("%s may import %s, even for a type: %s", (from, to, allowed) => {
  // A null answer means that the import is allowed. The first row becomes `src/main/turn/a.ts`
  // importing `src/main/store/index.ts`: turn lies on a higher floor than store, so null is
  // expected.
  expect(refuseImport(`src/${from}.ts`, `src/${to}.ts`, true) === null).toBe(allowed);
});

test("files that import each other in a circle are found, type imports aside", () => {
  const graph = (typeOnly: boolean) =>
    new Map([
      ["a", [{ to: "b", typeOnly: false }]],
      ["b", [{ to: "a", typeOnly }]],
    ]);
  // The path closes by naming its first file again.
  expect(findCircles(graph(false))).toEqual([["a", "b", "a"]]);
  expect(findCircles(graph(true))).toEqual([]);
});
