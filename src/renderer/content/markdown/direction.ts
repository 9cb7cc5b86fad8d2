import {
  blockDirections,
  type Direction,
  directionOfColumn,
  directionOfFirstWord,
  directionWithin,
  equationFromTheRight,
  isFigure,
  isReadFromRight,
  partsInOrder,
  withArrowsTurned,
} from "../../../shared/text-direction/index.ts";
import {
  el,
  keepNumbersBehindNames,
  keepNumbersOfLineInOrder,
  keepQuotationsOfLine,
  namesInOrder,
  rightwardMark,
} from "../../base/index.ts";

const FIRST_LINE = ":scope > p:first-child";
const BLOCKS_OF_WORDS =
  "p:not(li > :first-child), h1, h2, h3, h4, h5, h6, ul, ol, blockquote, .markdown-table";
const INNER_BLOCKS = `p, pre, hr, table, div, ${BLOCKS_OF_WORDS}`;
const RIGHT_TO_LEFT = /[\p{sc=Arabic}\p{sc=Hebrew}]/u;
const KEPT_AS_WRITTEN = "pre, bdo, .katex";
const NAMES_AND_CODE = `code, .markdown-local-file-link, .markdown-folder, ${KEPT_AS_WRITTEN}`;
const LINES = "td, th, li, p, h1, h2, h3, h4, h5, h6";

/** Turns the blocks that are written in another script than what is around them, as a translation or a draft is. */
export function turnBlocks(tree: DocumentFragment, host: HTMLElement, isGrowing: boolean): void {
  turnBlocksIn(tree, host.dir === "rtl" ? "rtl" : "ltr", isGrowing);
}

function turnBlocksIn(parent: DocumentFragment | Element, around: Direction, isGrowing: boolean): void {
  if (around === "ltr" && !RIGHT_TO_LEFT.test(parent.textContent ?? "")) return;
  const blocks = [...parent.children].filter((block) => block.matches(BLOCKS_OF_WORDS));
  const last = isGrowing ? parent.lastElementChild : null;
  const words = blocks.map((block) => (block === last ? wordsBeforeOpenName(block) : ownWords(block)));
  // Only a paragraph may be an address, whose lines are looked at one by one.
  const asOne = (text: string, index: number) =>
    around === "rtl" && !blocks[index]?.matches("p") ? text.replaceAll("\n", " ") : text;
  const directions = blockDirections(around, words.map(asOne));
  for (const [index, block] of blocks.entries()) {
    const direction = directions[index] ?? around;
    if (direction !== around && !block.hasAttribute("dir")) block.setAttribute("dir", direction);
    if (block.matches("blockquote")) turnBlocksIn(block, direction, block === last);
    if (block.matches("ul, ol"))
      for (const point of block.children)
        turnPoint(point, direction, block === last && point === block.lastElementChild);
  }
}

/** Its first line stays beside its mark, whatever it is written in. */
function turnPoint(point: Element, around: Direction, isGrowing: boolean): void {
  const line = point.querySelector(FIRST_LINE) ?? point;
  const nodes = [...line.childNodes].filter((node) => !(node instanceof HTMLInputElement));
  const end = nodes.findIndex((node) => node instanceof Element && node.matches(INNER_BLOCKS));
  const words = end < 0 ? nodes : nodes.slice(0, end);
  // As in "**Arabic:** …".
  if (words[0] instanceof HTMLElement && /^[^\p{sc=Arabic}\p{sc=Hebrew}]+[:：]$/u.test(words[0].textContent))
    words.shift();
  const turned = el("bdi", "", { dir: "rtl" });
  turned.append(...words.map((node) => node.cloneNode(true)));
  if (around === "ltr" && directionWithin("ltr", ownWords(turned)) === "rtl") {
    words[0]?.before(turned);
    turned.replaceChildren(...words);
  }
  turnBlocksIn(point, around, isGrowing);
}

