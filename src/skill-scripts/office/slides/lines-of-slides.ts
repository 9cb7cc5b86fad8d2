import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { beginParagraph } from "../templates/new-paragraphs.ts";
import { childrenOf, nearest, piecesOf, textOfParagraph } from "../templates/paragraphs.ts";

/**
 * On a slide, each line of a new wording is a paragraph, with the bullet of the one that it goes on from, and a line that has lost
 * all its words goes. `before` has the old texts, and without it the lines stay.
 */
export function settleLines(
  paragraphs: readonly Element[],
  before: ReadonlyMap<Element, string> = new Map(),
): void {
  const isNew = (one: Element) => one.nodeName === "a:p" && textOfParagraph(one) !== before.get(one);
  for (const paragraph of paragraphs.filter(isNew)) {
    for (const piece of piecesOf(paragraph).reverse()) {
      const [first = "", ...others] = (piece.textContent ?? "").split("\n");
      for (const words of others.reverse()) {
        const next = elementLike(piece, "t", words);
        piece.parentNode?.insertBefore(next, piece.nextSibling);
        beginParagraph(next);
      }
      if (others.length) piece.textContent = first;
    }
    const isEmptied = before.get(paragraph)?.trim() && !textOfParagraph(paragraph).trim();
    if (isEmptied && !isNeeded(paragraph)) remove(paragraph);
  }
}

/** A box has one at least, and animations count them. */
function isNeeded(paragraph: Element): boolean {
  const body = paragraph.parentNode as Element;
  const slide = nearest(paragraph, ["sld"]);
  const isAlone = childrenOf(body).filter(({ localName }) => localName === "p").length < 2;
  return isAlone || (slide !== null && elementsIn(slide, "pRg").length > 0);
}
