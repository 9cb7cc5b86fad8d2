/*
 * Splits each marked sentence into its old and new text, and expects the changes found between
 * them to rebuild exactly the same marks.
 */
import { expect, test } from "vitest";
import { differences } from "./differences.ts";

test.each([
  ["[Therefore|So] our pendulum is slow, [whence|so] g = 4π²L/T² = [97.7|9.77] m/s²"],
  ["[اذن|إذن] الزمن الدوري يساوي [٢٠٫١|٢٫٠١] s [و التسارع|والتسارع] g = 4π²L/T² = [97.7|9.77] m/s²"],
  ["Between [3|4] and [5|6] days on [20 cm²|30 m²]"],
  ["[甲|乙]方应于[30|15]日内支付货款，[进程|程序]正在运行。"],
  ["Its [colour|color] is [grey|gray], write to [ann@firm.com|bob@firm.org]"],
  ["[Although it rained, the|The] children played outside[| although it rained]."],
  // Nobody has to compare a figure that only gets blanks.
  ["清洗[| ]15[| ]分钟，反应[| ]12[| ]h，再用[了|]3[| ]次"],
  // Words that both have by chance are no stretch to hold on to.
  [
    "[The tenant shall pay the rent on the first day of each month|Rent is payable by the tenant in advance].",
  ],
])("a reader finds the smallest change that reads well: %s", (marked) => {
  // Text outside the brackets goes into both: "Its [colour|color]" gives "Its colour" and "Its
  // color".
  const [before = "", after = ""] = ["$1", "$2"].map((side) => marked.replace(/\[(.*?)\|(.*?)\]/g, side));
  let [shown, last] = ["", 0];
  for (const { at, removed, added } of differences(before, after)) {
    shown += `${before.slice(last, at)}[${removed}|${added}]`;
    // `at` counts in the old text, so the added words don't move `last`; behind "[| ]" it stays at
    // `at`.
    last = at + removed.length;
  }
  expect(shown + before.slice(last)).toBe(marked);
});
