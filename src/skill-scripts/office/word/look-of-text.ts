/* A new text looks as the old one did, whether that has it from styles or was set by hand. */
import type { Element } from "@xmldom/xmldom";
import { hasChinese, textWidth } from "../look.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { letterOf } from "../templates/models-of-lines.ts";
import { blanksBefore, hasOtherThanText, isOn } from "../templates/paragraphs.ts";
import type { Manuscript } from "../text/manuscript.ts";
import {
  basesIn,
  bodyOf,
  childOf,
  childrenOf,
  firstSetting,
  isListed,
  MAIN,
  styleOf,
  textOf,
  textWidthAt,
  valOf,
} from "./blocks.ts";
import type { Ids } from "./brought-parts.ts";
import { beside, captionLineOf, SENTENCE_END } from "./captions.ts";
import { kindOfNumber } from "./clause-rows.ts";
import {
  align,
  alignmentsIn,
  formatOf,
  formatOfRun,
  indentOf,
  type Look,
  longestRun,
  lookOf,
  sizesIn,
  spacingOf,
  wear,
  wearFace,
} from "./dressed-paragraphs.ts";
import { wordsIn } from "./faces.ts";
import { mostOf } from "./headings-by-hand.ts";
import { isImprint } from "./imprint.ts";
import { marksAnnex } from "./official.ts";
import { INDENTED, TABLE_GAP_POINTS, twips } from "./styles.ts";

/** Less is an address or a date, which says nothing of how a text looks. */
const MIN_TEXT_TO_FOLLOW = 150;

/** An old text without a title has its one highest heading in that place, and its sections stand a level below. */
export function followHeadings(styles: Map<string, string>, replaced: readonly Element[]): void {
  const used = replaced.flatMap((block) => elementsIn(block, "pStyle").map(valOf));
  const headings = ["Title", "Heading1", "Heading2", "Heading3", "Heading4"].map(
    (id) => styles.get(id) ?? id,
  );
  const [first, ...others] = used.filter((id) => headings.includes(id));
  if (!first || first !== headings[1] || others.includes(first)) return;
  for (const [index, id] of ["Title", "Heading1", "Heading2", "Heading3"].entries())
    styles.set(id, headings[index + 1] ?? id);
}

/** Many templates keep the plain style for addresses, and have one with spaces between its paragraphs for text. */
export async function bodyTextStyle(
  form: OfficePackage,
  replaced: readonly Element[],
): Promise<string | null> {
  const style = elementsIn(await form.part("word/styles.xml"), "style").find(
    (one) => valOf(childOf(one, "name")).toLowerCase() === "body text",
  );
  const id = style?.getAttribute("w:styleId");
  const isUsed = replaced.some((block) => elementsIn(block, "pStyle").some((one) => valOf(one) === id));
  return id && isUsed ? id : null;
}

/** Many people format by hand and leave the style as it is, so the text goes by how most of the old one looked. */
export function commonLook(
  replaced: readonly Element[],
  styles: ReadonlyMap<string, string>,
  numbered: ReadonlySet<string>,
): Look | null {
  const headings = new Set([...styles].flatMap(([id, own]) => (/^(?:Heading|Title)/.test(id) ? own : [])));
  const looks = new Map<string, { look: Look; length: number }>();
  for (const paragraph of replaced.filter(({ localName }) => localName === "p")) {
    const format = childOf(paragraph, "pPr");
    const style = valOf(childOf(format, "pStyle"));
    if (format && (headings.has(style) || isEntry(format) || numbered.has(style))) continue;
    const look = {
      paragraph: format ?? elementLike(paragraph, "pPr"),
      run: childOf(longestRun(paragraph), "rPr"),
      blanks: blanksBefore(paragraph),
    };
    const key = `${look.blanks}${format ?? ""}${formatOfRun(look.run)}`;
    // A Chinese character says as much as three letters.
    const length = (looks.get(key)?.length ?? 0) + textOf(paragraph).replace(/\p{sc=Han}/gu, "$&$&$&").length;
    looks.set(key, { look, length });
  }
  const [most] = [...looks.values()].sort((one, other) => other.length - one.length);
  return most && most.length >= MIN_TEXT_TO_FOLLOW ? most.look : null;
}

