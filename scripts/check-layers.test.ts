import { expect, test } from "vitest";
import { findCircles, refuseImport } from "./check-layers.mjs";

test("imports go down, never up or sideways", () => {
  const verdict = (from: string, to: string, typeOnly = false) =>
    refuseImport(`src/${from}.ts`, `src/${to}.ts`, typeOnly) === null;
  expect(verdict("main/turn/index", "main/store/db/index")).toBe(true);
  expect(verdict("main/store/db/index", "main/turn/index", true)).toBe(false);
  expect(verdict("main/turn/index", "main/conversation/index")).toBe(false);
  expect(verdict("main/turn/index", "main/pending/web")).toBe(false);
  expect(verdict("renderer/base/a", "main/base/index", true)).toBe(false);
  expect(verdict("renderer/conversation/a", "renderer/composer/index")).toBe(false);
  expect(verdict("shell/index", "main/base/index")).toBe(false);
  expect(verdict("main/app/main", "shell/page/index")).toBe(false);
});

test("files that import each other in a circle are found, type imports aside", () => {
  const graph = (typeOnly: boolean) =>
    new Map([
      ["a", [{ to: "b", typeOnly: false }]],
      ["b", [{ to: "a", typeOnly }]],
    ]);
  expect(findCircles(graph(false))).toEqual([["a", "b", "a"]]);
  expect(findCircles(graph(true))).toEqual([]);
});
