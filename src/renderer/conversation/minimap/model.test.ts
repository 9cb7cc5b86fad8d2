/*
 * Checks the minimap's pure model without a page: which ribs a list of questions yields, and which
 * rib a scroll position makes active.
 */
import { expect, test } from "vitest";
import { buildMinimapModel, computeActiveIndex } from "./model.ts";

test("ribs stand for questions, and a last one for the end", () => {
  const entries = buildMinimapModel([{ label: `a \n b ${"x".repeat(200)}`, turnId: "1" }], "Latest");
  expect(entries.map(({ kind }) => kind)).toEqual(["prompt", "terminus"]);
  expect(buildMinimapModel([], "Latest")).toEqual([]);
  const label = entries[0]?.label ?? "";
  expect([label.length, label.slice(0, 4), label.at(-1)]).toEqual([90, "a b ", "…"]);
});

test("the rib of the question that is being read", () => {
  const offsets = [0, 0, 500, 900, 2000];
  const active = (scrollTop: number) => computeActiveIndex(scrollTop, 400, 2000, offsets);
  // The reading line lies a quarter of the viewport down, so 400 gives 500 and just reaches the
  // third rib; 1598 is within two pixels of the end, which picks the last.
  expect([0, 399, 400, 1000, 1598].map(active)).toEqual([1, 1, 2, 3, 4]);
  expect(computeActiveIndex(0, 400, 2000, [])).toBe(-1);
  expect(computeActiveIndex(0, 400, 2000, [700, 900])).toBe(0);
});