export function withoutColour(look: Look | null): Look | null {
  const run = look?.run?.cloneNode(true) as Element | undefined;
  if (run) remove(...elementsIn(run, "color"));
  return look && { ...look, run };
}

/** Even a text too short for a look tells whether its sentences are set in. */
export function beginsAtMargin(old: readonly Element[], styles: Ids): boolean {
  const sentences = old.filter((one) => isTextAlone(styles)(one) && /[.!?。！？]\s*$/.test(textOf(one)));
  const isSetIn = (one: Element) =>
    styleOf(one) === (styles.get(INDENTED) ?? INDENTED) ||
    blanksBefore(one) !== "" ||
    elementsIn(one, "ind").some((indent) =>
      ["firstLine", "firstLineChars"].some((name) => Number(indent.getAttribute(`w:${name}`)) > 0),
    );
  return sentences.length > 0 && !sentences.some(isSetIn);
}

/** Whether one of these lines looks as most of the text does. */
export const isRunningText = (lines: readonly (Element | undefined)[], look: Look | null): boolean =>
  look !== null &&
  lines.some(
    (one) =>
      one?.localName === "p" &&
      formatOf(lookOf(one).paragraph) === formatOf(look.paragraph) &&
      formatOfRun(lookOf(one).run) === formatOfRun(look.run),
  );

/** The typefaces and the size that the head of a text names. */
export function askedFace(like: Element, { font, cjkFont, size, named }: Manuscript): Element[] {
  const face = elementLike(like, "rFonts");
  if (font) for (const letters of ["ascii", "hAnsi", "cs"]) face.setAttribute(`w:${letters}`, font);
  if (named.has("cjkFont")) face.setAttribute("w:eastAsia", cjkFont);
  const sizes = named.has("size") ? sizesLike(like, Math.round(2 * size)) : [];
  return [...(font || named.has("cjkFont") ? [face] : []), ...sizes];
}

const sizesLike = (like: Element, halfPoints: number): Element[] =>
  ["sz", "szCs"].map((name) => {
    const one = elementLike(like, name);
    one.setAttribute("w:val", String(halfPoints));
    return one;
  });

/** Each of these as asked, where that is. A typeface for one script leaves that of the other. */
export function withAsked(usual: readonly Element[], asked: readonly Element[]): Element[] {
  const names = asked.map(({ localName }) => localName);
  const merged = asked.map((one) => {
    const old = one.localName === "rFonts" && usual.find(({ localName }) => localName === "rFonts");
    if (!old) return one;
    const face = one.cloneNode(true) as Element;
    for (const { name, value } of old.attributes)
      if (/^w:(?:ascii|hAnsi|cs|eastAsia)$/.test(name) && !face.hasAttribute(name))
        face.setAttribute(name, value);
    return face;
  });
  return [...merged, ...usual.filter(({ localName }) => !names.includes(localName))];
}

const settingsOf = (paragraph: Element): Element =>
  childOf(paragraph, "pPr") ??
  (paragraph.insertBefore(elementLike(paragraph, "pPr"), paragraph.firstChild) as Element);

/** `multiple` is of the letters' height, or by another rule of 12 points. */
export function spaceLines(paragraph: Element, multiple: number, rule = "auto"): void {
  const spacing = spacingOf(settingsOf(paragraph));
  spacing.setAttribute("w:line", String(Math.round(240 * multiple)));
  spacing.setAttribute("w:lineRule", rule);
}

export const faceOf = (run: Element | undefined): Element[] =>
  ["rFonts", "sz", "szCs"].flatMap((name) => childOf(run, name) ?? []);

