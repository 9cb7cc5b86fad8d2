/*
 * Places the lines of a cell below each other, lets withBrokenWords mark those whose last word
 * goes on, and joins them with withLine. What is tested is whether a blank comes between two
 * lines.
 */
import { expect, test } from "vitest";
import { withBrokenWords } from "./broken-words.ts";
import { withLine } from "./wrapped-cells.ts";

/** Letters are 5 points wide, and Chinese ones 10. */
const widthOf = (text: string) =>
  [...text].reduce((sum, sign) => sum + (/\p{sc=Han}/u.test(sign) ? 10 : 5), 0);

/** The last cell, below one that shows how wide their column is. */
function lastCell(...lines: string[]): string {
  // The first sample has ten Chinese letters, so it ends at 10 + 100 = 110. With 0.7 of font size
  // 10 as tolerance, a line must end beyond 103 to count as full: "房间A" ends at 35 and stays
  // apart.
  const pieces = ["退货水彩纸一本马克笔", "替换笔尖", ...lines].map((text, index) => {
    const y = 20 * index;
    const placed = { text, left: 10, right: 10 + widthOf(text), y, lastY: y, lineCount: 1, fontSize: 10 };
    return { placed, endsLine: true };
  });
  // The two samples only show the column's width and are dropped before joining.
  return withBrokenWords(pieces)
    .slice(2)
    .map(({ placed }) => placed)
    .reduce(withLine).text;
}

test.each([
  ["a code that fills its line", ["稿费绘本内页加急合同Q", "H-2026-07"], "稿费绘本内页加急合同QH-2026-07"],
  ["a code behind its hyphen", ["合同 QH-", "2026-11"], "合同 QH-2026-11"],
  ["two texts that were typed below each other", ["房间A", "3人"], "房间A 3人"],
  ["two foreign words", ["稿费绘本内页加急用Go", "Chrome"], "稿费绘本内页加急用Go Chrome"],
  ["a word that may stand alone with its hyphen", ["pre-", "and postnatal"], "pre- and postnatal"],
])("%s: the lines of a cell are joined as they were written", (_, lines, text) => {
  expect(lastCell(...lines)).toBe(text);
});
