/* Forms ask in headings and questions, and leave empty lines below them. Elsewhere such a line only sets paragraphs apart. */
import type { Element } from "@xmldom/xmldom";
import { elementsIn } from "../office-package.ts";
import { styleOf } from "../word/captions.ts";
import { textOfParagraph } from "./paragraphs.ts";

export const OTHER_CONTENT = ["drawing", "pict", "object", "sym", "sdt", "tbl", "fldChar", "fldSimple"];

export const isBlank = (block: Element | null | undefined): boolean =>
  block?.localName === "p" &&
  !textOfParagraph(block).trim() &&
  !OTHER_CONTENT.some((name) => elementsIn(block, name).length);

/** In twentieths of a point. A lower line has no room for letters: it only carries a rule, or ends a section. */
const LEAST_HEIGHT = 100;

function isRoom(block: Element | null): boolean {
  const isTooLow = (spacing: Element) =>
    spacing.getAttribute("w:lineRule") === "exact" && Number(spacing.getAttribute("w:line")) < LEAST_HEIGHT;
  return block !== null && isBlank(block) && !elementsIn(block, "spacing").some(isTooLow);
}

function blockBelow({ nextSibling }: Element): Element | null {
  let next = nextSibling;
  while (next && !["p", "tbl", "sdt", "sectPr"].includes(next.localName ?? "")) next = next.nextSibling;
  return next as Element | null;
}

/** The empty lines below a heading whose section has nothing else, as their looks tell. */
export function emptySectionBelow(heading: Element): Element | null {
  const room = blockBelow(heading);
  if (!room || !isRoom(room) || isBlank(heading) || styleOf(heading) === styleOf(room)) return null;
  let next = blockBelow(room);
  while (next && isBlank(next)) next = blockBelow(next);
  const isNextHeading = next?.localName === "p" && styleOf(next) !== styleOf(room);
  return !next || next.localName === "sectPr" || isNextHeading ? room : null;
}

/** What may be the place of an answer. */
export function roomBelow(line: Element): Element | null {
  const room = blockBelow(line);
  const asks = /[?？؟]/.test(textOfParagraph(line)) && isRoom(room);
  return asks ? room : emptySectionBelow(line);
}