/** More than this is a name or a notice that stands out. Chinese letters are often set larger than others. */
const mostHalfPoints = (text: string): number => (hasChinese(text) ? 32 : 28);

/**
 * A letterhead has too little text for a look, yet its typeface and size are its owner's: those of more than half of the
 * paragraphs that are replaced. Where these are empty, the others tell it, but not the firm's name alone.
 */
export function usualFace(body: Element, replaced: readonly Element[], styles: Ids): Element[] {
  const isText = (block: Element) =>
    block.localName === "p" && textOf(block).trim() !== "" && !isHeading(block, styles);
  const own = replaced.filter(isText);
  const told = own.length ? own : childrenOf(body).filter(isText);
  const least = own.length ? 1 : 2;
  const most = mostHalfPoints(told.map(textOf).join(""));
  const counts = new Map<string, number>();
  return told
    .flatMap((paragraph) => faceOf(childOf(longestRun(paragraph), "rPr")))
    .filter((one) => {
      const count = (counts.get(`${one}`) ?? 0) + 1;
      counts.set(`${one}`, count);
      // The one that makes them enough stands for all.
      return count === Math.max(least, Math.floor(told.length / 2) + 1);
    })
    .filter((one) => !(Number(valOf(one)) > most));
}

/** Of a list or a bibliography, whose first line may stand out to the left. */
const isEntry = (format: Element): boolean =>
  childOf(format, "numPr") !== undefined || Number(childOf(format, "ind")?.getAttribute("w:hanging")) > 0;

/** A paragraph of such a style is an entry of a list without saying so itself. */
export async function numberedStyles(form: OfficePackage): Promise<Set<string>> {
  const styles = await form.part("word/styles.xml");
  const basesOf = basesIn(styles);
  const isNumbered = (id: string) => {
    const [number] = basesOf(id).flatMap((one) => childOf(childOf(one, "pPr"), "numPr") ?? []);
    // 0 takes the number away that the style below gives.
    return number !== undefined && valOf(childOf(number, "numId")) !== "0";
  };
  const ids = elementsIn(styles, "style").map((one) => one.getAttribute("w:styleId") ?? "");
  return new Set(ids.filter(isNumbered));
}

/** One more between two entries of a bibliography or a list is an entry, too. */
export function lookBetween(neighbours: readonly (Element | undefined)[], styles: Ids): Look | null {
  const [above, below] = neighbours;
  const [format, next] = neighbours.map((one) => (one?.localName === "p" ? childOf(one, "pPr") : undefined));
  const isAlike = format && next && formatOf(format) === formatOf(next);
  if (!above || !below || !isAlike || isHeading(above, styles)) return null;
  if (childOf(format, "numPr")) return lookOf(above);
  const isCaption = [above, below].some((one) => captionLineOf(one).length);
  return styleOf(above) && !isCaption
    ? { paragraph: format, run: undefined, blanks: blanksBefore(above) }
    : null;
}

/** Many set theirs in from the left by a style of their own, and Word's "Quote" lies unused beside it. */
export async function useOwnQuotations(
  form: OfficePackage,
  styles: Map<string, string>,
  old: readonly Element[],
) {
  const letters = new Map<string, number>();
  for (const block of old.filter((one) => !isListed(one)))
    letters.set(styleOf(block), (letters.get(styleOf(block)) ?? 0) + textOf(block).length);
  const most = Math.max(...letters.values());
  const known = new Set(styles.values());
  const isQuotation = (style: Element) => {
    const id = style.getAttribute("w:styleId") ?? "";
    const [format, count = 0] = [childOf(style, "pPr"), letters.get(id)];
    const indent = childOf(format, "ind");
    const isSet = (name: string) => Number(indent?.getAttribute(`w:${name}`)) > 0;
    const isSetIn = (isSet("left") || isSet("start")) && !isSet("hanging") && !childOf(format, "numPr");
    return isSetIn && count > 0 && count < most && !known.has(id);
  };
  const [own, other] = elementsIn(await form.part("word/styles.xml"), "style").filter(isQuotation);
  if (own && !other && !letters.get(styles.get("Quote") ?? ""))
    styles.set("Quote", own.getAttribute("w:styleId") ?? "");
}

