/* Paragraphs of a Word file that come and go as a whole, with their numbers. */
import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { joinWithNext } from "./final-text.ts";
import { childOf, childrenOf, nearest, piecesOf, setText, textOfParagraph } from "./paragraphs.ts";
import { markEnd, markLike, markRemoved, type Tracking } from "./tracked-changes.ts";

const endOf = (words: string) => words.replace(/[^\p{L}\p{N}]+$/u, "").slice(-3);
const isSentence = (text: string) => /\p{STerm}[\p{P}\s]*$/u.test(text);

interface Parted {
  readonly above: readonly string[];
  /** What takes the place of the phrase itself. */
  readonly words: string;
  readonly below: readonly string[];
}

/**
 * A line more at the start or the end of a paragraph is a paragraph like it. An address goes on in its own, and what takes
 * the place of another text may be one, but for an entry of a list.
 */
export function partLines(
  paragraph: Element,
  { 0: phrase, index = 0, input = "" }: RegExpMatchArray,
  text: string,
  isEntry: boolean,
): Parted {
  const asLines = { above: [], words: text, below: [] };
  // A control may be for one paragraph only.
  const isWhole = isEntry || !nearest(paragraph, ["sdt"]);
  if (paragraph.nodeName !== "w:p" || !text.includes("\n") || input.includes("\n") || !isWhole)
    return asLines;
  const lines = text.split("\n");
  // The line that takes the place of the phrase may have another number, as "§ 4 Term" in place of "§ 3 Term".
  const isOwn = (line: string) => line.includes(phrase) || (line.trim() && endOf(line) === endOf(phrase));
  const own = input.slice(0, index).trim() ? 0 : Math.max(0, lines.findIndex(isOwn));
  const [words = "", ...below] = lines.slice(own);
  const above = lines.slice(0, own).filter((line) => line.trim());
  if (!below.length) return { above, words, below };
  const isLast = !input.slice(index + phrase.length).trim();
  const goesOn = endOf(words) === endOf(phrase) || (isSentence(words) && isSentence(phrase));
  const isNext = isLast && (isEntry || (goesOn && below.every((line) => line.trim())));
  return isNext
    ? { above, words, below: below.filter((line) => line.trim()) }
    : { above, words: lines.slice(own).join("\n"), below: [] };
}

/** Like the one before it, so that a new clause gets the next number. With `next` it only looks like that one. */
function addParagraph(before: Element, text: string, tracking: Tracking | null, next?: Element): void {
  const paragraph = elementLike(before, "p");
  before.parentNode?.insertBefore(paragraph, next ?? before.nextSibling);
  const format = childOf(before, "pPr")?.cloneNode(true) as Element | undefined;
  if (format) paragraph.appendChild(format);
  const ofOnePlace = ["sectPr", "pPrChange", "pageBreakBefore", "ins", "del"];
  remove(...ofOnePlace.flatMap((name) => elementsIn(paragraph, name)));
  // The last paragraph of a section ends it, often with the page.
  const section = next ? [] : elementsIn(before, "sectPr");
  remove(...section);
  if (tracking) markEnd(section.length ? before : paragraph, "ins", tracking);
  for (const one of section) childOf(paragraph, "pPr")?.appendChild(one);
  const mark = tracking ? paragraph.appendChild(markLike(before, "ins", tracking)) : paragraph;
  for (const [part, look] of inLooksOf(before, text)) {
    const [run, words] = [elementLike(before, "r"), elementLike(before, "t")];
    mark.appendChild(run);
    if (look) run.appendChild(look.cloneNode(true));
    run.appendChild(words);
    setText(words, part);
  }
}

const OF_ONE_PLACE = ["sectPr", "pPrChange", "pageBreakBefore", "rPr"];

/** By its format and its first words, since many headings are only set in bold. */
function lookOf(paragraph: Element): string {
  const format = childOf(paragraph, "pPr");
  const settings = format ? childrenOf(format) : [];
  const first = piecesOf(paragraph).find((piece) => piece.textContent?.trim());
  const words = first && childOf(first.parentNode as Element, "rPr");
  const isBold = words && childOf(words, "b");
  return [...settings.filter(({ localName }) => !OF_ONE_PLACE.includes(localName ?? "")), isBold].join("");
}

function paragraphBeside(paragraph: Element, side: "previousSibling" | "nextSibling"): Element | null {
  let other = paragraph[side] as Element | null;
  while (other?.localName === "p" && !textOfParagraph(other)) other = other[side] as Element | null;
  return other?.localName === "p" ? other : null;
}

/** The text above and below a heading. Nothing for a paragraph that is none. */
function textsAround(heading: Element): Element[] {
  const [above, below] = [
    paragraphBeside(heading, "previousSibling"),
    paragraphBeside(heading, "nextSibling"),
  ];
  const isOther = (one: Element | null): one is Element => one !== null && lookOf(one) !== lookOf(heading);
  const isHeading = !/\p{Po}\s*$/u.test(textOfParagraph(heading)) && (!above || isOther(above));
  return isHeading ? [above, below].filter(isOther) : [];
}

/** A new article looks like the next one: its heading like that heading, and its clauses like those below. */
export function addAbove(next: Element, lines: readonly string[], tracking: Tracking | null): void {
  const clause = textsAround(next).at(-1);
  for (const [index, line] of lines.entries()) addParagraph((index && clause) || next, line, tracking, next);
}

