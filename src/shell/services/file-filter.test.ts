/*
 * Pins when a file name counts as fitting a filter, and how its ending is added or swapped.
 */
import { expect, test } from "vitest";
import { fitsFilter, switchEnding, withEnding } from "./file-filter.ts";

const sheets = { name: "Sheets", extensions: ["xlsx", "xls"] };
const archives = { name: "Archives", extensions: ["tar.gz"] };
const all = { name: "All", extensions: ["*"] };

test("a name is saved with an ending of its filter", () => {
  expect([fitsFilter("A.XLS", sheets), fitsFilter("xls", sheets), fitsFilter("a", all)]).toEqual([
    true,
    false,
    true,
  ]);
  // Trimming comes first; ".2" is no ending of the filter, so the first one is appended whole.
  expect(withEnding(" v1.2 ", sheets)).toBe("v1.2.xlsx");
  expect(withEnding("a.XLS", sheets)).toBe("a.XLS");
  expect(withEnding("a", all)).toBe("a");
  expect(withEnding(" ", sheets)).toBe("");
});

test("another file type changes the ending, not the name", () => {
  expect(switchEnding("report.xls", sheets, archives)).toBe("report.tar.gz");
  // ".v2" did not come from the old filter, so nothing is cut off.
  expect(switchEnding("report.v2", sheets, archives)).toBe("report.v2");
  expect(switchEnding("report.xls", sheets, all)).toBe("report.xls");
});
