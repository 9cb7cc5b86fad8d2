import { oneLine } from "../../../shared/values/index.ts";
import type { PageElement } from "./page-types.ts";

/** On either side of each part of the article: room for authors, dates and corrections, not for all comments. */
const MAX_DISTANCE = 1000;
const [ELEMENT, TEXT] = [1, 3];
/** They stand within a line. */
const INLINE = new Set(
  "a abbr b bdi bdo cite code data del dfn em font i ins kbd mark q s samp small span strong sub sup time u var wbr".split(
    " ",
  ),
);
const UNSEEN = new Set("head script style template noscript svg select button textarea dialog".split(" "));

interface Block {
  text: string;
  /** Whatever it says leads elsewhere, as in a menu. */
  isLinks: boolean;
}

const isSeen = (element: PageElement): boolean =>
  !UNSEEN.has(element.localName) &&
  !element.hasAttribute("hidden") &&
  element.getAttribute("aria-hidden") !== "true" &&
  element.getAttribute("role") !== "dialog" &&
  !/display:\s*none|visibility:\s*hidden/i.test(element.getAttribute("style") ?? "");

/** The paragraphs that a reader sees, also those that are no elements of their own. */
export function blocksOf(root: PageElement): Block[] {
  let block: Block = { text: "", isLinks: true };
  const blocks = [block];
  const begin = () => {
    block = { text: "", isLinks: true };
    blocks.push(block);
  };
  const read = (element: PageElement, isInLink: boolean) => {
    if (!isSeen(element)) return;
    const isLink = isInLink || element.localName === "a";
    const isOwn = !INLINE.has(element.localName);
    if (isOwn) begin();
    for (const child of element.childNodes) {
      if (child.nodeType === ELEMENT) read(child as PageElement, isLink);
      if (child.nodeType !== TEXT) continue;
      block.text += child.textContent ?? "";
      block.isLinks &&= isLink || !child.textContent?.trim();
    }
    if (isOwn) begin();
  };
  read(root, false);
  return blocks.map(({ text, isLinks }) => ({ text: oneLine(text), isLinks })).filter(({ text }) => text);
}

/**
 * The search for an article leaves out what seems to be no part of it: its authors, its date, even that it was retracted.
 * These are the paragraphs of the page that stood around it.
 */
export function textsAround(article: PageElement, blocks: readonly Block[]): string[] {
  const kept = new Set(blocksOf(article).map(({ text }) => text));
  const near = new Set([...behindArticle(blocks, kept), ...behindArticle(blocks.toReversed(), kept)]);
  return blocks.filter((block) => near.has(block)).map(({ text }) => text);
}

function behindArticle(blocks: readonly Block[], kept: ReadonlySet<string>): Block[] {
  let room = 0;
  return blocks.filter(({ text, isLinks }) => {
    if (kept.has(text)) room = MAX_DISTANCE;
    if (kept.has(text) || isLinks) return false;
    room -= text.length;
    return room >= 0;
  });
}