interface Text {
  readonly styles: ReadonlyMap<string, string>;
  /** Of its running text. */
  readonly look: Look | null;
  /** The styles of its new headings, the highest first. None where the document has those of Word, which then stay such. */
  readonly levels: readonly (string | null)[];
  readonly isLetter: boolean;
}

/**
 * `madeByHand` has one for each level. In a letter without any, whose text was set by hand, the styles of headings tell nothing of
 * how it looks.
 */
export function setHeadingsLike(
  madeByHand: readonly Element[],
  copies: readonly Element[],
  { styles, look, levels, isLetter }: Text,
): void {
  if (!madeByHand.length && !(isLetter && faceOf(look?.run).length)) return;
  for (const copy of copies.filter(({ localName }) => localName === "p")) {
    const isBoldLine = isPlainText(copy, styles) && isBold(copy);
    const level = isBoldLine ? levels.length : levels.indexOf(styleOf(copy));
    const like = madeByHand[level];
    if (like) wear(copy, lookOf(like), []);
    // One of a level that the old text did not have.
    else if (level >= 0 && !isBoldLine && look) {
      wear(copy, look);
      wearFace(copy, [elementLike(copy, "b")]);
    }
  }
}

export const isBold = (paragraph: Element): boolean => {
  const runs = childrenOf(paragraph).filter((run) => run.localName === "r" && textOf(run).trim());
  return runs.length > 0 && runs.every((run) => isOn(childOf(childOf(run, "rPr"), "b")));
};

/** The "[1] " of a reference, whatever its number is. */
const markOf = (entry: Element) =>
  /^[^\p{L}\p{N}]*\p{N}+[^\p{L}\p{N}]*/u.exec(textOf(entry))?.[0].replace(/\p{N}+/gu, "0") ?? "";

/** The word that a line begins with, such as "Note:" or "Enclosures:". */
export const labelOf = (line: Element): string | undefined =>
  line.localName === "p" ? /^\s*[^:：]{1,20}[:：]/.exec(textOf(line))?.[0].replace(/\s/g, "") : undefined;

/** Below their table all begin with the same word, and a new one looks like those. */
export function keepLookOfNotes(copies: readonly Element[], all: readonly Element[]): void {
  const openingOf = (line: Element) =>
    beside(line, "previousSibling")?.localName === "tbl" ? labelOf(line) : undefined;
  const notes = all.filter((one) => !copies.includes(one) && openingOf(one));
  for (const copy of copies) {
    const like = openingOf(copy) && notes.find((one) => openingOf(one) === openingOf(copy));
    if (like) wear(copy, lookOf(like), []);
  }
}

/** Whether a line looks as whole sentences do, and not as a heading that was only set by hand. */
export function looksLikeText(line: Element, all: readonly Element[]): boolean {
  return all.some(
    (one) => one.localName === "p" && SENTENCE_END.test(textOf(one)) && lookKey(one) === lookKey(line),
  );
}

const lookKey = (one: Element) => `${formatOf(lookOf(one).paragraph)}${formatOfRun(lookOf(one).run)}`;

/**
 * The form's own title, headings, date and signature look as before, however they were formatted. The entries of a list all
 * look as its old ones did.
 */
