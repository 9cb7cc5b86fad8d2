/* What is annexed to a signed letter begins a page of its own, under a title like the letter's. */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { blanksBefore } from "../templates/paragraphs.ts";
import { basesIn, childOf, styleOf, textOf, valOf } from "./blocks.ts";
import { isEmptyLine, SENTENCE_END } from "./captions.ts";
import {
  alignmentsIn,
  beginAtMargin,
  indentOf,
  type Look,
  lookOf,
  sizesIn,
  spacingOf,
  wear,
} from "./dressed-paragraphs.ts";
import { isImprint } from "./imprint.ts";
import { hasBreak } from "./kept-sections.ts";
import { isHeading, isRunningText, rightSideIn } from "./look-of-text.ts";
import { ANNEX_TITLE, isNote, namesAnnexes, sideOfTitle } from "./official.ts";
import { twips } from "./styles.ts";

interface Letter {
  /** Those of the old text, and what it has above the new one. */
  readonly old: readonly Element[];
  readonly above: readonly Element[];
  readonly styles: ReadonlyMap<string, string>;
  /** Of its running text. */
  readonly look: Look | null;
  /** Its pages lie across, so that it begins one of its own without a break. */
  readonly isTurned: boolean;
}

const lettersOf = (block: Element) => textOf(block).replace(/\P{L}/gu, "");
const isLine = (block: Element) => block.localName === "p" && textOf(block).trim() !== "";
const sizeOf = (run: Element | undefined) => Number(run && valOf(elementsIn(run, "sz")[0])) || 0;

/** Below the name of who sends the letter, which may be larger still, with the empty lines that follow it. */
function titleOf(
  old: readonly Element[],
  { styles, look }: Letter,
  alignmentOf: (line: Element) => string,
): { line: Element; gap: readonly Element[] } | undefined {
  const isTitle = (line: Element) =>
    styleOf(line) === (styles.get("Title") ?? "Title") ||
    (alignmentOf(line) === "center" && sizeOf(lookOf(line).run) > sizeOf(look?.run));
  const text = old.findIndex((block) => isRunningText([block], look));
  // A short letter has no look of its own.
  const end = text < 0 ? old.findIndex((block) => SENTENCE_END.test(textOf(block))) : text;
  const head = old.slice(0, Math.max(0, end));
  const place = head.findLastIndex((block) => isLine(block) && isTitle(block));
  const line = head[place];
  const below = old.slice(place + 1);
  return (
    line && {
      line,
      gap: below.slice(
        0,
        below.findIndex((block) => !isEmptyLine(block)),
      ),
    }
  );
}

/** The names of annexes stand below each other, behind the colon. */
export async function alignAnnexLists(copies: readonly Element[], form: OfficePackage): Promise<void> {
  const [basesOf, letterSizeOf] = [basesIn(await form.part("word/styles.xml")), await sizesIn(form)];
  for (const list of copies.filter((one) => isLine(one) && namesAnnexes(textOf(one)))) {
    const formats = [list, ...basesOf(styleOf(list))].flatMap((one) => childOf(one, "pPr") ?? []);
    const indents = formats.flatMap((one) => childOf(one, "ind") ?? []);
    const numberOf = (name: string) =>
      Number(indents.find((one) => one.hasAttribute(`w:${name}`))?.getAttribute(`w:${name}`)) || 0;
    const settings = childOf(list, "pPr");
    if (!settings) continue;
    const size = letterSizeOf(list);
    const isSetIn = numberOf("hanging") > 0 || blanksBefore(list) !== "";
    const start = twips(size * (isSetIn ? 2 : numberOf("firstLineChars") / 100)) || numberOf("firstLine");
    beginAtMargin(list);
    const indent = indentOf(settings);
    indent.removeAttribute("w:firstLine");
    indent.setAttribute("w:left", String(start + twips(3 * size)));
    indent.setAttribute("w:hanging", String(twips(3 * size)));
  }
}

