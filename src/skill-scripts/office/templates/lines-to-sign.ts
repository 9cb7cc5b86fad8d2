/* Whoever makes a contract ready for signing adds the lines for that below its last clause. They are no clauses. */
import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import type { ClauseNumbers } from "../word/clause-numbers.ts";
import { indentOf, spacingOf } from "../word/dressed-paragraphs.ts";
import { numberIn } from "./clauses.ts";
import { isSentence } from "./models-of-lines.ts";
import { hasHeading } from "./new-headings.ts";
import { textOfParagraph } from "./paragraphs.ts";

const ROOM = /[_.…]{4,}/;
/** In twentieths of a point. */
const ROOM_ABOVE = "360";
const isClause = (line: string) => isSentence(line) && !/[_.…]{4,}\s*$/.test(line);

/** What the answer says of each, in place of the paragraph that it looks like. */
export const NO_CLAUSE = "(below the last clause, with the lines to write on, without a number)";
const MAY_LEAD_IN =
  "(a clause with its own number. If it only leads to the lines to write on, end it with a colon, and it has none)";

export function isLastInList(paragraph: Element, clauses: ClauseNumbers): boolean {
  const list = clauses.get(paragraph)?.list;
  return [...clauses].findLast(([, one]) => one.list === list)?.[0] === paragraph;
}

/**
 * Of the new `lines` below the last clause, those at the end that have room to write on, in a list whose entries have none, each with what
 * the answer says of it. A sentence right above them may be a clause or lead to them: a heading of their own tells, or else the caller.
 */
export function linesToSign(
  lines: readonly string[],
  last: Element,
  clauses: ClauseNumbers,
): ReadonlyMap<string, string> {
  const list = clauses.get(last)?.list;
  const isToFillIn = [...clauses].some(([one, own]) => own.list === list && ROOM.test(textOfParagraph(one)));
  const sentence = lines.findLastIndex(isClause);
  const end = lines.slice(sentence + 1).filter((line) => !hasHeading(line));
  if (!isClause(textOfParagraph(last)) || isToFillIn || !end.some((line) => ROOM.test(line)))
    return new Map();
  const told = new Map(end.map((line) => [line, NO_CLAUSE]));
  const above = lines[sentence];
  if (above && !hasHeading(above))
    told.set(above, hasHeading(lines[sentence - 1] ?? "") ? NO_CLAUSE : MAY_LEAD_IN);
  return told;
}

/** In the letters of the clause above it, at the margin, and with room for a pen. */
export function leaveUncounted(paragraph: Element, isLikeHeading: boolean): void {
  if (isLikeHeading) {
    remove(...elementsIn(paragraph, "pStyle"), ...elementsIn(paragraph, "outlineLvl"));
    for (const run of elementsIn(paragraph, "r")) remove(...elementsIn(run, "rPr"));
  }
  const format = numberIn(paragraph, { list: "0", level: 0 });
  spacingOf(format).setAttribute("w:before", ROOM_ABOVE);
  const indent = indentOf(format);
  for (const side of ["left", "hanging"]) indent.setAttribute(`w:${side}`, "0");
  remove(...elementsIn(format, "contextualSpacing"));
  const spaced = elementLike(format, "contextualSpacing");
  spaced.setAttribute("w:val", "0");
  format.insertBefore(spaced, indent.nextSibling);
}
