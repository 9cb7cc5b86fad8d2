/* Paragraphs of a Word file that come and go as a whole, with their numbers. */
import type { Document, Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { captionLineOf, captionWordsOf, isPicture, isThing } from "../word/captions.ts";
import { type ClauseNumbers, GONE, textIn } from "../word/clause-numbers.ts";
import { kindOfNumber, wordsBehindNumber } from "../word/clause-rows.ts";
import { figuresIn } from "../word/figure-units.ts";
import { isSameHeading } from "../word/headings-in-words.ts";
import { NUMBER } from "../word/numbered-things.ts";
import { noteNewLine } from "../word/typed-clauses.ts";
import { SIGNS } from "./differences.ts";
import { besideIt, joinWithNext } from "./final-text.ts";
import {
  isCountedWithClauses,
  isFormulaAlone,
  isSentence,
  letterOf,
  modelsAbove,
  modelsBelow,
  paragraphBeside,
  rankOf,
  textsAround,
  type UnclearLooks,
} from "./models-of-lines.ts";
import { CHANGED, moveBlock, movedBlocks, openField, placedByNumber, wrapAsNew } from "./moved-blocks.ts";
import { hasHeading } from "./new-headings.ts";
import { isPageEnd } from "./new-pages.ts";
import { NEW_PARAGRAPH, withFormulasApart } from "./new-paragraphs.ts";
import {
  blanksBefore,
  childOf,
  childrenOf,
  hasFormula,
  hasOtherThanText,
  nearest,
  piecesOf,
  setText,
  textOfParagraph,
  thingsBesideText,
  usualOf,
} from "./paragraphs.ts";
import {
  acceptWithin,
  markEnd,
  markLike,
  markRemoved,
  type Tracking,
  trackFormat,
} from "./tracked-changes.ts";

const oneSpaced = (text: string) => text.replace(SIGNS, "").replace(/\s+/g, " ").trim();
const withoutNumbers = (text: string) => oneSpaced(text).replace(/\p{N}+|[一二三四五六七八九十]+/gu, "0");

function isMostlyIn(line: string, phrase: string): boolean {
  const wordsIn = (text: string): string[] => text.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  const [words, known] = [wordsIn(line), new Set(wordsIn(phrase))];
  const same = words.filter((word) => known.has(word));
  return same.join("").length * 3 > words.join("").length * 2;
}

interface Parted {
  readonly above: readonly string[];
  /** What takes the place of the phrase itself. */
  readonly words: string;
  readonly below: readonly string[];
  /** Headings and texts that come between two sentences of the paragraph, where `words` part it. */
  readonly between?: readonly string[];
}

/** How many pairs of letters stand in both behind their numbers. A Chinese letter may be a word of its own. */
function likeness(line: string, phrase: string): number {
  const piecesOf = (text: string) => {
    const words = wordsBehindNumber(text);
    const pieces = Array.from(words, (letter, at) => [letter, words.slice(at, at + 2)]).flat();
    return pieces.filter((piece) => /^(?:\p{L}{2}|\p{sc=Han})$/u.test(piece));
  };
  const known = new Set(piecesOf(phrase));
  return piecesOf(line).filter((piece) => known.has(piece)).length;
}

/** "TERCERA.- Renta" and "CLÁUSULA CUARTA (4).- Renta" are one, whatever the form of their numbers. */
const isSameClause = (line: string, phrase: string): boolean =>
  isSameHeading(line, phrase) ||
  (wordsBehindNumber(phrase) !== "" && wordsBehindNumber(line) === wordsBehindNumber(phrase));

/** It may have another number now. */
export const isSameLine = (line: string, phrase: string): boolean =>
  withoutNumbers(line) === withoutNumbers(phrase) || isSameClause(line, phrase);

/** As "س1)", "Task 2:" and "5." are. */
const LABEL = /^[^\p{N}\s]*\s?\p{N}+[^\p{L}\p{N}]*/u;

/** Whether only such a label differs, also where it has another form, or a word of its own behind its number. */
function isRelabelled(line: string, phrase: string): boolean {
  const [fresh, old] = [line, phrase].map(oneSpaced);
  if (!fresh || !old || !LABEL.test(fresh) || !LABEL.test(old)) return false;
  const [short = "", long = ""] = [fresh, old]
    .map((text) => text.replace(LABEL, ""))
    .sort((one, other) => one.length - other.length);
  return /\p{L}/u.test(short) && long.endsWith(short);
}

/**
 * The line that the old paragraph becomes, with its notes and the references to it. It may have another number, as
 * "§ 4 Term" in place of "§ 3 Term", and other words. A sentence between that only has the heading's word in it is not that
 * heading.
 */
function ownLineOf(lines: readonly string[], phrase: string): number {
  const same = lines.findIndex((line) => oneSpaced(line) === oneSpaced(phrase));
  if (same >= 0) return same;
  const counted = lines.findIndex((line) => isSameLine(line, phrase));
  if (counted >= 0) return counted;
  const relabelled = lines.findIndex((line) => isRelabelled(line, phrase));
  if (relabelled >= 0) return relabelled;
  const kind = kindOfNumber(phrase);
  const ofKind = lines.filter((line) => kind && kindOfNumber(oneSpaced(line)) === kind);
  const [likest] = ofKind.toSorted((one, other) => likeness(other, phrase) - likeness(one, phrase));
  if (likest !== undefined) return lines.indexOf(likest);
  const [first = "", last = ""] = [lines[0], lines.at(-1)];
  const holdsWords = (line: string) => wordsBehindNumber(line).includes(wordsBehindNumber(phrase));
  const isLast = !holdsWords(first) && holdsWords(last) && isSentence(last) === isSentence(phrase);
  return isLast ? lines.length - 1 : 0;
}

/**
 * That of a letter begins with a line such as "Dear Emily,", and that of a chapter with its heading. An address has no
 * sentence.
 */
const isWholeText = (lines: readonly string[], isChapter: boolean) =>
  lines.every(isSentence) ||
  ((isChapter || /[,:،，：]\s*$/u.test(lines[0] ?? "")) && isSentence(lines[1] ?? ""));

/**
 * A line more at the start or the end of a paragraph is a paragraph like it. An address goes on in its own, and what takes
 * the place of another text may be one, but for an entry of a list.
 */
export function partLines(
  paragraph: Element,
  match: RegExpMatchArray,
  text: string,
  isEntry: boolean,
): Parted {
  const parted = partsOfText(paragraph, match, text, isEntry);
  // A control may be for one paragraph only, and charts have no formulas.
  if (paragraph.nodeName !== "w:p" || nearest(paragraph, ["sdt"])) return parted;
  const behind = match.input?.slice((match.index ?? 0) + match[0].length) ?? "";
  return { ...parted, words: withFormulasApart(parted.words, behind.trim() !== "") };
}

function partsOfText(
  paragraph: Element,
  { 0: phrase, index = 0, input = "" }: RegExpMatchArray,
  text: string,
  isEntry: boolean,
): Parted {
  const asLines = { above: [], words: text, below: [] };
  // A control may be for one paragraph only.
  const isWhole = isEntry || !nearest(paragraph, ["sdt"]);
  if (paragraph.nodeName !== "w:p" || !text.includes("\n") || !isWhole) return asLines;
  if (input.includes("\n")) return isEntry ? besideQuestion({ phrase, index, input }, text) : asLines;
  const given = text.split("\n");
  const before = input.slice(0, index).trim();
  const isBehindLabel = before !== "" && !before.replace(LABEL, "");
  const same = isBehindLabel ? given.findIndex((line) => oneSpaced(line) === oneSpaced(phrase)) : 0;
  const own = before ? Math.max(0, same) : ownLineOf(given, phrase);
  // The paragraph's own blanks stand before the phrase.
  const isSetIn = index > 0 && !input.slice(0, index).trim();
  const lines = given.map((line, place) => (isSetIn && place === own ? line.trimStart() : line));
  const [words = "", ...below] = lines.slice(own);
  const above = lines.slice(0, own).filter((line) => line.trim());
  if (!below.length) return { above, words, below };
  const isLast = !input.slice(index + phrase.length).trim();
  const isStill = withoutNumbers(words).includes(withoutNumbers(phrase)) || isSameClause(words, phrase);
  // "(to be added)" is none, and what takes its place may be a text.
  const isReplaced =
    input.trim() === phrase.trim() &&
    isWholeText(
      lines.filter((line) => line.trim()),
      textsAround(paragraph).length > 0,
    );
  const goesOn = isStill || isReplaced || below.some(hasHeading) || (isSentence(words) && isSentence(phrase));
  const isNext = isLast && (isEntry || (goesOn && below.every((line) => line.trim())));
  const added = below.filter((line) => line.trim());
  // Its own words, which only go into two paragraphs, keep their notes and their look.
  const isParted = !isStill && added.every((line) => isMostlyIn(line, phrase));
  if (isNext && !isParted) return { above, words, below: added };
  const rest = lines.slice(own).join("\n");
  const all = input.slice(0, index) + rest + input.slice(index + phrase.length);
  // What stands behind the phrase goes into the new paragraph.
  const asParagraphs = (text: string) => (isLast ? text.trimEnd() : text).replace(/\s*\n\s*/g, NEW_PARAGRAPH);
  if (isEntry) return { above, words: asParagraphs(rest), below: [] };
  const ended = (text: string) => (isAboveFormula(paragraph) ? `${text.trimEnd()}.` : text);
  if (!isSentence(ended(input)) || !isRunningText(ended(all))) return { above, words: rest, below: [] };
  const between = below.slice(0, -1).filter((line) => line.trim());
  return between.every(isSentence)
    ? { above, words: asParagraphs(rest), below: [] }
    : { above, words: asParagraphs(`${words}\n${below.at(-1)}`), below: [], between };
}

/**
 * A question may hold its answers to choose, each in a line of its own. What comes above its first line, or below its answers
 * without a letter, is another question.
 */
function besideQuestion(
  { phrase, index, input }: { readonly phrase: string; readonly index: number; readonly input: string },
  text: string,
): Parted {
  const isFirst = !input.slice(0, index).trim();
  if (isFirst && text.endsWith(`\n${phrase}`))
    return { above: questionsIn(text.slice(0, -phrase.length)), words: phrase, below: [] };
  const below = text.startsWith(`${phrase}\n`) ? questionsIn(text.slice(phrase.length)) : [];
  const isLast = !input.slice(index + phrase.length).trim();
  const isOther = letterOf(phrase.split("\n").at(-1) ?? "") && below[0] && !letterOf(below[0]);
  return isLast && isOther ? { above: [], words: phrase, below } : { above: [], words: text, below: [] };
}

/** Each with its answers, where any has some. */
function questionsIn(text: string): string[] {
  const lines = text.split("\n").filter((one) => one.trim());
  if (!lines.some(letterOf)) return lines;
  const questions: string[][] = [];
  for (const line of lines) {
    const last = questions.at(-1);
    if (last && (letterOf(line) || !letterOf(last.at(-1) ?? ""))) last.push(line);
    else questions.push([line]);
  }
  return questions.map((question) => question.join("\n"));
}

/** A question that moves with its answers is one line again. */
export function withLinesThatMove(lines: readonly string[], phrases: Iterable<string>): string[] {
  const joined = [...lines];
  for (const phrase of phrases) {
    const { length } = phrase.split("\n");
    const isSame = (_: string, place: number) =>
      wordsAlone(joined.slice(place, place + length).join("")) === wordsAlone(phrase);
    const place = length > 1 ? joined.findIndex(isSame) : -1;
    if (place >= 0) joined.splice(place, length, joined.slice(place, place + length).join("\n"));
  }
  return joined;
}

/** "The load follows from" is a sentence with the formula below it, which may have a number in its table. */
function isAboveFormula(paragraph: Element): boolean {
  const next = besideIt(paragraph, "nextSibling");
  return (
    next !== null &&
    hasFormula(next) &&
    elementsIn(next, "t").every(
      (piece) => nearest(piece, ["oMath"]) || !/\p{L}{2}/u.test(piece.textContent ?? ""),
    )
  );
}

/** Sentences, and headings between them. The lines of an address have none below each. */
function isRunningText(text: string): boolean {
  const lines = text.split("\n").filter((line) => line.trim());
  return lines.every((line, place) => isSentence(line) || (place > 0 && isSentence(lines[place + 1] ?? "")));
}

/** Right below `place` or above it, and `like` another one, so that a new clause gets the next number. */
export function addParagraph(
  place: Element,
  text: string,
  tracking: Tracking | null,
  {
    like = place,
    isAbove = false,
    linked,
  }: {
    readonly like?: Element | undefined;
    readonly isAbove?: boolean;
    /** Those that a picture, table or signature below them keeps on its page, which is no part of their look. */
    readonly linked?: ReadonlySet<Element>;
  } = {},
): Element {
  const paragraph = elementLike(place, "p");
  place.parentNode?.insertBefore(paragraph, isAbove ? place : place.nextSibling);
  noteNewLine(paragraph, place);
  const format = childOf(like, "pPr")?.cloneNode(true) as Element | undefined;
  if (format) paragraph.appendChild(format);
  const ofOnePlace = ["sectPr", "pPrChange", "pageBreakBefore", "ins", "del"];
  if (linked?.has(like)) ofOnePlace.push("keepNext");
  remove(...ofOnePlace.flatMap((name) => elementsIn(paragraph, name)));
  // The last paragraph of a section ends it, often with the page.
  const section = isAbove ? [] : elementsIn(place, "sectPr");
  remove(...section);
  if (tracking) markEnd(section.length ? place : paragraph, "ins", tracking);
  for (const one of section)
    (
      childOf(paragraph, "pPr") ?? paragraph.insertBefore(elementLike(place, "pPr"), paragraph.firstChild)
    ).appendChild(one);
  const mark = tracking ? paragraph.appendChild(markLike(place, "ins", tracking)) : paragraph;
  const blanks = blanksBefore(like);
  for (const [part, look] of inLooksOf(like, blanks ? blanks + text.trimStart() : text)) {
    const [run, words] = [elementLike(place, "r"), elementLike(place, "t")];
    mark.appendChild(run);
    if (look) run.appendChild(look.cloneNode(true));
    run.appendChild(words);
    setText(words, part);
  }
  closeTabs(paragraph);
  return paragraph;
}

/** A bookmark may begin right before its paragraph, and would lead to what comes between them. */
export function takeBookmarksBefore(paragraph: Element): void {
  const format = childOf(paragraph, "pPr");
  const first = format ? format.nextSibling : paragraph.firstChild;
  while (paragraph.previousSibling?.localName === "bookmarkStart")
    paragraph.insertBefore(paragraph.previousSibling, first);
}

/**
 * What keeps a text on the page of the picture, table or signature right below it. That of a heading or a question goes wherever
 * one like it stands.
 */
function linkBelow(paragraph: Element): Element | undefined {
  const link = childOf(childOf(paragraph, "pPr") ?? paragraph, "keepNext");
  const below = paragraphBeside(paragraph, "nextSibling");
  const isText = () =>
    isSentence(textOfParagraph(paragraph)) &&
    !textsAround(paragraph).length &&
    !(below && letterOf(textOfParagraph(below)));
  return link && (isThing(besideIt(paragraph, "nextSibling")) || isText()) ? link : undefined;
}

/** Each line with the paragraph that it became. */
type Added = [line: string, paragraph: Element][];

export function addAbove(
  next: Element,
  lines: readonly string[],
  tracking: Tracking | null,
  unclear: UnclearLooks,
): Added {
  takeBookmarksBefore(next);
  const models = modelsAbove(next, lines, unclear);
  const linked = new Set(models.filter(linkBelow));
  return lines.map((line, index) => [
    line,
    addParagraph(next, line, tracking, { like: models[index], isAbove: true, linked }),
  ]);
}

export function addBelow(
  paragraph: Element,
  lines: readonly string[],
  tracking: Tracking | null,
  unclear: UnclearLooks,
): Added {
  const models = modelsBelow(paragraph, lines, unclear);
  const linked = new Set(models.filter(linkBelow));
  const link = linkBelow(paragraph);
  const added = lines
    .map((line, index) => [line, models[index]] as const)
    .toReversed()
    .map(([line, like]): Added[number] => [line, addParagraph(paragraph, line, tracking, { like, linked })]);
  const last = added[0]?.[1];
  if (link && last) keepWithNext(last, link.cloneNode(true) as Element);
  // Who refuses the new ones has the old one above the picture again.
  if (link && !tracking) remove(link);
  return added;
}

function keepWithNext(paragraph: Element, link: Element): void {
  const format =
    childOf(paragraph, "pPr") ??
    (paragraph.insertBefore(elementLike(paragraph, "pPr"), paragraph.firstChild) as Element);
  remove(...childrenOf(format).filter(({ localName }) => localName === "keepNext"));
  format.insertBefore(link, childOf(format, "pStyle")?.nextSibling ?? format.firstChild);
}

const MAX_TITLE = 80;
/** A Chinese one says as much with a quarter of the letters, and has no comma. */
const isTitle = (text: string) =>
  text.length + 3 * (text.match(/\p{sc=Han}/gu)?.length ?? 0) <= MAX_TITLE && !text.includes("，");

/** Where a number or a title may end with this sign. Chinese has no space behind it. */
const endsIn = (text: string, sign: string): number[] =>
  [...text.matchAll(/\p{P}+(?:(?=\s)|(?<=[、-〟！-･]))/gu)]
    .filter(([found]) => found.endsWith(sign))
    .map(({ 0: found, index }) => index + found.length);

/** How far a line begins like "Article 5" or "第五条", with another number. */
function endOfNumber(line: string, title: string): number {
  const words = title.split(NUMBER).map((part) => escapeRegExp(part).replace(/\s+/gu, "\\s*"));
  if (words.length < 2) return 0;
  return new RegExp(`^${words.join(`(?:${NUMBER.source})`)}`, "u").exec(line)?.[0].length ?? 0;
}

/**
 * How far a title like that of another line goes in a new one: up to the same sign, which may be the first that stands behind
 * the title. A line without a title may only have a number like the other's.
 */
function endOfTitle(line: string, title: string, next: string): number {
  const [blank = ""] = /\s*$/u.exec(title) ?? [];
  const [behind = ""] = (!blank && /^\p{P}+/u.exec(next)) || [];
  const whole = `${title.trimEnd()}${behind} `;
  const sign = /\p{P}(?= $)/u.exec(whole)?.[0];
  if (!sign) return endOfNumber(line, title);
  const ends = endsIn(line, sign).filter((at) => isTitle(line.slice(0, at)) && line.slice(at).trim());
  const end = ends[endsIn(whole, sign).length - 1] ?? ends.at(-1);
  if (end) return end - behind.length + blank.length;
  const [first = 0, own = 0] = [whole, line].map((text) => endsIn(text, "")[0]);
  const isNumber = whole.charAt(first - 1) === line.charAt(own - 1) && !/[,;，；]/.test(line.charAt(own - 1));
  return isNumber && isTitle(line.slice(0, own)) && line.slice(own).trim() ? own : 0;
}

/**
 * Where a clause begins with a title in bold, such as "Liability." or "2. Law.", or "QUINTA.-" and one below a line, the new one
 * does too.
 */
function inLooksOf(before: Element, text: string): [part: string, look: Element | undefined][] {
  const lookOf = (piece: Element | undefined) => piece && childOf(piece.parentNode as Element, "rPr");
  // A hidden note at its end would hide the new clause.
  const isShown = (piece: Element) => !elementsIn(piece.parentNode as Element, "vanish").length;
  const pieces = piecesOf(before).filter((piece) => piece.textContent?.trim() && isShown(piece));
  const groups: { readonly look: Element | undefined; readonly pieces: Element[] }[] = [];
  for (const piece of pieces) {
    const [last, look] = [groups.at(-1), lookOf(piece)];
    if (last && String(last.look ?? "") === String(look ?? "")) last.pieces.push(piece);
    else groups.push({ look, pieces: [piece] });
  }
  // Not the last piece, which may be a link or the one bold word.
  const usualIn = (some: readonly Element[]) =>
    lookOf(usualOf(some.map((piece) => ({ piece, letters: piece.textContent?.length ?? 0 }))));
  const parts: [string, Element | undefined][] = [];
  let rest = text;
  const usual = usualIn(groups.length > 1 ? groups.slice(1).flatMap((group) => group.pieces) : pieces);
  // Between its pieces there may be a tab.
  const textOf = (some: readonly Element[]) => some.map((one) => one.textContent).join(" ");
  for (const [place, { look, pieces: own }] of groups.slice(0, -1).entries()) {
    const end = endOfTitle(rest, textOf(own), textOf(groups[place + 1]?.pieces ?? []));
    if (!end || String(look) === String(usual)) break;
    parts.push([rest.slice(0, end), look]);
    rest = rest.slice(end);
  }
  return [...parts, [rest, parts.length ? usual : usualIn(pieces)]];
}

/** A number that a line has only got now looks like those of the lines beside it. */
export function dressNewNumber(paragraph: Element, before = ""): void {
  const text = textOfParagraph(paragraph);
  const kind = text === before ? "" : kindOfNumber(text);
  if (!kind || kindOfNumber(before)) return;
  const beside = (["previousSibling", "nextSibling"] as const).map((side) =>
    paragraphBeside(paragraph, side),
  );
  const like = beside.find((one) => one && kindOfNumber(textOfParagraph(one)) === kind);
  const [[number, look] = [""], ...others] = like ? inLooksOf(like, text) : [];
  const [piece] = piecesOf(paragraph);
  const [own, words] = [piece?.parentNode as Element | undefined, piece?.textContent ?? ""];
  const isLike = own && String(childOf(own, "rPr") ?? "") === String(look ?? "");
  if (!piece || !own || isLike || !others.length || !words.startsWith(number)) return;
  const [run, fresh] = [elementLike(piece, "r"), elementLike(piece, "t")];
  own.parentNode?.insertBefore(run, own);
  if (look) run.appendChild(look.cloneNode(true));
  run.appendChild(fresh);
  setText(fresh, number);
  setText(piece, words.slice(number.length));
}

const PLACES_OF_OTHERS = ["bookmarkStart", "bookmarkEnd", "commentRangeStart", "commentRangeEnd"];
const NOTES = ["footnoteReference", "endnoteReference"];

/** Pictures, and fields that Word itself fills, such as a page number. */
function hasMoreThanText(paragraph: Element): boolean {
  const marks = elementsIn(paragraph, "fldChar").map((mark) => mark.getAttribute("w:fldCharType"));
  const countOf = (kind: string) => marks.filter((mark) => mark === kind).length;
  const fields = elementsIn(paragraph, "fldSimple");
  return (
    countOf("separate") < countOf("begin") ||
    fields.some((field) => !elementsIn(field, "r").length) ||
    thingsBesideText(paragraph).some((one) => !nearest(one, GONE))
  );
}

/** Beside the next paragraph they would speak of other words. */
function commentsWithin(paragraph: Element): Element[] {
  const idsOf = (name: string) => elementsIn(paragraph, name).map((one) => one.getAttribute("w:id"));
  const [starts, ends] = [idsOf("commentRangeStart"), idsOf("commentRangeEnd")];
  return ["commentRangeStart", "commentRangeEnd", "commentReference"]
    .flatMap((name) => elementsIn(paragraph, name))
    .filter((one) => {
      const id = one.getAttribute("w:id");
      return starts.includes(id) === ends.includes(id);
    });
}

/** Or it goes with it, as a table does that is struck out itself, or will be. */
const canJoin = (next: Element | null): boolean =>
  next?.localName === "p" ||
  (next?.localName === "tbl" &&
    (placedByNumber.has(next) || elementsIn(next, "trPr").some((format) => childOf(format, "del"))));

/** Else a clause whose text is gone would leave an empty line with its number. */
export function removeEmptied(paragraph: Element, isEntry: boolean, tracking: Tracking | null): void {
  const has = (name: string) => elementsIn(paragraph, name).length > 0;
  if (hasMoreThanText(paragraph)) return;
  const fields = elementsIn(paragraph, "fldSimple");
  if (!tracking) {
    remove(...fields, ...NOTES.flatMap((name) => elementsIn(paragraph, name)), ...piecesOf(paragraph));
    remove(...tabsIn(paragraph), ...commentsWithin(paragraph));
    joinWithNext(paragraph);
  } else {
    for (const field of fields) openField(field);
    for (const run of elementsIn(paragraph, "r")) if (!nearest(run, ["del"])) markRemoved(run, tracking);
    // All of it was hidden.
    if (!has("delText") && !PLACES_OF_OTHERS.some(has)) joinWithNext(paragraph);
    else if (!has("sectPr") && canJoin(besideIt(paragraph, "nextSibling"))) {
      markEnd(paragraph, "del", tracking);
      return;
    }
  }
  // The last paragraph of a text, a section or a cell stays.
  if (isEntry && paragraph.parentNode) takeNumber(paragraph, tracking);
}

/** What moves along right below a clause. */
const blocksBelow = new WeakMap<Element, readonly Element[]>();
/** What moves along right above it: the rest of the figure whose caption it is. */
const blocksAbove = new WeakMap<Element, readonly Element[]>();

/** Such as a table, an empty line, or a formula on a line of its own, which a phrase may leave out. */
const isNamedByNoPhrase = (block: Element): boolean =>
  block.localName === "tbl" ||
  (block.localName === "p" &&
    (isFormulaAlone(block) || !textIn("as it lies there", block).trim()) &&
    !elementsIn(block, "sectPr").length);

/** "where $x$ is the speed" goes on from a formula, but below the last line that moves it may begin the next question. */
const mayGoOn = (block: Element, clauses: ClauseNumbers) => hasFormula(block) && !rankOf(block, clauses);

interface Leaving {
  readonly moving: ReadonlyMap<Element, string>;
  readonly figureOf: ReadonlyMap<Element, readonly Element[]>;
  /** Also one that comes in with another number, or not at all. */
  readonly isGoing: (paragraph: Element) => boolean;
  /** Tables and pictures that the new wording has beside the same line. */
  readonly named: ReadonlySet<Element>;
  readonly clauses: ClauseNumbers;
}

/** What has no words of its own to go by, and so goes where its clause goes. */
const isPartOfClause = (block: Element, { figureOf, clauses }: Leaving): boolean =>
  (figureOf.has(block) || isNamedByNoPhrase(block)) && !isCountedWithClauses(block, clauses);

/**
 * Those between two clauses that move, and a table or a picture right below its caption or at the end of its chapter. A figure
 * goes as a whole: with `own` blocks of that whose caption the clause is, and not at all where it moves by itself.
 */
function blocksThatMove(clause: Element, own: readonly Element[], leaving: Leaving): Element[] {
  const { moving, figureOf, named, clauses } = leaving;
  const between: (readonly Element[])[] = [];
  const movesItself = (block: Element) =>
    placedByNumber.has(block) || (figureOf.get(block) ?? [block]).some((one) => moving.has(one));
  let end = besideIt(own.at(-1) ?? clause, "nextSibling");
  while (end && !movesItself(end) && (isPartOfClause(end, leaving) || mayGoOn(end, clauses))) {
    const group = figureOf.get(end) ?? [end];
    between.push(group);
    end = besideIt(group.at(-1) ?? end, "nextSibling");
  }
  if (end && movesItself(end)) return [...own, ...between.flat()];
  const isOther = ([block]: readonly Element[]) => block !== undefined && !isPartOfClause(block, leaving);
  const other = between.findIndex(isOther);
  const groups = other < 0 ? between : between.slice(0, other);
  const next = between[other]?.[0] ?? end;
  const isFilled = (group: readonly Element[]) =>
    group.some((one) => one.localName === "tbl" || hasFormula(one) || hasOtherThanText(one));
  // Behind the whole text stand the signatures.
  const rank = next?.localName === "p" ? rankOf(next, clauses) : "";
  const isAtEnd = rank !== "" && isInMovingChapter(clause, rank, leaving);
  const isCaption =
    !own.length && isFilled(groups[0] ?? []) && captionLineOf(clause).some((one) => one.isAboveTable);
  // Empty lines are room to write on, or part a clause from the next one. The end of a page stays.
  const endOfPage = [...groups.map((group) => group.some(isPageEnd)), true].indexOf(true);
  const last = isAtEnd
    ? Math.max(groups.findLastIndex(isFilled), endOfPage - 1)
    : Math.max(
        groups.findLastIndex((group) => group.some((one) => named.has(one))),
        isCaption ? 0 : -1,
      );
  return [...own, ...groups.slice(0, last + 1).flat()];
}

/** Up to the heading that has the same `rank` as the next one, since a table below "b)" may be that of the whole clause. */
function isInMovingChapter(clause: Element, rank: string, leaving: Leaving): boolean {
  const { isGoing, clauses } = leaving;
  for (let one: Element | null = clause; one; one = besideIt(one, "previousSibling")) {
    if (isPartOfClause(one, leaving) || mayGoOn(one, clauses)) continue;
    if (!isGoing(one)) return false;
    if (textsAround(one).length || rankOf(one, clauses) === rank) return true;
  }
  return false;
}

const wordsAlone = (text: string) => text.replace(/[\s\p{Co}]+/gu, "");

/**
 * Whoever takes a clause out names its lines one by one, and another clause may have a line with the same words, such as "This
 * survives the contract." The one is meant that stands right below another line that goes, or else right above one. Nothing
 * tells of a line that has no such place: all of them go.
 */
function linesOfOthers(going: ReadonlyMap<Element, string>): Set<Element> {
  const lines = new Map<string, Element[]>();
  for (const [one, phrase] of going) lines.set(phrase, [...(lines.get(phrase) ?? []), one]);
  const meant = new Set([...lines.values()].flatMap((same) => (same.length === 1 ? same : [])));
  const unclear = new Map([...lines].filter(([, same]) => same.length > 1));
  const others = new Set<Element>();
  for (const [side, order] of [
    ["previousSibling", [...going.keys()]],
    ["nextSibling", [...going.keys()].toReversed()],
  ] as const) {
    for (const one of order) {
      const beside = unclear.has(going.get(one) ?? "") && paragraphBeside(one, side);
      if (beside && meant.has(beside)) meant.add(one);
    }
    for (const [phrase, same] of unclear) {
      if (!same.some((one) => meant.has(one))) continue;
      for (const one of same) if (!meant.has(one)) others.add(one);
      unclear.delete(phrase);
    }
  }
  return others;
}

interface Moving {
  /** With their phrases. */
  readonly moving: Map<Element, string>;
  /** Others with the same words as one of these, or as one that goes. */
  readonly staying: ReadonlySet<Element>;
}

/** Paragraphs that go out in one place while the same words come in at another. */
export function clausesThatMove(
  paragraphs: readonly Element[],
  changes: ReadonlyMap<string, string>,
  { named, clauses, isEverywhere }: Pick<Leaving, "named" | "clauses"> & { readonly isEverywhere: boolean },
): Moving {
  const lines = [...changes.values()]
    .filter((text) => text.includes("\n"))
    .flatMap((text) => text.split("\n"));
  const comingIn = new Set(lines.map(wordsAlone));
  const isWithin = (phrase: string) =>
    phrase.includes("\n") && [...changes.values()].some((text) => `\n${text}\n`.includes(`\n${phrase}\n`));
  const goingOut = [...changes].flatMap(([phrase, text]) => (text ? [] : phrase));
  const phrases = new Map(goingOut.map((phrase) => [wordsAlone(phrase), phrase]));
  // The extracted text shows what somebody has added in tracked changes apart from the paragraph's own words.
  const phraseOf = (paragraph: Element) => {
    const text = textOfParagraph(paragraph);
    const own = text && textIn("all rejected", paragraph);
    return phrases.get(wordsAlone(text)) ?? phrases.get(wordsAlone(own));
  };
  const going = new Map(
    paragraphs.flatMap((paragraph) => {
      const phrase = phrases.size > 0 && paragraph.nodeName === "w:p" && phraseOf(paragraph);
      return phrase ? [[paragraph, phrase]] : [];
    }),
  );
  const isMoving = (phrase: string) => comingIn.has(wordsAlone(phrase)) || isWithin(phrase);
  const sameLines = isEverywhere ? [] : [...linesOfOthers(going)];
  const texts = sameLines.length ? paragraphs.filter((one) => !going.has(one)).map(textOfParagraph) : [];
  // What stands within other lines too is a word or a name, and goes everywhere.
  const isWord = (phrase: string) => !isMoving(phrase) && texts.some((text) => text.includes(phrase));
  const words = new Set([...new Set(sameLines.map((one) => going.get(one) ?? ""))].filter(isWord));
  const staying = new Set(sameLines.filter((one) => !words.has(going.get(one) ?? "")));
  const moving = new Map([...going].filter(([one, phrase]) => isMoving(phrase) && !staying.has(one)));
  const parents = new Set([...moving.keys()].map((clause) => clause.parentNode as Element));
  const figures = [...parents]
    .flatMap((parent) => figuresIn(childrenOf(parent)))
    .map((figure) => figure.filter((block) => !placedByNumber.has(block)));
  const figureOf = new Map(figures.flatMap((figure) => figure.map((block) => [block, figure])));
  const own = new Map<Element, Element[]>();
  for (const figure of figures) {
    const captions = figure.filter((block) => moving.has(block));
    const [first] = captions;
    const comesInAt = (block: Element) => changes.get(textOfParagraph(block))?.split("\n") ?? [];
    // A caption may only change places with the other one of its figure.
    const isWithin = captions.some((one) => figure.flatMap(comesInAt).includes(textOfParagraph(one)));
    if (!first || isWithin) continue;
    const place = figure.indexOf(first);
    blocksAbove.set(first, figure.slice(0, place));
    let caption = first;
    for (const block of figure.slice(place))
      if (moving.has(block)) caption = block;
      else own.set(caption, [...(own.get(caption) ?? []), block]);
  }
  const isGoing = (one: Element) => moving.has(one) || changes.get(textOfParagraph(one)) === "";
  const leaving = { moving, figureOf, isGoing, named, clauses };
  for (const clause of moving.keys()) {
    blocksBelow.set(clause, blocksThatMove(clause, own.get(clause) ?? [], leaving));
    const above = besideIt(clause, "previousSibling");
    if (!above || !named.has(above) || blocksAbove.has(clause)) continue;
    if (![...moving.keys()].some((one) => blocksBelow.get(one)?.includes(above)))
      blocksAbove.set(clause, [above]);
  }
  return { moving, staying };
}

/**
 * To be called before clauses move. Its answer after that is what stood between two of them and does not now that both stand
 * in the new place, in the same order, and a picture that nobody could tell to be that of the caption below it.
 */
export function watchBetween(moving: ReadonlyMap<Element, string>): () => Element[] {
  const nextOf = (clause: Element) => {
    const between: Element[] = [];
    let next = besideIt(clause, "nextSibling");
    for (; next && !moving.has(next); next = besideIt(next, "nextSibling")) between.push(next);
    return { next, between };
  };
  const pictureOver = (clause: Element) => {
    const above = besideIt(clause, "previousSibling");
    const isOwn = isPicture(above) && captionWordsOf(clause)?.number && !blocksBelow.get(clause)?.length;
    return isOwn ? above : null;
  };
  const before = [...moving.keys()].map((clause) => ({
    clause,
    picture: pictureOver(clause),
    ...nextOf(clause),
  }));
  return () =>
    before.flatMap(({ clause, next, between, picture }) => {
      const now = nextOf(clause);
      const isBeside = !picture || besideIt(clause, "previousSibling") === picture;
      return [
        ...(next && now.next === next ? between.filter((one) => !now.between.includes(one)) : []),
        ...(isBeside ? [] : [picture]),
      ];
    });
}

/** The clause that a new paragraph in this `place` is. With several of the same words, nobody can tell. */
export function clauseFor(
  [line, place]: Added[number],
  moving: ReadonlyMap<Element, string>,
  tracking: Tracking | null,
): Element | null {
  const [clause, ...others] = [...moving.keys()].filter(
    (one) =>
      one.ownerDocument === place.ownerDocument && wordsAlone(moving.get(one) ?? "") === wordsAlone(line),
  );
  if (!clause || others.length) return null;
  // What no mark can strike out stays where it is.
  return tracking && (nearest(clause, CHANGED) || hasMoreThanText(clause)) ? null : clause;
}

/** In the place of a new paragraph with the same words, it keeps its notes and the references to it. */
export function moveClause(
  clause: Element,
  place: Element,
  isEntry: boolean,
  tracking: Tracking | null,
): void {
  takeBookmarksBefore(clause);
  const format = childOf(clause, "pPr") ?? clause.insertBefore(elementLike(clause, "pPr"), clause.firstChild);
  const left = clause.cloneNode(true) as Element;
  const others = childrenOf(left).filter(({ localName }) => localName !== "pPr");
  remove(
    ...(tracking
      ? [...PLACES_OF_OTHERS, "commentReference"].flatMap((name) => elementsIn(left, name))
      : others),
  );
  // No two paragraphs may have the same.
  left.removeAttribute("w14:paraId");
  clause.parentNode?.replaceChild(left, clause);
  place.parentNode?.replaceChild(clause, place);
  remove(...elementsIn(clause, "sectPr"));
  if (tracking) {
    remove(...CHANGED.flatMap((name) => elementsIn(format as Element, name)));
    // Others' changes wait in the old place.
    acceptWithin(clause);
    for (const run of elementsIn(clause, "r")) wrapAsNew(run, tracking);
    if (elementsIn(place, "ins").some(({ parentNode }) => parentNode?.localName === "rPr"))
      markEnd(clause, "ins", tracking);
  }
  for (const section of elementsIn(place, "sectPr")) format.appendChild(section);
  movedBlocks.add(clause);
  const parent = clause.parentNode;
  for (const block of (blocksBelow.get(clause) ?? []).toReversed())
    moveBlock(block, { parent, next: clause.nextSibling }, tracking);
  for (const block of blocksAbove.get(clause) ?? []) moveBlock(block, { parent, next: clause }, tracking);
  removeEmptied(left, isEntry, tracking);
}

/** One that began in a clause and ended behind it would end before it begins, once that clause has moved. */
export function mendBookmarks(text: Document): void {
  const open = new Set<string | null>();
  const early = new Map<string | null, Element>();
  for (const mark of elementsIn(text, "*")) {
    const id = mark.getAttribute("w:id");
    if (mark.localName === "bookmarkEnd" && !open.delete(id)) early.set(id, mark);
    if (mark.localName !== "bookmarkStart") continue;
    const end = early.get(id);
    if (end) nearest(mark, ["p"])?.appendChild(end);
    else open.add(id);
    early.delete(id);
  }
}

/** Not the places where tabs stop, which lie in the format. */
const tabsIn = (paragraph: Element) =>
  elementsIn(paragraph, "tab").filter(
    (tab) => tab.parentNode?.localName === "r" && nearest(tab, ["p"]) === paragraph && !nearest(tab, ["del"]),
  );

const TYPED_NUMBER = /^\s*(?:§+\s*)?\(?(?:\p{N}{1,3}(?:\.\p{N}{1,3})*[a-z]?|\p{L})[.):]*\s*$/u;

/** Where a clause was numbered by hand, with "(1)" or "§ 7" before a tab, and all its words are gone. */
export function isNumberLeft(paragraph: Element, before: string): boolean {
  const text = textOfParagraph(paragraph);
  const hadWords = before.startsWith(text) && /\p{L}{2}/u.test(before.slice(text.length));
  return hadWords && TYPED_NUMBER.test(text) && (tabsIn(paragraph).length > 0 || /\(.+\)\s*$/.test(text));
}

/** So that a phrase with tabs, copied from the extracted text, is found. */
export function openTabs(paragraph: Element): void {
  for (const tab of tabsIn(paragraph)) tab.parentNode?.replaceChild(elementLike(tab, "t", "\t"), tab);
}

export function closeTabs(paragraph: Element): void {
  for (const piece of ["t", "delText"].flatMap((name) => elementsIn(paragraph, name))) {
    const parts = piece.prefix === "w" ? (piece.textContent ?? "").split(/(\t)/) : [];
    if (parts.length < 2) continue;
    for (const part of parts.filter(Boolean)) {
      const one =
        part === "\t" ? elementLike(piece, "tab") : elementLike(piece, piece.localName ?? "t", part);
      if (part !== "\t") one.setAttribute("xml:space", "preserve");
      piece.parentNode?.insertBefore(one, piece);
    }
    remove(piece);
  }
}

const BEFORE_NUMBER = ["pStyle", "keepNext", "keepLines", "pageBreakBefore", "framePr", "widowControl"];

/** 0 takes away the number that a style gives, too. */
const takeNumber = (paragraph: Element, tracking: Tracking | null) =>
  trackFormat(paragraph, "pPr", {
    tracking,
    change: () => numberIn(paragraph, { list: "0", level: 0 }),
  });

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