/** Centred ones part between words, for which an old title may have left room on both sides. `width` is that of a line in points. */
export async function partTitles(
  titles: readonly Element[],
  form: OfficePackage,
  width: number,
): Promise<void> {
  const [alignmentOf, letterSizeOf] = [await alignmentsIn(form), await sizesIn(form)];
  for (const title of titles) {
    const settings = childOf(title, "pPr");
    if (!settings || alignmentOf(title) !== "center") continue;
    const hasLineEnd = elementsIn(title, "br").length > 0;
    const side = hasLineEnd ? 0 : twips(sideOfTitle(textOf(title), letterSizeOf(title), width));
    const own = childOf(settings, "ind");
    const [left, right] = ["w:left", "w:right"].map((name) => Number(own?.getAttribute(name)) || 0);
    if (left !== right || (!left && !side)) continue;
    beginAtMargin(title);
    const indent = indentOf(settings);
    for (const name of ["left", "right"]) {
      indent.removeAttribute(`w:${name}Chars`);
      indent.setAttribute(`w:${name}`, String(side));
    }
  }
}

/** One that was set by hand may have no space below it. */
function keepOffTable(heading: Element): void {
  const settings = childOf(heading, "pPr");
  const isAboveTable = (heading.nextSibling as Element | null)?.localName === "tbl";
  if (!settings || !isAboveTable || styleOf(heading)) return;
  const spacing = spacingOf(settings);
  if (!(Number(spacing.getAttribute("w:after")) > 0)) spacing.setAttribute("w:after", String(twips(10)));
}

/** Answers the lines that have their look by this: the title of each annex, and the line above it that says what it is. */
export async function setAnnexes(
  copies: readonly Element[],
  form: OfficePackage,
  letter: Letter,
): Promise<ReadonlySet<Element>> {
  const { old, above, styles, look, isTurned } = letter;
  const set = new Set<Element>();
  const alignmentOf = await alignmentsIn(form);
  const isOnRight = await rightSideIn(form);
  const standsRight = (line: Element) => isLine(line) && isOnRight(line) && !SENTENCE_END.test(textOf(line));
  const signatures = new Set(old.filter(standsRight).map(lettersOf));
  const isSignature = (line: Element) => standsRight(line) || signatures.has(lettersOf(line));
  // What is replaced may be another annex.
  const title = titleOf(old, letter, alignmentOf) ?? titleOf(above, letter, alignmentOf);
  const blocks = [...above, ...copies];
  let [isSigned, last]: [boolean, Element | undefined] = [false, undefined];
  for (const [index, block] of blocks.entries()) {
    const isFirst = hasBreak(block) || (block === copies[0] && (isTurned || hasBreak(blocks[index - 1])));
    if (isFirst) isSigned ||= last !== undefined && isSignature(last);
    // Who gets a copy, and whom to ask, stands below the signature.
    const isBelow = [isImprint, isNote].some((test) => test(textOf(block).trim()));
    if (!isBelow && (isLine(block) || block.localName === "tbl")) last = block;
    if (!isFirst || !isSigned || !copies.includes(block) || !isLine(block)) continue;
    const next = blocks[index + 1];
    const isAnnexTitle = (one: Element | undefined) =>
      one !== undefined &&
      (isHeading(one, styles) || styleOf(one) === (styles.get(ANNEX_TITLE) ?? ANNEX_TITLE));
    const heading = [next, block].find(isAnnexTitle);
    if (heading !== block && !SENTENCE_END.test(textOf(block))) {
      if (look) wear(block, look);
      beginAtMargin(block);
      set.add(block);
    }
    if (!heading || !title) continue;
    wear(heading, lookOf(title.line), []);
    for (const line of title.gap) heading.parentNode?.insertBefore(line.cloneNode(true), heading.nextSibling);
    if (!title.gap.length) keepOffTable(heading);
    set.add(heading);
  }
  return set;
}
