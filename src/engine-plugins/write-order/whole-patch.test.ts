/*
 * Runs wholePatch on small patches and compares the full text that comes back. Each case lists
 * only its sections, as patchOf puts the begin and end lines around them. The table holds patches
 * that must come back completed, the next test one that must come back unchanged, and the last one
 * that must end in an error.
 */
import { expect, it } from "vitest";
import { wholePatch } from "./whole-patch.ts";

const patchOf = (...lines: string[]) => ["*** Begin Patch", ...lines, "*** End Patch"].join("\n");

it.each([
  [
    "a change without @@, and blank lines without a sign",
    [
      "*** Update File: a.ts",
      " one",
      "",
      "-two",
      "+2",
      "",
      "*** Update File: b.ts",
      "*** Move to: c.ts",
      "+x",
    ],
    [
      "*** Update File: a.ts",
      "@@",
      " one",
      " ",
      "-two",
      "+2",
      "",
      "*** Update File: b.ts",
      "*** Move to: c.ts",
      "@@",
      "+x",
    ],
  ],
  [
    "a new file whose lines have no sign",
    ["*** Add File: list.md", "@@", "+# List", "", "- one", "  two", "", "*** Delete File: old.md"],
    ["*** Add File: list.md", "@@", "+# List", "+", "+- one", "+  two", "", "*** Delete File: old.md"],
  ],
  [
    "new lines alone, which stand in no file yet, with a blank one between them",
    ["*** Update File: a.md", "@@", "+x", "", "+y", "@@", " one", "", "-two"],
    ["*** Update File: a.md", "@@", "+x", "+", "+y", "@@", " one", " ", "-two"],
  ],
])("completes %s, which the engine would pass over", (_what, given, whole) => {
  expect(wholePatch(patchOf(...given), "/work")).toBe(patchOf(...whole));
});

it("leaves a patch as it is that the engine reads whole", () => {
  // A file deleted and then added is no repeat, as a Delete head is not counted. "+*** Update
  // File" begins no section, because its sign stands before the stars.
  const patch = patchOf(
    ...["*** Delete File: a.ts", "*** Add File: a.ts", "+*** Update File: a.ts", "+", "+end"],
    ...["*** Update File: b.ts", "@@ class B", " one", " ", "-two", "@@", "-three", "*** End of File"],
    ...["*** Add File: c.md", "+one\u2028two"],
    ...["*** Update File: d.ts", "--- a/d.ts", "+++ b/d.ts", "@@", "-one", "+two"],
  );
  expect(wholePatch(patch, "/work")).toBe(patch);
});

it("refuses a patch of which the engine would keep only the last change to a file", () => {
  // Both names resolve to /work/a.ts, and the message quotes the name as the second section writes
  // it.
  const patch = patchOf("*** Update File: a.ts", "@@", "-one", "*** Update File: ./a.ts", "@@", "-two");
  expect(() => wholePatch(patch, "/work")).toThrow("more than one section for ./a.ts");
});
