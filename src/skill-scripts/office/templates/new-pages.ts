/* "<!-- pagebreak -->" above a line of a new wording begins a page with that line, as in the Markdown of a new document. */
import type { Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { SIGNS } from "./differences.ts";
import {
  childOf,
  childrenOf,
  hasOtherThanText,
  linesOfParagraph,
  nearest,
  textOfParagraph,
} from "./paragraphs.ts";
import { type Tracking, trackFormat } from "./tracked-changes.ts";

const PAGE_BREAK = /\s*<!--\s*pagebreak\s*-->\s*/i;
const HEADING = /^#{1,6}\s+/;
const BEFORE = ["pStyle", "keepNext", "keepLines"];

const noPage = (line: string) =>
  refusal(
    "NO_PAGE_BREAK",
    `Nothing was written, since no page can begin ${line ? `with "${line}"` : "without a line below the page break"}. ` +
      "It takes a whole paragraph of a Word file, in no table, or a table or picture with its caption, and the page break above it: " +
      '{ "Signatures": "<!-- pagebreak -->\\nSignatures" }.',
  );

export interface NewPage {
  readonly phrase: string;
  /** With which it begins. */
  readonly line: string;
  /** Those of the wording that stand above it, and those from it on. */
  readonly above: readonly string[];
  readonly below: readonly string[];
}

const linesIn = (text: string) => text.split("\n").filter((line) => line.trim());
const plainLine = (line = "") => line.replace(SIGNS, "").replace(HEADING, "").trim();

/** The wordings without their page breaks, and the pages that these begin. */
export function partPages(changes: Readonly<Record<string, string>>) {
  const pages: NewPage[] = [];
  const plain = Object.entries(changes).map(([phrase, text]) => {
    const [first = "", ...others] = text.split(PAGE_BREAK);
    for (const [index, page] of others.entries()) {
      const line = plainLine(page.split("\n")[0]);
      if (!line) throw noPage("");
      const above = linesIn([first, ...others.slice(0, index)].join("\n"));
      pages.push({ phrase, line, above, below: linesIn(page) });
    }
    return [phrase, [...(first || !others.length ? [first] : []), ...others].join("\n")];
  });
  return { changes: Object.fromEntries(plain) as Record<string, string>, pages };
}

interface Wanted {
  /** Whether a paragraph is new, or had this phrase. */
  readonly isChanged: (paragraph: Element, phrase: string) => boolean;
  /** Whether the phrase names this one among others that may say the same. */
  readonly isNamed: (paragraph: Element, phrase: string) => boolean;
}

/** Of tables and figures, the first blocks are known. */
export function beginPages(
  pages: readonly NewPage[],
  figures: ReadonlyMap<NewPage, Element>,
  paragraphs: readonly Element[],
  { isChanged, isNamed }: Wanted,
  tracking: Tracking | null,
): void {
  const lines = paragraphs
    .filter((one) => nearest(one, ["body"]) && !nearest(one, ["tbl", "txbxContent"]))
    .map((paragraph) => ({ paragraph, text: linesOfParagraph(paragraph).trim() }));
  const filled = lines.filter(({ text }) => text);
  const isBetween = (paragraph: Element, { phrase, above, below }: NewPage) => {
    const place = filled.findIndex((one) => one.paragraph === paragraph);
    const [before = "", behind = ""] = [filled[place - 1]?.text, filled[place + 1]?.text];
    const isBeside = before.endsWith(above.at(-1)?.trim() ?? "") && behind.startsWith(plainLine(below[1]));
    return phrase.includes("\n") && isBeside;
  };
  for (const page of pages) {
    const { phrase, line } = page;
    // Word begins a page with a table whose first line does.
    const figure = figures.get(page);
    const [first] = figure?.localName === "tbl" ? elementsIn(figure, "p") : [figure];
    if (first) {
      trackFormat(first, "pPr", { tracking, change: () => beginPage(first) });
      continue;
    }
    const all = lines.filter(({ paragraph, text }) => text.startsWith(line) && isChanged(paragraph, phrase));
    const whole = all.filter(({ text }) => text === line);
    if (!all.length) throw noPage(line);
    // Others may say the same, and stand beside other lines.
    const named = whole.filter(({ paragraph }) => isNamed(paragraph, phrase));
    const beside = (named.length ? named : whole).filter(({ paragraph }) => isBetween(paragraph, page));
    for (const { paragraph } of [beside, named, whole, all].find((some) => some.length) ?? [])
      trackFormat(paragraph, "pPr", { tracking, change: () => beginPage(paragraph) });
  }
}

export function beginPage(paragraph: Element): void {
  const format = childOf(paragraph, "pPr") ?? elementLike(paragraph, "pPr");
  if (!format.parentNode) paragraph.insertBefore(format, paragraph.firstChild);
  if (childOf(format, "pageBreakBefore")) return;
  const next = childrenOf(format).find(({ localName }) => !BEFORE.includes(localName ?? ""));
  format.insertBefore(elementLike(format, "pageBreakBefore"), next ?? null);
}

const pageBreaksIn = (paragraph: Element) =>
  elementsIn(paragraph, "br").filter((one) => one.getAttribute("w:type") === "page");

/** Behind its words, it begins the page of the next paragraph. */
const isInFront = (mark: Element, paragraph: Element) => {
  const all = elementsIn(paragraph, "*");
  return !all.slice(0, all.indexOf(mark)).some((one) => one.localName === "t" && one.textContent);
};

const ownBreaks = (paragraph: Element) => [
  ...elementsIn(paragraph, "pageBreakBefore").filter((one) => !nearest(one, ["pPrChange"])),
  ...pageBreaksIn(paragraph).filter((one) => isInFront(one, paragraph)),
];

/** A line that only ends a page. */
export const isPageEnd = (block: Element): boolean =>
  block.localName === "p" &&
  pageBreaksIn(block).length > 0 &&
  !elementsIn(block, "sectPr").length &&
  !textOfParagraph(block).trim() &&
  !hasOtherThanText(block);

/**
 * To be called before chapters change places, with the first lines of these, and its answer after that. A page still begins with
 * the second of them, whichever that is now: else the first page could stay empty.
 */
export function watchPageStarts(lines: readonly Element[]): () => void {
  const inOrder = () => {
    const [body] = lines.map(({ parentNode }) => parentNode);
    const blocks = childrenOf(body as Element);
    return lines.toSorted((one, other) => blocks.indexOf(one) - blocks.indexOf(other));
  };
  const before = inOrder().map((line) => ownBreaks(line).length > 0);
  return () => {
    for (const [place, line] of inOrder().entries()) {
      const breaks = ownBreaks(line);
      if (!before[place]) remove(...breaks);
      else if (!breaks.length) beginPage(line);
    }
  };
}
