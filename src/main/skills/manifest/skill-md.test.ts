/*
 * Checks how `parseFrontmatter` turns the different YAML spellings of one entry into a single line
 * of text. Each case is placed between two plain entries, so it also shows where an entry ends.
 */
import { expect, it } from "vitest";
import { parseFrontmatter } from "./skill-md.ts";

// Pairs of an entry and the description it must give. In the second, `>-` is dropped as a block
// mark, the blank line is filtered out and the two remaining lines are joined by a blank. In the
// last, the indented line looks like a record of its own, so the value becomes empty instead of
// "en: Fills forms".
it.each([
  ["description: Fills forms: all kinds", "Fills forms: all kinds"],
  ["description: >-\n  Fills forms.\n\n  Use it for PDF.", "Fills forms. Use it for PDF."],
  ["description: |\r\n  填写表单。", "填写表单。"],
  ['description: "Fills forms,\n  and checks them"', "Fills forms, and checks them"],
  ["description:\n  Fills forms", "Fills forms"],
  ["description:\n  en: Fills forms", ""],
])("reads %j", (entry, description) => {
  // `license` follows directly, so an entry that took in too many lines would swallow it. The
  // parser starts a new entry at each line that is not indented.
  const { meta } = parseFrontmatter(`---\nname: forms\n${entry}\nlicense: MIT\n---\nText`);
  expect(meta).toEqual({ name: "forms", description, license: "MIT" });
});
