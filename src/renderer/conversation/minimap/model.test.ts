import { expect, test } from "vitest";
import { buildMinimapModel, computeActiveIndex, cycleDepth, nextScope } from "./model.ts";

const items = [
  { role: "user", label: `a \n b ${"x".repeat(200)}`, turnId: "1" },
  {
    role: "assistant",
    label: "Answer",
    headings: [
      { level: 1, text: "One" },
      { level: 3, text: "Deep" },
    ],
  },
  { role: "system", label: "no" },
];

test("ribs stand for questions, and for more when it is asked for", () => {
  const kinds = (options = {}) => buildMinimapModel(items, options).map(({ kind }) => kind);
  expect(kinds({ scope: "prompts", terminus: true, depth: 3 })).toEqual(["prompt", "terminus"]);
  expect(kinds({ depth: 2 })).toEqual(["prompt", "response", "heading"]);
  expect(buildMinimapModel([], { terminus: true })).toEqual([]);
  const label = buildMinimapModel(items)[0]?.label ?? "";
  expect([label.length, label.slice(0, 4), label.at(-1)]).toEqual([90, "a b ", "…"]);
  expect([0, 3, "x"].map(cycleDepth)).toEqual([1, 0, 1]);
  expect(["prompts", "all"].map(nextScope)).toEqual(["all", "prompts"]);
});

test("the rib of the question that is being read", () => {
  const offsets = [0, 0, 500, 900, 2000];
  const active = (scrollTop: number) => computeActiveIndex(scrollTop, 400, 2000, offsets);
  expect([0, 399, 400, 1000, 1598].map(active)).toEqual([1, 1, 2, 3, 4]);
  expect(computeActiveIndex(0, 400, 2000, [])).toBe(-1);
  expect(computeActiveIndex(0, 400, 2000, [700, 900])).toBe(0);
});