export function addBelow(paragraph: Element, lines: readonly string[], tracking: Tracking | null): void {
  const below = paragraphBeside(paragraph, "nextSibling");
  const clause = textsAround(paragraph).find((one) => one === below);
  for (const line of lines.toReversed())
    if (clause && isSentence(line)) addParagraph(clause, line, tracking, paragraph.nextSibling as Element);
    else addParagraph(paragraph, line, tracking);
}

const MAX_TITLE = 80;

/** Where a clause begins with a title in bold, such as "Liability.", the new one does too. */
function inLooksOf(before: Element, text: string): [part: string, look: Element | undefined][] {
  const lookOf = (piece: Element | undefined) => piece && childOf(piece.parentNode as Element, "rPr");
  // A hidden note at its end would hide the new clause.
  const isShown = (piece: Element) => !elementsIn(piece.parentNode as Element, "vanish").length;
  const pieces = piecesOf(before).filter((piece) => piece.textContent?.trim() && isShown(piece));
  const isLikeFirst = (piece: Element) => String(lookOf(piece) ?? "") === String(lookOf(pieces[0]) ?? "");
  const other = pieces.findIndex((piece) => !isLikeFirst(piece));
  const title = pieces
    .slice(0, other)
    .map((piece) => piece.textContent)
    .join("")
    .trim();
  const end = other > 0 && /[.:]$/.test(title) ? text.indexOf(title.slice(-1)) + 1 : 0;
  if (!end || end > MAX_TITLE || end === text.length) return [[text, lookOf(pieces.at(-1))]];
  return [
    [text.slice(0, end), lookOf(pieces[0])],
    [text.slice(end), lookOf(pieces.at(-1))],
  ];
}

const PLACES_OF_OTHERS = ["bookmarkStart", "bookmarkEnd", "commentRangeStart", "commentRangeEnd"];
const BESIDE_TEXT = ["drawing", "pict", "object", "sym", "pgNum"];
const NOTES = ["footnoteReference", "endnoteReference"];

/** Else a clause whose text is gone would leave an empty line with its number. */
export function removeEmptied(paragraph: Element, isEntry: boolean, tracking: Tracking | null): void {
  const has = (name: string) => elementsIn(paragraph, name).length > 0;
  const marks = elementsIn(paragraph, "fldChar").map((mark) => mark.getAttribute("w:fldCharType"));
  const countOf = (kind: string) => marks.filter((mark) => mark === kind).length;
  const fields = elementsIn(paragraph, "fldSimple");
  // Word itself fills a field without a text, such as a page number.
  const isFilledByWord =
    countOf("separate") < countOf("begin") || fields.some((field) => !elementsIn(field, "r").length);
  if (isFilledByWord || BESIDE_TEXT.some(has)) return;
  if (!tracking) {
    remove(...fields, ...NOTES.flatMap((name) => elementsIn(paragraph, name)), ...piecesOf(paragraph));
    joinWithNext(paragraph);
  } else {
    for (const field of fields) openField(field);
    for (const run of elementsIn(paragraph, "r")) if (!nearest(run, ["del"])) markRemoved(run, tracking);
    // All of it was hidden.
    if (!has("delText") && !PLACES_OF_OTHERS.some(has)) joinWithNext(paragraph);
    else if (paragraph.nextSibling?.localName === "p" && !has("sectPr")) {
      markEnd(paragraph, "del", tracking);
      return;
    }
  }
  // The last paragraph of a text, a section or a cell stays.
  if (isEntry && paragraph.parentNode) takeNumber(paragraph, tracking);
}

/** Makes it a row of runs, which alone can be struck out. */
function openField(field: Element): void {
  const add = (name: string, place: Element | null, text = "") => {
    const run = elementLike(field, "r");
    field.insertBefore(run, place);
    return run.appendChild(elementLike(field, name, text)) as Element;
  };
  const shown = field.firstChild as Element | null;
  add("fldChar", shown).setAttribute("w:fldCharType", "begin");
  add("instrText", shown, field.getAttribute("w:instr") ?? "");
  add("fldChar", shown).setAttribute("w:fldCharType", "separate");
  add("fldChar", null).setAttribute("w:fldCharType", "end");
  while (field.firstChild) field.parentNode?.insertBefore(field.firstChild, field);
  remove(field);
}

const BEFORE_NUMBER = ["pStyle", "keepNext", "keepLines", "pageBreakBefore", "framePr", "widowControl"];

function takeNumber(paragraph: Element, tracking: Tracking | null): void {
  const former = childOf(paragraph, "pPr")?.cloneNode(true) as Element | undefined;
  // 0 takes away the number that a style gives, too.
  const format = numberIn(paragraph, { list: "0", level: 0 });
  if (!tracking || !former || childOf(format, "pPrChange")) return;
  remove(...["rPr", "sectPr", "pPrChange"].flatMap((name) => childOf(former, name) ?? []));
  format.appendChild(markLike(paragraph, "pPrChange", tracking)).appendChild(former);
}

/** Answers the format of the paragraph, which then says itself in which list it counts. */
export function numberIn(paragraph: Element, { list, level }: { list: string; level: number }): Element {
  const format =
    childOf(paragraph, "pPr") ??
    (paragraph.insertBefore(elementLike(paragraph, "pPr"), paragraph.firstChild) as Element);
  const number = elementLike(format, "numPr");
  for (const [name, value] of [
    ["ilvl", String(level)],
    ["numId", list],
  ] as const)
    (number.appendChild(elementLike(format, name)) as Element).setAttribute("w:val", value);
  remove(...childrenOf(format).filter(({ localName }) => localName === "numPr"));
  const next = childrenOf(format).find(({ localName }) => !BEFORE_NUMBER.includes(localName ?? ""));
  format.insertBefore(number, next ?? null);
  return format;
}