export function keepLookOfSameWords(
  copies: readonly Element[],
  replaced: readonly Element[],
  isHeading: (copy: Element) => boolean,
  isMadeByHand: (old: Element) => boolean,
): void {
  const lettersOf = (block: Element) => textOf(block).replace(/\P{L}/gu, "");
  const paragraphs = replaced.filter(({ localName }) => localName === "p");
  const sameAs = (copy: Element) =>
    paragraphs.filter((one) => lettersOf(copy) && lettersOf(one) === lettersOf(copy));
  const isOfList = (copy: Element | undefined) =>
    copy?.localName === "p" && !isListed(copy) && isEntry(childOf(copy, "pPr") ?? copy);
  let list: Element[] = [];
  for (const [index, copy] of copies.entries()) {
    if (copy.localName !== "p") continue;
    if (isOfList(copy)) {
      list.push(copy);
      if (isOfList(copies[index + 1])) continue;
      const marks = new Set(list.map(markOf).filter(Boolean));
      const old = paragraphs.filter((one) => marks.has(markOf(one)));
      const [like] = old.length ? old : list.flatMap(sameAs);
      if (like) for (const entry of list) wear(entry, lookOf(like), []);
      list = [];
      continue;
    }
    const ofKind = isHeading(copy) ? paragraphs.filter((one) => styleOf(one) === styleOf(copy)) : [];
    const same = sameAs(copy).filter((one) =>
      ofKind.length ? ofKind.includes(one) : !isHeading(copy) || isMadeByHand(one),
    );
    // Headings that are listed by hand stand there before their text.
    const old = isHeading(copy) ? same.at(-1) : same[0];
    if (old) wear(copy, lookOf(old), []);
  }
}

/** The lines of an address or a signature would be spread over the width of a justified text. */
export async function keepLinesTogether(copies: readonly Element[], form: OfficePackage): Promise<void> {
  const alignmentOf = await alignmentsIn(form);
  for (const copy of copies.filter((one) => one.localName === "p" && elementsIn(one, "br").length)) {
    const format = childOf(copy, "pPr");
    if (format && alignmentOf(copy) === "both" && childOf(format, "bidi")?.getAttribute("w:val") !== "1")
      align(format, "left");
  }
}

/** The letters of a title often stand further apart, which would tear Arabic words to pieces. */
export async function keepLettersJoined(copies: readonly Element[], form: OfficePackage): Promise<void> {
  const basesOf = basesIn(await form.part("word/styles.xml"));
  const isSpread = (copy: Element) => Number(firstSetting(basesOf(styleOf(copy)), "rPr", "spacing")) !== 0;
  for (const copy of copies.filter((one) => /\p{sc=Arabic}/u.test(textOf(one)) && isSpread(one))) {
    const none = elementLike(copy, "spacing");
    none.setAttribute("w:val", "0");
    wearFace(copy, [none]);
  }
}

/**
 * Whether a line stands on the right. Below an official paper, a name stands in the middle above its date, and both of them far from
 * the left margin. Many set it in that far by an indent or by blanks.
 */
export async function rightSideIn(form: OfficePackage): Promise<(line: Element) => boolean> {
  const [alignmentOf, letterSizeOf] = [await alignmentsIn(form), await sizesIn(form)];
  const text = await form.part(MAIN);
  const [first] = childrenOf(bodyOf(text));
  const middle = first ? textWidthAt(text, first) / 2 : Number.POSITIVE_INFINITY;
  return (line) => {
    const indent = childOf(childOf(line, "pPr"), "ind");
    const [left = 0, right = 0, more = 0] = ["left", "right", "firstLine"].map(
      (name) => Number(indent?.getAttribute(`w:${name}`)) || 0,
    );
    const alignment = alignmentOf(line);
    if (alignment === "center") return left > right;
    const blanks = textWidth(blanksBefore(line).replaceAll("\t", "\u3000\u3000")) / 2;
    return /^(?:right|end)$/.test(alignment) || left + more + twips(blanks * letterSizeOf(line)) > middle;
  };
}

/** What stands above the first annex. Annexes have headings and sentences of their own. */
export function letterIn(old: readonly Element[]): readonly Element[] {
  const end = old.findIndex((block) => marksAnnex(textOf(block)));
  return end > 0 ? old.slice(0, end) : old;
}

