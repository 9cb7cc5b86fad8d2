/*
 * Lays out columns of made-up words and counts the edges that `paperEdges` finds between them. No
 * picture is read: what decides is which columns share lines and which make rows with their
 * neighbours.
 */
import { expect, test } from "vitest";
import { paperEdges } from "./adjacent-papers.ts";
import type { TextLine } from "./second-reading.ts";

/** Letters are 10 wide and 20 high. */
const wordAt = (text: string, x0: number, y0: number): TextLine => {
  const bbox = { x0, x1: x0 + 10 * text.length, y0, y1: y0 + 20 };
  return { words: [{ text, confidence: 90, bbox }], bbox };
};

/** `lines` are the tops of what stands in the column. */
const column = (text: string, left: number, lines: readonly number[], tilt = 0): TextLine[] =>
  lines.map((top) => wordAt(text, Math.round(left - tilt * top), Math.round(top + tilt * left)));

const every = (distance: number, first = 100, count = 9) =>
  Array.from({ length: count }, (_, index) => first + distance * index);

const receipt = (left: number, lines: readonly number[], tilt = 0) => [
  ...column("Butter", left, lines, tilt),
  ...column("14.20", left + 200, lines, tilt),
];

/**
 * Even rows are wrapped: the first, at 100, has lines at 85 and 115. Both are 15 off the date's
 * line, where 0.2 * 20 = 4 is allowed, so only 4 of the 9 dates share a line.
 */
const wrapped = every(80).flatMap((top, row) => (row % 2 ? [top] : [top - 15, top + 15]));

test.each([
  ["receipts of two shops", 1, [...receipt(0, every(30)), ...receipt(400, every(37, 80))]],
  ["receipts that lie askew", 1, [...receipt(0, every(31), 0.03), ...receipt(400, every(36, 75), -0.03)]],
  ["a list in two halves", 0, [...receipt(0, every(30)), ...receipt(400, every(30, 130, 5))]],
  [
    "a statement whose figures stand beside the middle of a wrapped cell",
    0,
    [...column("1 March", 0, every(80)), ...column("Insurance", 300, wrapped), ...receipt(600, every(80))],
  ],
  [
    "a text in two columns",
    0,
    [...column("x".repeat(30), 0, every(30)), ...column("x".repeat(30), 400, every(34))],
  ],
])("%s", (_, count, lines) => {
  const edges = paperEdges(lines);
  expect(edges).toHaveLength(count);
  // The left amounts end at 250 at most, and the right paper starts at 400 or later. Level ones
  // give (250 + 400) / 2 = 325.
  for (const edge of edges) expect(edge > 250 && edge < 400).toBe(true);
});
