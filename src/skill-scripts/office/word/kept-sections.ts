/* A new text gets the pages and headers of the one whose place it takes. */
import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { beginPage } from "../templates/new-pages.ts";
import { nearest } from "../templates/paragraphs.ts";
import type { Manuscript } from "../text/manuscript.ts";
import { childOf, childrenOf, seenIn, styleOf, textOf } from "./blocks.ts";
import { keepLow, takeHeaders } from "./turned-pages.ts";

/** The section that holds most of the text. A title page or an annex may have a page of its own. */
export function mainSection(body: Element): Element | undefined {
  let [most, length, best]: [number, number, Element | undefined] = [-1, 0, undefined];
  for (const block of childrenOf(body)) {
    length += textOf(block).length;
    const section = sectionIn(block);
    if (!section) continue;
    if (length >= most) [most, best] = [length, section];
    length = 0;
  }
  return best;
}

export const sectionIn = (block: Element) =>
  block.localName === "sectPr" ? block : elementsIn(block, "sectPr")[0];

export const hasBreak = (block: Element | null | undefined): boolean =>
  block?.localName === "p" &&
  (elementsIn(block, "pageBreakBefore").length > 0 ||
    elementsIn(block, "br").some((one) => one.getAttribute("w:type") === "page"));

/** A new text that is nothing but a page break, which needs something below it. */
export const isPageBreakAlone = (blocks: Manuscript["blocks"], below: Element | null): boolean =>
  blocks.length > 0 &&
  blocks.every(({ kind }) => kind === "pageBreak") &&
  below !== null &&
  below.localName !== "sectPr";

function breakPageAbove(block: Element): void {
  const mark = elementLike(block, "br");
  mark.setAttribute("w:type", "page");
  block.parentNode?.insertBefore(endOfPage(mark), block);
}

function endOfPage(mark: Element): Element {
  const page = elementLike(mark, "p");
  page.appendChild(elementLike(mark, "r")).appendChild(mark);
  return page;
}

/** A new text that begins or ends with a page break has one there, and none beside that of the old text. */
export function keepBreaks(
  copies: readonly Element[],
  replaced: readonly Element[],
  blocks: Manuscript["blocks"],
  place: Element | null,
): void {
  const [first, last] = [copies[0], copies.at(-1)];
  if (!first || !last) {
    if (!place || !isPageBreakAlone(blocks, place) || hasBreak(place)) return;
    if (place.localName === "p") beginPage(place);
    else breakPageAbove(place);
    return;
  }
  const above = (replaced[0] ?? first).previousSibling as Element | null;
  const below = last.nextSibling as Element | null;
  const endsWithBreak = blocks.at(-1)?.kind === "pageBreak";
  const needsBreak = below !== null && below.localName !== "sectPr" && !hasBreak(below);
  if (blocks[0]?.kind === "pageBreak" && above && hasBreak(above) && !seenIn(above)) {
    // What stood between the old text and the next page stands there again.
    if (needsBreak && !endsWithBreak && !replaced.length) first.parentNode?.insertBefore(above, below);
    else remove(...elementsIn(first, "pageBreakBefore"));
  }
  if (endsWithBreak && needsBreak) breakPageAbove(below);
}

/**
 * The new text stands in the section that most of the old one had. What comes before that, such as a cover and a table of
 * contents, or behind it has other headers and page numbers, and keeps them. Called while the old text is still there.
 */
export function keepSections(
  body: Element,
  section: Element,
  { replaced, copies, hasFront }: Record<"replaced" | "copies", readonly Element[]> & { hasFront: boolean },
): void {
  const sections = elementsIn(body, "sectPr");
  const breaks = replaced.filter((block) => elementsIn(block, "sectPr").length);
  if (!breaks.length) return;
  const breakOf = (one: Element) => breaks.find((block) => elementsIn(block, "sectPr").includes(one));
  const kept = childrenOf(body).filter((block) => !replaced.includes(block));
  const hasText = (from: number, to?: number) => kept.slice(from, to).some((block) => seenIn(block));
  const starts = new Map<Element, Element>();
  let from = 0;
  for (const one of hasFront ? sections.slice(0, sections.indexOf(section)) : []) {
    const end = breakOf(one);
    const start = end && startBehind(end, replaced, copies);
    const to = start ? kept.indexOf(start) : 0;
    if (!start || !hasText(from, to)) continue;
    starts.set(start, one);
    from = to;
  }
  const last = childOf(body, "sectPr");
  const behind = copies.at(-1)?.nextSibling ?? null;
  const isBehind = last !== section && hasText(kept.indexOf(copies.at(-1) as Element) + 1);
  for (const one of new Set([...starts.values(), section, ...(isBehind && last ? [last] : [])]))
    takeHeaders(one, sections.slice(0, sections.indexOf(one)));
  // It would go on where the section before it ended.
  if (!starts.size && sections[0] !== section)
    remove(...childrenOf(section).filter(({ localName }) => localName === "type"));
  for (const [start, one] of starts) {
    // That of a table of contents which fills its page would begin another one.
    const contents = start.previousSibling as Element | null;
    const last = contents?.localName === "sdt" && elementsIn(contents, "p").at(-1);
    if (last && !seenIn(last) && !nearest(last, ["tbl"])) keepLow(last);
    body.insertBefore(endOfSection(one), start);
  }
  if (last === section) return;
  if (isBehind) body.insertBefore(endOfSection(section), behind);
  else if (last) body.replaceChild(section, last);
  else body.appendChild(section);
}

/** Where the new text has what stood behind the end of a section: the same words, or a heading like that. */
function startBehind(
  end: Element,
  replaced: readonly Element[],
  copies: readonly Element[],
): Element | undefined {
  const old = replaced.slice(replaced.indexOf(end) + 1).find((block) => textOf(block).trim());
  if (!old) return copies[0];
  const bare = (block: Element) => textOf(block).replace(/\s/g, "");
  return (
    copies.find((copy) => bare(copy) === bare(old)) ??
    copies.find((copy) => styleOf(old) && styleOf(copy) === styleOf(old))
  );
}

/** The page break behind the words of a line. */
export const breakAtEnd = (line: Element): Element | undefined => {
  const last = elementsIn(line, "r").findLast((run) =>
    childrenOf(run).some(({ localName }) => localName !== "rPr"),
  );
  const mark = last && childrenOf(last).at(-1);
  return mark?.localName === "br" && mark.getAttribute("w:type") === "page" ? mark : undefined;
};

/** Between the last line of a section or a page and that end, for what is to stand there. Answers the end. */
export function partFromEnd(line: Element): Element {
  const section = sectionIn(line);
  const end = section ? endOfSection(section) : endOfPage(breakAtEnd(line) as Element);
  return line.parentNode?.insertBefore(end, line.nextSibling) as Element;
}

function endOfSection(section: Element): Element {
  const paragraph = elementLike(section, "p");
  keepLow(paragraph).appendChild(section);
  return paragraph;
}