/** A Chinese character says as much as three letters. Who gets a copy stands below the signature. */
const isSentence = (line: Element) =>
  line.localName === "p" &&
  !isImprint(textOf(line).trim()) &&
  /^.{20,}[.!?。！？]\s*$/su.test(textOf(line).replace(/\p{sc=Han}/gu, "$&$&$&"));

const isFromRight = (line: Element) => elementsIn(line, "bidi").length > 0;

/** The lines on the right below the last sentence: who wrote it, and when. */
function signatureIn(blocks: readonly Element[], standsRight: (line: Element) => boolean): Element[] {
  const lines = letterIn(blocks).filter((one) => textOf(one).trim());
  const isOnRight = (line: Element) =>
    line.localName === "p" && standsRight(line) && !isImprint(textOf(line).trim());
  return lines.slice(lines.findLastIndex(isSentence) + 1).filter(isOnRight);
}

/**
 * Where whoever wrote it is named below its last sentence: at the margin where lines end, or in the middle above the date. Null
 * elsewhere: the date of many letters stands on the right above the first.
 */
export async function signedSide(form: OfficePackage): Promise<"left" | "right" | "center" | null> {
  const [standsRight, alignmentOf] = [await rightSideIn(form), await alignmentsIn(form)];
  const blocks = childrenOf(bodyOf(await form.part(MAIN)));
  const last = letterIn(blocks).findLast(isSentence);
  const [signature] = signatureIn(blocks, standsRight);
  // Many a file that was made by a program has all its Arabic lines there.
  if (!last || !signature || standsRight(last)) return null;
  if (alignmentOf(signature) === "center") return "center";
  // In a line that runs from the right, Word takes "right" for its end.
  return isFromRight(signature) ? "left" : "right";
}

/** Whoever signs stands where the former one did, and so does the date. */
export async function followSignature(
  form: OfficePackage,
  replaced: readonly Element[],
  copies: readonly Element[],
): Promise<void> {
  const standsRight = await rightSideIn(form);
  const [old, fresh] = [replaced, copies].map((blocks) =>
    signatureIn(blocks, standsRight).filter((line) => !isFromRight(line)),
  );
  // The date stays the last one where more people sign than before.
  const more = Math.max(0, (fresh?.length ?? 0) - (old?.length ?? 0));
  for (const [index, line] of fresh?.entries() ?? []) {
    const like = old?.[Math.max(0, index - more)];
    if (!like) continue;
    wear(line, lookOf(like), []);
    // A longer name would have no room there.
    const isAtRight = valOf(childOf(childOf(line, "pPr"), "jc")) === "right";
    if (isAtRight)
      for (const name of ["left", "leftChars"]) indentOf(settingsOf(line)).removeAttribute(`w:${name}`);
  }
}

/**
 * Under a text that is asked for larger than some heading, as for a notice, all of them grow as it does. `usual` is the face
 * of the form's own text, null where its other headings stay around these.
 */
export async function raiseHeadings(
  headings: readonly Element[],
  {
    asked,
    usual,
    textStyle,
  }: { asked: readonly Element[]; usual: readonly Element[] | null; textStyle: string },
  form: OfficePackage,
): Promise<void> {
  const sizeIn = (face: readonly Element[]) =>
    Number(valOf(face.find(({ localName }) => localName === "sz")));
  const size = sizeIn(asked);
  const styles = await form.part("word/styles.xml");
  const basesOf = basesIn(styles);
  const defaults = elementsIn(styles, "rPrDefault");
  const sizeOf = (style: string) => Number(firstSetting([...basesOf(style), ...defaults], "rPr", "sz"));
  if (!headings.some((heading) => sizeOf(styleOf(heading)) < size)) return;
  const growth = usual ? size / (sizeIn(usual) || sizeOf(textStyle) || size) : 1;
  for (const heading of headings) {
    const own = sizeOf(styleOf(heading));
    const wanted = Math.max(size, Math.round(own * growth));
    if (wanted > own) wearFace(heading, sizesLike(heading, wanted));
  }
}

