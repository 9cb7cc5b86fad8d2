import { expect, test } from "vitest";
import { type Block, manuscriptOf, type Span, wordsOf } from "./manuscript.ts";

const marked = ({ text, bold, italic }: Span) => (bold || italic ? `«${text}»` : text);
const shown = (block: Block) => ("spans" in block ? block.spans.map(marked).join("") : wordsOf(block));

test.each([
  ["姓名：______，（____）的____是（__）和“__”，____是____。\n日期：__/__/____ 时间：__:__"],
  ['She (____) it, and ____\'s “___” is "__" or 3+__=5，__-2=1. عاصمة مصر (____) و____.'],
  ["日期：__年__月__日　得分：__\n__是最大的两位数，最小的三位数是__。（_）班的_。"],
  ["答案是**____**，*重点*（____），__at and pi__ _so_", "答案是«____»，«重点»（____），__at and pi__ «so»"],
  [`1. 为什么？\n________\n2. ____\n\n> ${"_".repeat(300)}`, `为什么？\n________\n____\n${"_".repeat(72)}`],
  ["| （____）班 | ____ |\n|-|-|\n| “__”和“__” | ________ |", "（____）班\n____\n“__”和“__”\n________"],
])("a document keeps the blanks to fill in of %j", async (written, read = written) => {
  const { blocks } = await manuscriptOf(written, "a.md", ".");
  expect(blocks.map(shown).join("\n")).toBe(read);
});
