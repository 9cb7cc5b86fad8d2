/* Lines to write on, as people type them. Below a question stand several, for one answer. */
import type { Element } from "@xmldom/xmldom";
import { beside, type Side } from "../word/captions.ts";
import { leaveOut } from "./empty-lines.ts";
import { textOfParagraph } from "./paragraphs.ts";
import { isBlank } from "./room-for-answers.ts";

/** Word makes one sign of three dots, and a Chinese line is as wide as two. */
const BLANKS = "(?:[_＿]{2,}|＿|[.…]{2,}|…)";
/**
 * A line to write on, as people type it. A mark or a blank may divide that of a date, a time or a long number, and the
 * year may have begun: `__.__.20__`.
 */
export const TYPED_LINE = new RegExp(
  `\\p{Nd}{0,2}${BLANKS} ?年 ?${BLANKS} ?月(?: ?${BLANKS} ?日)?|${BLANKS}(?:(?: ?[/–-] ?|[ .,:])(?:\\p{Nd}\\p{Nd})?${BLANKS})*`,
  "gu",
);
/** Shorter ones are pauses, or letters left out, unless a line stands beside them: "____年级（__）班". */
export const isLine = (text: string) =>
  /(?:_.*){3}|(?:\..*){8}/su.test(text.replaceAll("…", "...").replaceAll("＿", "__"));
export const hasTypedLine = (text: string) => text.match(TYPED_LINE)?.some(isLine) ?? false;

export const isLineAlone = (text: string): boolean =>
  hasTypedLine(text) && !text.trim().replace(TYPED_LINE, "");

const textOf = (block: Element | null): string => (block?.localName === "p" ? textOfParagraph(block) : "");

/** Whether it is one more of the lines right above, which are all alike. */
export function continuesLine(paragraph: Element): boolean {
  const text = textOfParagraph(paragraph);
  return isLineAlone(text) && textOf(beside(paragraph, "previousSibling")) === text;
}

/** The answer stands in place of the first `line`, and of the others too. */
export function takeOtherLines(answer: Element, line = ""): void {
  if (!isLineAlone(line)) return;
  for (let next = beside(answer, "nextSibling"); textOf(next) === line; ) {
    const other = next as Element;
    next = beside(other, "nextSibling");
    leaveOut(other);
  }
}

/** The words above a line that has none of its own. Empty where these have a line or a place themselves. */
export function questionAbove(line: Element): string {
  if (!isLineAlone(textOfParagraph(line))) return "";
  const text = nextText(line, "previousSibling");
  return hasTypedLine(text) || text.includes("{{") ? "" : text;
}

export const hasLineBelow = (question: Element): boolean => isLineAlone(nextText(question, "nextSibling"));

function nextText(from: Element, side: Side): string {
  let next = beside(from, side);
  while (next && isBlank(next)) next = beside(next, side);
  return textOf(next);
}