/** A table has no space of its own below it, and lines of text mostly have none above them. */
export async function setBelowTable(line: Element, form: OfficePackage): Promise<void> {
  const styles = await form.part("word/styles.xml");
  const spaceOf = (format: Element | undefined) => childOf(format, "spacing")?.getAttribute("w:before");
  const formats = [line, ...basesIn(styles)(styleOf(line)), ...elementsIn(styles, "pPrDefault")];
  const [space] = formats.flatMap((one) => spaceOf(childOf(one, "pPr")) ?? []);
  if (Number(space)) return;
  spacingOf(settingsOf(line)).setAttribute("w:before", String(twips(TABLE_GAP_POINTS)));
}

/**
 * A text that counts by hand gives each rank its own look: a new "（二）" looks like the old ones, also where their text goes on
 * behind them. Answers those that now do.
 */
export function setNumberedLike(
  old: readonly Element[],
  copies: readonly Element[],
  styles: ReadonlyMap<string, string>,
): ReadonlySet<Element> {
  const kindOf = (one: Element) => {
    const text = one.localName === "p" ? textOf(one) : "";
    return kindOfNumber(text) || (letterOf(text) && "choice");
  };
  const byKind = new Map(old.toReversed().map((one) => [kindOf(one), one]));
  const numbered = copies.filter(
    (copy) =>
      kindOf(copy) && byKind.has(kindOf(copy)) && (isPlainText(copy, styles) || isHeading(copy, styles)),
  );
  for (const copy of numbered) wear(copy, lookOf(byKind.get(kindOf(copy)) ?? copy), []);
  return new Set(numbered);
}

function openingOf(blocks: readonly Element[]) {
  const [first, ...others] = blocks.slice(blocks.findIndex((block) => textOf(block).trim()));
  // A long title may stand in several paragraphs.
  const isOfTitle = (block: Element) => textOf(block).trim() && first && lookKey(block) === lookKey(first);
  const start = others.findIndex((block) => !isOfTitle(block));
  const below = start < 0 ? [] : others.slice(start);
  const end = below.findIndex((block) => textOf(block).trim());
  return {
    title: others[start - 1] ?? first,
    gap: below.slice(0, Math.max(0, end)),
    next: below[end],
  };
}

/** Those who are addressed, as "各科室：", stand at the margin below a title, where the text is set in. */
export function followAddress(replaced: readonly Element[], copies: readonly Element[]): void {
  const [old, fresh] = [openingOf(replaced).next, openingOf(copies).next];
  const signOf = (line: Element | undefined) =>
    line?.localName === "p" ? /[^\P{Po}\p{STerm}](?=\s*$)/u.exec(textOf(line))?.[0] : undefined;
  if (old && fresh && signOf(old) && signOf(old) === signOf(fresh)) wear(fresh, lookOf(old), []);
}

/** Those that somebody has typed there in place of a space. */
export function keepLinesBelowTitle(replaced: readonly Element[], copies: readonly Element[]): void {
  const [{ gap }, { title, next }] = [openingOf(replaced), openingOf(copies)];
  if (title?.nextSibling === next && gap.every(isEmptyLine))
    for (const line of gap) title?.parentNode?.insertBefore(line.cloneNode(true), next ?? null);
}

const isEmptyLine = (block: Element) =>
  block.localName === "p" &&
  !hasOtherThanText(block) &&
  !["sectPr", "br"].some((name) => elementsIn(block, name).length);

/** The block itself, or the only line of a table that frames it. */
function lineAloneIn(block: Element): Element | undefined {
  if (block.localName === "p") return block;
  const [line, ...others] = elementsIn(block, "p").filter((one) => textOf(one).trim());
  const hasPicture = ["drawing", "pict"].some((name) => elementsIn(block, name).length);
  return others.length || hasPicture ? undefined : line;
}