/** In a table from the left, columns and cells may be written from the right, as a comparison of translations is. */
export function turnCells(tree: DocumentFragment, host: HTMLElement): void {
  for (const table of tree.querySelectorAll("table")) {
    const around = table.closest("[dir]")?.getAttribute("dir") ?? host.dir;
    if (around === "rtl" || !RIGHT_TO_LEFT.test(table.textContent)) continue;
    const rows = [...table.rows].map(({ cells }) => [...cells]);
    for (const index of (rows[0] ?? []).keys()) {
      const cells = rows.flatMap((row) => row[index] ?? []);
      const body = cells.filter(({ tagName }) => tagName === "TD");
      const column = directionOfColumn("ltr", body.map(ownWords));
      for (const cell of cells) {
        const direction = directionWithin(column, ownWords(cell));
        // A heading stands above its column, whatever it is written in.
        if (direction !== column && cell.tagName === "TH") setWithin(cell, direction);
        if ((cell.tagName === "TH" ? column : direction) === "rtl") cell.dir = "rtl";
      }
    }
  }
}

function setWithin(line: Element, dir: Direction): void {
  const kept = el("bdi", "", { dir });
  kept.append(...line.childNodes);
  line.append(kept);
}

/** Without the file that is being named at its end: a list would jump aside until the name is whole. */
function wordsBeforeOpenName(block: Element): string {
  const words = block.cloneNode(true) as Element;
  const folder = [...words.querySelectorAll(":not(a, code) > .markdown-folder")].at(-1);
  if (folder) {
    const rest = document.createRange();
    rest.selectNodeContents(words);
    rest.setStartBefore(folder);
    rest.deleteContents();
  }
  return ownWords(words).replace(/\[[^\]\n]*(?:\](?:\([^)\n]*)?)?\s*$/, "");
}

/** Without code and the names of files, which have a direction of their own wherever they stand. */
function ownWords(block: Element): string {
  const names = "code, .markdown-local-file-link, .markdown-folder";
  if (!block.querySelector(names)) return block.textContent;
  const words = block.cloneNode(true) as Element;
  for (const name of words.querySelectorAll(names)) name.remove();
  return words.textContent;
}

/**
 * In a text from the right, the stop of a foreign line would go to its front, a unit before its figure, and "90–100"
 * would begin with 100. A line without Arabic letters keeps its order, on the side where the others begin.
 */
export function keepForeignLinesInOrder(tree: DocumentFragment, host: HTMLElement): void {
  if (host.dir !== "rtl" && !tree.querySelector('[dir="rtl"]')) return;
  for (const line of tree.querySelectorAll<HTMLElement>(LINES)) {
    const isFromRight = (line.closest("[dir]")?.getAttribute("dir") ?? host.dir) === "rtl";
    const words = ownWords(line);
    // A figure with a sign is kept in order as any other.
    const isMeant =
      (/\p{L}/u.test(words) && !isReadFromRight(words)) ||
      (isFigure(words) && partsInOrder(words).length === 1);
    const isArabic = RIGHT_TO_LEFT.test(words) && directionWithin("rtl", words) === "rtl";
    if (!isFromRight || isArabic || !isMeant) continue;
    if (line.querySelector(":is(p, ul, ol, pre, table, input, .katex)")) continue;
    setWithin(line, "ltr");
  }
}

/** In a path from the left, the names of Arabic folders would change places. */
export function keepPathsInOrder(tree: DocumentFragment): void {
  for (const path of tree.querySelectorAll("a.markdown-local-file-link, :not(pre) > code"))
    for (const node of [...path.childNodes])
      if (node instanceof Text && /^\P{L}*\p{sc=Latin}.*[/\\]/u.test(node.data))
        node.replaceWith(...namesInOrder(node.data));
}

/** In a line from the left, the amounts of two Arabic names would change places, and so would the parts of a quotation. */
export function keepOrderFromLeft(tree: DocumentFragment, host: HTMLElement): void {
  if (!RIGHT_TO_LEFT.test(tree.textContent ?? "")) return;
  for (const line of linesFromLeft(tree, host)) keepQuotationsOfLine(line);
  for (const line of linesFromLeft(tree, host)) keepNumbersBehindNames(line);
}

function linesFromLeft(tree: DocumentFragment, host: HTMLElement): Iterable<Text[]> {
  const lines = new Map<unknown, Text[]>();
  const texts = document.createTreeWalker(tree, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const around = node.parentElement;
    const isFromRight = (around?.closest("[dir]")?.getAttribute("dir") ?? host.dir) === "rtl";
    if (!(node instanceof Text) || isFromRight || around?.closest(NAMES_AND_CODE)) continue;
    const line = around?.closest(LINES) ?? null;
    lines.set(line, [...(lines.get(line) ?? []), node]);
  }
  return lines.values();
}

