import { forSearch, placesPattern } from "../../shared/values/index.ts";

/**
 * What a person or the agent has said, also on the card of a schedule, and the names of attached files. All else in a
 * conversation is the page's own, or what tools have read.
 */
const SAID =
  ".runtime-user-text, .runtime-attachment-header > strong, .markdown-body, .scheduled-draft-rows [dir=auto]";
const NOT_SAID =
  ".assistant-renderer-block, .assistant-tool-body, .markdown-code-copy, .markdown-folder, .katex-mathml, summary";
const BLOCKS = "p, li, td, th, h1, h2, h3, h4, h5, h6, pre, blockquote, div";

/** Where the words stand on the page, from the top down. Marks within a sentence, as bold ones, part nothing. */
export function rangesOf(list: Element | null, words: string): Range[] {
  const pattern = placesPattern(words.trim());
  if (!list || !pattern) return [];
  const wanted = new RegExp(pattern, "g");
  return [...list.querySelectorAll(SAID)]
    .filter((place) => !place.closest(NOT_SAID) && !place.parentElement?.closest(SAID))
    .flatMap((place) => rangesIn(place, wanted));
}

function rangesIn(place: Element, wanted: RegExp): Range[] {
  const nodes = document.createTreeWalker(place, NodeFilter.SHOW_TEXT);
  const pieces: { readonly node: Text; readonly start: number }[] = [];
  let text = "";
  let block: Element | null = null;
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    const parent = node.parentElement;
    if (!(node instanceof Text) || parent?.closest(NOT_SAID)) continue;
    const own = parent?.closest(BLOCKS) ?? null;
    if (own !== block) text += "\n";
    block = own;
    pieces.push({ node, start: text.length });
    text += forSearch(node.data);
  }
  const ranges: Range[] = [];
  for (const { 0: found, index: at } of text.matchAll(wanted)) {
    const range = document.createRange();
    const [from, to] = [at, at + found.length].map((offset, index) => {
      const piece = pieces.findLast(({ start }) => (index === 0 ? start <= offset : start < offset));
      return piece && { node: piece.node, offset: offset - piece.start };
    });
    if (!from || !to || to.offset > to.node.length) continue;
    range.setStart(from.node, from.offset);
    range.setEnd(to.node, to.offset);
    ranges.push(range);
  }
  return ranges;
}