/** A title keeps the table that framed the old one. */
export function frameTitle(title: Element, frame: Element): void {
  const line = lineAloneIn(frame);
  remove(...["bookmarkStart", "bookmarkEnd"].flatMap((name) => elementsIn(frame, name)));
  title.parentNode?.insertBefore(frame, title);
  line?.parentNode?.replaceChild(title, line);
}

/** Word wants the formats of a run in their order. */
const BEFORE_CAPITALS = ["rStyle", "rFonts", "b", "bCs", "i", "iCs"];

const isOfCapitals = (block: Element) =>
  /\p{Lu}{2}/u.test(textOf(block)) && !/[\p{Ll}\p{Lo}]/u.test(textOf(block));

/**
 * Of a first line that was made a title by hand, so that it stands out from what follows by its place, its frame or its letters, or
 * has the `style` of one.
 */
export function titleLookIn(
  replaced: readonly Element[],
  {
    usualSize,
    style,
    faceOf,
    isSection,
  }: {
    readonly usualSize: number;
    readonly style: string;
    readonly faceOf: (piece: Element) => string;
    readonly isSection: (block: Element) => boolean;
  },
): Look | null {
  const [block, ...others] = replaced.filter((one) => textOf(one).trim());
  const first = block && lineAloneIn(block);
  const paragraph = childOf(first, "pPr");
  if (!first) return null;
  if (paragraph && styleOf(first) && styleOf(first) === style) return { ...lookOf(first), blanks: "" };
  if (isSection(first) || !others.length) return null;
  const sizeOf = (block: Element) => Number(valOf(elementsIn(block, "sz")[0])) / 2 || usualSize;
  const usual = mostOf(others.flatMap(wordsIn), faceOf, ({ textContent }) => textContent?.length ?? 0);
  const isInCapitals = isOfCapitals(first) && !others.every(isOfCapitals);
  const isTitle =
    first !== block ||
    isInCapitals ||
    valOf(childOf(paragraph, "jc")) === "center" ||
    others.every((other) => sizeOf(other) < sizeOf(first)) ||
    wordsIn(first).every((piece) => faceOf(piece) !== usual);
  if (!isTitle) return null;
  const run = (childOf(elementsIn(first, "r")[0], "rPr")?.cloneNode(true) ??
    elementLike(first, "rPr")) as Element;
  const next = childrenOf(run).find(({ localName }) => !BEFORE_CAPITALS.includes(localName ?? ""));
  if (isInCapitals && next?.localName !== "caps") run.insertBefore(elementLike(run, "caps"), next ?? null);
  return { paragraph: paragraph ?? elementLike(first, "pPr"), run };
}

export const isPlainText = (paragraph: Element, styles: ReadonlyMap<string, string>): boolean =>
  ["Normal", "BodyTextFirstIndent"].some((id) => styleOf(paragraph) === (styles.get(id) ?? id));

export const isTextAlone = (styles: ReadonlyMap<string, string>) => (block: Element) =>
  block.localName === "p" &&
  (!styleOf(block) || isPlainText(block, styles)) &&
  !isListed(block) &&
  textOf(block).trim() !== "";

export const isSectionOf = (styles: ReadonlyMap<string, string>) => (style: string) =>
  ["Heading1", "Heading2", "Heading3", "Heading4"].some((id) => style === (styles.get(id) ?? id));

export const isHeading = (paragraph: Element, styles: ReadonlyMap<string, string>): boolean =>
  ["Title", "Heading1", "Heading2", "Heading3", "Heading4"].some(
    (id) => styleOf(paragraph) === (styles.get(id) ?? id),
  );

export function applyLook(paragraph: Element, look: Look, styles: ReadonlyMap<string, string>): void {
  if (paragraph.localName === "p" && isPlainText(paragraph, styles) && !isListed(paragraph))
    wear(paragraph, look);
}