/**
 * In a text from the right, the groups of a telephone number would change places, and a minus would follow its number. A
 * power may stand in an element of its own.
 */
export function keepNumbersInOrder(tree: DocumentFragment, host: HTMLElement): void {
  const isFromRight = ({ data, parentElement }: Text) =>
    RIGHT_TO_LEFT.test(data) ||
    ((parentElement?.closest("[dir]")?.getAttribute("dir") ?? host.dir) === "rtl" &&
      !parentElement?.closest("a, code"));
  const lines: Text[][] = [];
  let [last, isGoingOn]: [Element | null, boolean] = [null, false];
  const nodes = document.createTreeWalker(tree, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    if (!(node instanceof Text)) {
      isGoingOn &&= !(node instanceof HTMLBRElement);
      continue;
    }
    const block = node.parentElement?.closest(LINES) ?? null;
    const isMeant = isFromRight(node) && !node.parentElement?.closest(KEPT_AS_WRITTEN);
    if (isMeant && isGoingOn && block === last) lines.at(-1)?.push(node);
    else if (isMeant) lines.push([node]);
    [last, isGoingOn] = [block, isMeant];
  }
  for (const line of lines) {
    if (!line.some(({ data }) => /[\p{N}\p{Sm}]|-\p{L}/u.test(data))) continue;
    turnArrows(line, host);
    keepNumbersOfLineInOrder(line);
  }
}

function turnArrows(line: readonly Text[], host: HTMLElement): void {
  const words = line.filter(({ parentElement }) => !parentElement?.closest(NAMES_AND_CODE));
  const direction = words[0]?.parentElement?.closest("[dir]")?.getAttribute("dir") ?? host.dir;
  const turned = withArrowsTurned(
    words.map(({ data }) => data),
    direction === "rtl" ? "rtl" : "ltr",
  );
  for (const [index, text] of words.entries())
    if (text.data !== turned[index]) text.data = turned[index] ?? "";
}

/** As in "$D = 7$ IU/h". In a text from the right, the unit would stand before its figure. */
export function keepUnitsBehindFormulas(tree: DocumentFragment, host: HTMLElement): void {
  for (const formula of tree.querySelectorAll(".markdown-math-inline")) {
    const isFromRight = (formula.closest("[dir]")?.getAttribute("dir") ?? host.dir) === "rtl";
    const behind = formula.nextSibling instanceof Text ? formula.nextSibling.data : "";
    if (isFromRight && /^\s?[%‰°]?\s?\p{sc=Latin}/u.test(behind)) formula.before(rightwardMark());
  }
}

/** Those in Arabic words are set from the left too. */
export function turnEquations(tree: DocumentFragment): void {
  for (const equation of tree.querySelectorAll(".katex-html")) {
    if (!RIGHT_TO_LEFT.test(equation.textContent)) continue;
    const [first, ...others] = equation.children;
    const parts = [...equation.children].flatMap(({ children }) => [...children]);
    // Else two Arabic words with a sign between them would change places.
    for (const part of parts) part.setAttribute("dir", "auto");
    const isTied = equation.querySelector(
      ":scope > * > :is(.mopen, .mclose) > .msupsub, :scope > :not(.katex-base)",
    );
    if (directionOfFirstWord(equation.textContent) === "ltr" || isTied) continue;
    const kindOf = (part: Element) => {
      // "CO₂ ↑" is one formula.
      if (part.matches(".mrel")) return /^[↑↓]$/.test(part.textContent) ? "a" : "<";
      if (RIGHT_TO_LEFT.test(part.textContent)) return "#";
      if (part.matches(".mopen, .mclose")) return part.matches(".mopen") ? "(" : ")";
      return part.matches(".mbin, .mpunct, .mspace, .katex-strut") ? "=" : "a";
    };
    first?.append(...equationFromTheRight(parts, parts.map(kindOf).join("")));
    for (const arrow of equation.querySelectorAll(":scope > * > .x-arrow")) arrow.classList.add("is-turned");
    for (const other of others) other.remove();
  }
}
