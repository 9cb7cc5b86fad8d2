import {
  blockDirections,
  GROUPED_DIGITS,
  isMisjudgedByFirstLetter,
} from "../../../shared/text-direction/index.ts";
import { el } from "../../base/index.ts";

const BLOCKS_OF_WORDS = "p, h1, h2, h3, h4, h5, h6, ul, ol, blockquote, .markdown-table";
const KEPT_AS_WRITTEN = "a, code, pre, .katex";
/** For `split`. A sign after another number belongs to a range or a date. Units that stand at the number stay there. */
const SIGNED_NUMBER =
  /(?<=^|[\s\p{Cf}\p{Ps}\p{Pi}\p{Sm}:،/])(?<![\p{N}\p{Sc}%٪°)]\p{Zs})([-−+]\p{Sc}?\d(?:[\d.,]*\d)?(?:\/?[\p{Sc}\p{sc=Latin}\d%٪°²³])*)/u;

/** Turns the blocks that are written in another script than their answer, as a translation is. */
export function turnBlocks(tree: DocumentFragment, host: HTMLElement): void {
  const around = host.dir === "rtl" ? "rtl" : "ltr";
  const blocks = [...tree.children].filter((block) => block.matches(BLOCKS_OF_WORDS));
  const directions = blockDirections(
    around,
    blocks.map((block) => block.textContent),
  );
  for (const [index, block] of blocks.entries()) {
    const direction = directions[index] ?? around;
    if (direction !== around && !block.hasAttribute("dir")) block.setAttribute("dir", direction);
  }
}

/**
 * In a text from the right, the stop of a foreign line would go to its front, and a unit before its figure. Such a line
 * keeps its order, on the side where the others begin.
 */
export function keepForeignLinesInOrder(tree: DocumentFragment, host: HTMLElement): void {
  if (host.dir !== "rtl" && !tree.querySelector('[dir="rtl"]')) return;
  for (const line of tree.querySelectorAll<HTMLElement>("td, th, li, p, h1, h2, h3, h4, h5, h6")) {
    const isFromRight = (line.closest("[dir]")?.getAttribute("dir") ?? host.dir) === "rtl";
    if (!isFromRight || !/^(?!.*[\p{sc=Arabic}\p{sc=Hebrew}]).*\p{L}/su.test(line.textContent)) continue;
    if (line.querySelector(":is(p, ul, ol, pre, table, input, .katex)")) continue;
    const kept = el("bdi", "", { dir: "ltr" });
    kept.append(...line.childNodes);
    line.append(kept);
  }
}

/** In a text from the right, the groups of a telephone number would change places, and a minus would follow its number. */
export function keepNumbersInOrder(tree: DocumentFragment, host: HTMLElement): void {
  const isFromRight = ({ parentElement }: Text) =>
    (parentElement?.closest("[dir]")?.getAttribute("dir") ?? host.dir) === "rtl";
  const texts = document.createTreeWalker(tree, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  for (let node = texts.nextNode(); node; node = texts.nextNode())
    if (
      node instanceof Text &&
      /\p{Nd}{2}|[-−+]\p{Sc}?\d|\p{Nd}[-/]\p{sc=Latin}/u.test(node.data) &&
      isFromRight(node) &&
      !node.parentElement?.closest(KEPT_AS_WRITTEN)
    )
      found.push(node);
  for (const text of found) {
    const parts = withNumbersInOrder(text.data);
    if (parts.length > 1) text.replaceWith(...parts);
  }
}

const withNumbersInOrder = (text: string): (string | HTMLElement)[] =>
  text
    .split(GROUPED_DIGITS)
    .flatMap((part, index) => (index % 2 ? inOrder(part) : part.split(SIGNED_NUMBER).map(keepEachSecond)));

const keepEachSecond = (part: string, index: number) => (index % 2 ? inOrder(part) : part);

const inOrder = (textContent: string) => el("bdo", "", { dir: "ltr", textContent });

/**
 * Plain text, with its numbers in order, and a mark on each line that runs from the right although its first
 * word does not.
 */
export function directedLines(text: string): (string | HTMLElement)[] {
  if (!/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(text)) return [text];
  return text.split(/(\n+)/).flatMap((line) => {
    const parts = withNumbersInOrder(line);
    if (!isMisjudgedByFirstLetter(line)) return parts;
    const turned = el("bdi", "", { dir: "rtl" });
    turned.append(...parts);
    return [turned];
  });
}
