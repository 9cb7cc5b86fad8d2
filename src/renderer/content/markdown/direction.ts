import { el } from "../../base/index.ts";

const RIGHT_TO_LEFT = /^[\p{sc=Arabic}\p{sc=Hebrew}]/u;
/** A path or an address counts as one word. */
const WORD = /\p{L}\S*/gu;
/** The beginning decides, so that a growing text does not turn around late. */
const DECIDING_LENGTH = 400;
const FEWEST_WORDS = 3;

const BLOCKS_OF_WORDS = "p, h1, h2, h3, h4, h5, h6, ul, ol, blockquote";

const wordsOf = (text: string): string[] => text.slice(0, DECIDING_LENGTH).match(WORD) ?? [];

/** The browser goes by the first letter alone, and an Arabic sentence may begin with "Excel". */
export function directionOf(text: string): "ltr" | "rtl" {
  const words = wordsOf(text);
  const rightToLeft = words.filter((word) => RIGHT_TO_LEFT.test(word));
  const prevails = rightToLeft[0] === words[0] || 2 * rightToLeft.length >= words.length;
  return rightToLeft.length > 0 && prevails ? "rtl" : "ltr";
}

/** Turns the blocks that are written in another script than their answer, as a translation is. */
export function turnBlocks(tree: DocumentFragment, host: HTMLElement): void {
  for (const block of tree.children) {
    if (!block.matches(BLOCKS_OF_WORDS) || block.hasAttribute("dir")) continue;
    const text = block.textContent;
    const direction = directionOf(text);
    if (direction === host.dir) continue;
    const words = wordsOf(text);
    const isForeign = words.length >= FEWEST_WORDS && !words.some((word) => RIGHT_TO_LEFT.test(word));
    if (direction === "rtl" || isForeign) block.setAttribute("dir", direction);
  }
}

/** Plain text, with a mark on each line that runs from the right although its first word does not. */
export function directedLines(text: string): (string | HTMLElement)[] {
  if (!/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(text)) return [text];
  const isMisjudged = (line: string) =>
    directionOf(line) === "rtl" && !RIGHT_TO_LEFT.test(wordsOf(line)[0] ?? "");
  return text
    .split(/(\n+)/)
    .map((line) => (isMisjudged(line) ? el("bdi", "", { dir: "rtl", textContent: line }) : line));
}
