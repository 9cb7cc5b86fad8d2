/*
 * Runs small edits on a six-row table and checks which rows `runsBetween` finds moved and which
 * span `placesChanged` then reports. Each case edits row by row, returning none, one or several
 * rows for each.
 */
import { expect, test } from "vitest";
import { type Lines, placesChanged, runsBetween } from "./moved-lines.ts";

/** Rows of cells, which stand between bars. */
const linesOf = (rows: readonly string[]): Lines =>
  new Map(
    rows.flatMap((row, index) => {
      const cells = row.split("|").flatMap((text, place) => (text ? [[place, text] as const] : []));
      // An empty row gets no entry, yet those below keep their numbers.
      return cells.length > 0 ? [[index + 1, new Map(cells)] as const] : [];
    }),
  );

const ROOMS = [
  "No|Room|Use|Floor",
  "1|101|Office|",
  "2|102|Lab|oak",
  "3|103|Office|",
  "4|104|Lab|",
  "|||end",
];

test.each<[what: string, now: (row: string, index: number) => string[], moved: string[], changed: string]>([
  ["nothing", (row) => [row], [], ""],
  [
    "a value, and a remark put elsewhere",
    (row) => [row.replace("oak", "").replace("104|Lab|", "104|Lab|oak")],
    [],
    "",
  ],
  ["a row put in", (row, index) => (index === 2 ? ["9|109|Store|", row] : [row]), ["3-6 +1"], "3-99"],
  [
    "a row put in, the one below it changed, and all counted anew",
    (row, index) => {
      const counted = row.replace(/^\d/, (count) => `${Number(count) + (index > 1 ? 1 : 0)}`);
      // Only "oak" and "end" still tell rows 3 and 6 apart; rows 4 and 5, changed by the count, go
      // along between them.
      return index === 2 ? ["2|109|Store|", counted.replace("Lab", "Hall")] : [counted];
    },
    ["3-6 +1"],
    "3-99",
  ],
  ["a row taken out", (row, index) => (index === 1 ? [] : [row]), ["3-6 -1"], "2-99"],
  ["rows added", (row, index) => (index === 5 ? [row, "5|105|Hall|", "6|106|Hall|"] : [row]), [], ""],
])("where the rows of a sheet stand after %s", (_what, now, moved, changed) => {
  const runs = runsBetween(linesOf(ROOMS), linesOf(ROOMS.flatMap(now)));
  const told = runs.flatMap(({ from, to, by }) => (by ? `${from}-${to} ${by > 0 ? "+" : ""}${by}` : []));
  expect(told).toEqual(moved);
  // With rows 1-2 unmoved and 3-6 moved, the span opens at 3 and runs to the given last row, 99.
  expect(
    placesChanged(runs, 99)
      .map((span) => span.join("-"))
      .join(),
  ).toBe(changed);
});
