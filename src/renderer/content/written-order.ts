import {
  type Direction,
  directionOfFirstWord,
  withDigitsInOrder,
} from "../../shared/text-direction/index.ts";

/** These go into a worksheet, a program or a search, where a sign that nobody sees makes another word of them. */
export const WITHOUT_SIGNS =
  "td, th, a.markdown-local-file-link, .markdown-source, .assistant-prompt-subject, code:not(.markdown-words > code)";
const LINES = "p, li, h1, h2, h3, h4, h5, h6, pre, br";
const SIGNS = { ltr: "\u200e", rtl: "\u200f" };

/**
 * Writes what keeps the words of a line in order on the page as signs, which stay in the text wherever it is pasted.
 * Answers whether there was anything to write.
 */
export function writeOutOrder(copy: HTMLElement): boolean {
  const all = copy.textContent;
  // A single name or number is in order by itself.
  if (!/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(all) || !/[\p{sc=Latin}\p{Nd}]/u.test(all)) return false;
  for (const mark of copy.querySelectorAll(".runs-rightward, bdo")) {
    const kept = mark.closest(WITHOUT_SIGNS);
    if ((kept && !isInWordsOf(kept, mark)) || isInFileName(mark)) continue;
    mark.replaceWith(mark.textContent ? numberWithSigns(mark) : SIGNS.ltr);
  }
  for (const quotation of copy.querySelectorAll(".is-quoted")) {
    if (quotation.closest(WITHOUT_SIGNS)) continue;
    quotation.prepend("\u202b");
    quotation.append("\u202c\u200e");
  }
  for (const { text, direction } of beginnings(copy))
    if (directionOfFirstWord(text.data) !== direction) text.before(SIGNS[direction]);
  return copy.textContent !== all;
}

/** As it has to be written behind the words before it. */
export function numberWithSigns(kept: Element): string {
  const before = document.createRange();
  before.setStart(kept.closest(`td, th, ${LINES}`) ?? kept.parentNode ?? kept, 0);
  before.setEndBefore(kept);
  return withDigitsInOrder(kept.textContent, `أ${before.toString().replace(/^.*\n/s, "")}`);
}

/** A quantity among Arabic words makes a sentence of a cell, which no formula looks for. A number in groups may be looked for. */
const isInWordsOf = (cell: Element, mark: Element): boolean =>
  cell.matches("td, th") &&
  mark.matches("bdo") &&
  /[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(cell.textContent) &&
  /[\p{L}\p{Sm}%]/u.test(mark.textContent);

/** A command may stand in a plain block, too. */
const isInFileName = (mark: Element): boolean =>
  /[-_/\\]$/.test(mark.previousSibling?.textContent ?? "") ||
  /^\S*\.\p{sc=Latin}/u.test(mark.textContent + (mark.nextSibling?.textContent ?? ""));

/** A plain field goes by the first letter of each line. Those of plain texts do so here, too, but for the marked ones. */
function beginnings(copy: HTMLElement): { text: Text; direction: Direction }[] {
  const found: { text: Text; direction: Direction }[] = [];
  const nodes = document.createTreeWalker(copy, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  for (let isBeginning = true; nodes.nextNode(); ) {
    const node = nodes.currentNode;
    if (node instanceof Element ? node.matches(LINES) : /^\n+$/.test(node.textContent ?? ""))
      isBeginning = true;
    if (!(isBeginning && node instanceof Text && /\p{L}/u.test(node.data))) continue;
    isBeginning = false;
    const direction = node.parentElement?.closest("[dir], pre")?.getAttribute("dir");
    if ((direction === "ltr" || direction === "rtl") && !node.parentElement?.closest(WITHOUT_SIGNS))
      found.push({ text: node, direction });
  }
  return found;
}
