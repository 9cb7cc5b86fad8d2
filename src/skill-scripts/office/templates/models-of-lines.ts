/* Which paragraph of the file a new line plays the same part as, and so looks like. */
import type { Element } from "@xmldom/xmldom";
import { elementLike, elementsIn } from "../office-package.ts";
import { captionWordsOf, isThing } from "../word/captions.ts";
import type { ClauseNumbers } from "../word/clause-numbers.ts";
import { kindOfNumber, wordsBehindNumber } from "../word/clause-rows.ts";
import { facesIn, lookOfLine } from "../word/faces.ts";
import { mostOf } from "../word/headings-by-hand.ts";
import { SIGNS } from "./differences.ts";
import { besideIt } from "./final-text.ts";
import { hasHeading } from "./new-headings.ts";
import {
  childrenOf,
  formulaAround,
  hasFormula,
  hasOtherThanText,
  piecesOf,
  textOfParagraph,
  wordsBesideFormulas,
} from "./paragraphs.ts";

type Side = "previousSibling" | "nextSibling";

/** A letter for private use holds the place of a footnote. */
export const isSentence = (text: string) => /\p{STerm}[\p{P}\p{Co}\s]*$/u.test(text);

/** Such a letter holds the place of a formula, too, which has no words that could look wrong. */
const isPlaceAlone = (text: string) => /^[\p{Co}\s]+$/u.test(text);

/** Its new words may still have signs around them. */
const textOf = (paragraph: Element) => textOfParagraph(paragraph).replace(SIGNS, "");

const faceOf = facesIn(null);
const lookOf = (paragraph: Element) => lookOfLine(paragraph, faceOf);

/** What stands next to it behind empty lines. */
function blockBeside(paragraph: Element, side: Side): Element | null {
  let other = besideIt(paragraph, side);
  while (other?.localName === "p" && !textOfParagraph(other)) other = besideIt(other, side);
  return other;
}

export function paragraphBeside(paragraph: Element, side: Side): Element | null {
  const other = blockBeside(paragraph, side);
  return other?.localName === "p" ? other : null;
}

/** As many paragraphs to each side show what is a heading here. */
const NEAR = 12;

/**
 * A heading may end in a full stop, too. Then others like it stand among longer texts, and no two of them below each other.
 */
function isAmongTexts(heading: Element, text: Element): boolean {
  const beside = (side: Side) => {
    const found: Element[] = [];
    for (
      let one = paragraphBeside(heading, side);
      one && found.length < NEAR;
      one = paragraphBeside(one, side)
    )
      found.push(one);
    return found;
  };
  const near = [...beside("previousSibling").toReversed(), heading, ...beside("nextSibling")];
  const looks = near.map(lookOf);
  const [own, other] = [heading, text].map(lookOf);
  const isAlone = looks.every((look, index) => look !== own || looks[index + 1] !== own);
  const lengthOf = (wanted: string | undefined) => {
    const same = near.filter((_, index) => looks[index] === wanted);
    return same.reduce((sum, one) => sum + textOf(one).length, 0) / same.length;
  };
  return isAlone && looks.filter((look) => look === own).length > 1 && lengthOf(own) < lengthOf(other);
}

interface Surroundings {
  readonly isHeading: boolean;
  readonly texts: Element[];
}

function surroundingsOf(paragraph: Element): Surroundings {
  const [above, below] = [
    paragraphBeside(paragraph, "previousSibling"),
    paragraphBeside(paragraph, "nextSibling"),
  ];
  const isOther = (one: Element | null): one is Element => one !== null && lookOf(one) !== lookOf(paragraph);
  const texts = [above, below].filter(isOther);
  const text = texts.at(-1);
  const mayBeHeading = !/\p{Po}\s*$/u.test(textOf(paragraph)) || (text && isAmongTexts(paragraph, text));
  return { isHeading: Boolean(mayBeHeading && (!above || isOther(above))), texts };
}

/** The text above and below a heading. Nothing for a paragraph that is none. */
export function textsAround(heading: Element): Element[] {
  const { isHeading, texts } = surroundingsOf(heading);
  return isHeading ? texts : [];
}

const NO_NUMBERS: ClauseNumbers = new Map();

/** What others of its rank have in common, by Word's number, a typed one, or the look of a heading. Empty for a mere text. */
export function rankOf(paragraph: Element, clauses: ClauseNumbers = NO_NUMBERS): string {
  const { label = "", list, level } = clauses.get(paragraph) ?? {};
  if (/[\p{L}\p{N}]/u.test(label)) return `${list} ${level}`;
  const kind = captionWordsOf(paragraph)?.number ? "" : kindOfNumber(textOf(paragraph));
  // An answer to choose stands above the next question as a heading does.
  const mayBeHeading = kind === "" && letterOf(textOf(paragraph)) === "";
  return kind || (mayBeHeading && textsAround(paragraph).length ? `look ${lookOf(paragraph)}` : "");
}

/** "(3.1)" may stand behind it, and "A." before it is an answer to choose. */
export function isFormulaAlone(paragraph: Element): boolean {
  const first = piecesOf(paragraph).find((piece) => piece.textContent?.trim());
  return formulaAround(first) !== null && !wordsBehindNumber(wordsBesideFormulas(paragraph));
}

/** A question may be nothing but a formula or a picture. Word counts it with those that have words. */
export function isCountedWithClauses(block: Element, clauses: ClauseNumbers): boolean {
  const own = clauses.get(block);
  if (!own || !(hasFormula(block) || hasOtherThanText(block)) || wordsBesideFormulas(block)) return false;
  for (const [one, { list, level }] of clauses)
    if (list === own.list && level === own.level && wordsBesideFormulas(one)) return true;
  return false;
}

/** In place of a number, for one that is told to be a heading. */
const HEADING = "#";

/** New lines that may have another look than they should, each with the paragraph that it has its look from. */
export type UnclearLooks = Map<string, string>;

interface Place {
  readonly beside: Element;
  /** Right above the first of the lines. */
  readonly above: Element | null;
  /** For a line that the first one goes on from. */
  readonly like: Element | undefined;
  /** Where no number tells it. */
  readonly usual: (line: string, index: number) => Element;
}

/** "C．不变" and "c) 5 m", where neither is "C" a hundred, nor does the mark belong to what follows. "a.m." is none. */
const LETTERED = /^\s*([A-H])\s?([.．、)）])(?!\p{L}[.．])/iu;

/** Of an answer to choose, or "". */
export const letterOf = (line: string) => LETTERED.exec(line)?.[1] ?? "";

function kindOf(line: string): string {
  const [, letter = "", mark = ""] = LETTERED.exec(line) ?? [];
  return letter ? `${letter < "a" ? "A" : "a"}${mark.normalize("NFKC")}` : kindOfNumber(line);
}

/** The first of the answers to a question, which may all stand in one line. */
const beginsAnswers = (line = "") => /^a$/i.test(letterOf(line));

interface Numbered {
  readonly paragraph: Element;
  readonly text: string;
  readonly kind: string;
}

const lookIn = ({ paragraph }: Numbered) => lookOf(paragraph);

const numberedIn = (parent: Element): Numbered[] =>
  childrenOf(parent)
    .filter((one) => one.localName === "p" && textOf(one).trim())
    .map((paragraph) => {
      const text = textOf(paragraph);
      return { paragraph, text, kind: kindOf(text) };
    });

const isToWriteOn = (text: string) => /^\s*[_.…]{4,}\s*$/.test(text);

/** The nearest one, or a line without any format where there is none: below a question with a number it is no next question. */
function lineToWriteOn(beside: Element): Element {
  const all = childrenOf(beside.parentNode as Element);
  const distanceOf = (one: Element) => Math.abs(all.indexOf(one) - all.indexOf(beside));
  const others = all.filter((one) => one.localName === "p" && isToWriteOn(textOf(one)));
  const [nearest] = others.sort((one, other) => distanceOf(one) - distanceOf(other));
  return nearest ?? elementLike(beside, "p");
}

const isCountedByWord = (paragraph: Element) => elementsIn(paragraph, "numPr").length > 0;

/** With the answers to one question before the next number. A heading may be counted, too, and stands above several. */
function isCountedQuestion(paragraph: Element): boolean {
  if (!isCountedByWord(paragraph)) return false;
  let questions = 0;
  let below = paragraphBeside(paragraph, "nextSibling");
  for (; below && !isCountedByWord(below); below = paragraphBeside(below, "nextSibling"))
    if (beginsAnswers(textOf(below))) questions += 1;
  return questions === 1;
}

/**
 * Typed numbers tell it where there are any: "三、" looks like "二、", and a text without one like those that stand below such a
 * heading.
 */
function modelsOf(lines: readonly string[], place: Place, unclear: UnclearLooks): Element[] {
  const { beside, above, usual } = place;
  let known: readonly Numbered[] | undefined;
  const all = () => {
    known ??= numberedIn(beside.parentNode as Element);
    return known;
  };
  // Without a number, what is no sentence may be a signature as well.
  const nearestFor = (line: string, kind: string, kindAbove: string, isQuestion: boolean) => {
    const here = all().findIndex(({ paragraph }) => paragraph === beside);
    const places = all().flatMap((one, index) => {
      const isBelowSame = all()[index - 1]?.kind === kindAbove;
      const isLike = isSentence(one.text) === isSentence(line);
      const fits =
        one.kind === kind &&
        (isQuestion
          ? beginsAnswers(all()[index + 1]?.text)
          : kind || (isSentence(one.text) && (isLike || isBelowSame)));
      return fits ? { ...one, isLike, isBelowSame, distance: Math.abs(index - here) } : [];
    });
    const [nearest] = places.sort(
      (one, other) =>
        Number(other.isLike) - Number(one.isLike) ||
        Number(other.isBelowSame) - Number(one.isBelowSame) ||
        one.distance - other.distance,
    );
    // The last answer to a question may end a page, and the others don't.
    const isSame = (one: Numbered) =>
      letterOf(one.text) === letterOf(line) && nearest && lookIn(one) === lookIn(nearest);
    return (places.find(isSame) ?? nearest)?.paragraph;
  };
  let kindAbove = above ? kindOf(textOf(above)) : "";
  let like = place.like;
  return lines.map((signed, index) => {
    const line = signed.replace(SIGNS, "");
    if (isToWriteOn(line)) return lineToWriteOn(beside);
    const kind = kindOf(line);
    const usualModel = usual(line, index);
    // Word may count the questions, so that only the answers below tell which lines they are.
    const question = beginsAnswers(lines[index + 1]) && nearestFor(line, kind, kindAbove, true);
    // Above its answers, one may go on in lines that have no number.
    const isWithinOne = question && !kind && !isCountedByWord(question) && isCountedQuestion(usualModel);
    if (question) like = isWithinOne ? usualModel : question;
    else if (kind !== kindAbove || letterOf(line)) like = nearestFor(line, kind, kindAbove, false);
    // Where others have numbers, what stands below a heading without one is a text.
    kindAbove = hasHeading(signed) && all().some((one) => one.kind) ? HEADING : kind;
    const isAnswerAlone = letterOf(line) !== "" && isCountedByWord(usualModel);
    const model = like ?? (isAnswerAlone ? elementLike(beside, "p") : usualModel);
    const words = textOf(model);
    const isAlike = kindOf(words) === kind && (kind || isSentence(words) === isSentence(line));
    // A sentence that looks as most of the text does is one of it.
    const isText = () =>
      isSentence(line) && lookOf(model) === mostOf(all(), lookIn, ({ text }) => text.length);
    if (words && !like && !isAlike && !hasHeading(signed) && !isPlaceAlone(line) && !isText())
      unclear.set(line, words);
    return model;
  });
}

/**
 * The running text nearest to a heading, or a line without any format where there is none. Undefined for a paragraph that is no
 * heading: those stand above something else, and most entries of a list do not.
 */
function textNear(heading: Element): Element | undefined {
  const isTold = hasHeading(textOfParagraph(heading));
  if (!isTold && !surroundingsOf(heading).isHeading) return undefined;
  const [look, below] = [lookOf(heading), paragraphBeside(heading, "nextSibling")];
  const isText = below && isSentence(textOf(below)) && !surroundingsOf(below).isHeading;
  if (isText && lookOf(below) !== look) return below;
  const all = numberedIn(heading.parentNode as Element).map((one) => ({ ...one, look: lookIn(one) }));
  const sentences = all.filter(({ text }) => isSentence(text));
  const usual = mostOf(
    sentences,
    (one) => one.look,
    ({ text }) => text.length,
  );
  const isAboveOther = ({ paragraph }: Numbered) => {
    const next = blockBeside(paragraph, "nextSibling");
    return next?.localName === "p" ? lookOf(next) !== look : isThing(next);
  };
  const alike = all.filter((one) => one.look === look);
  const isOpening = 2 * alike.filter(isAboveOther).length > alike.length;
  if (look === usual || !(isTold || isOpening)) return undefined;
  const here = all.findIndex(({ paragraph }) => paragraph === heading);
  const isUsual = (one: { look: string } | undefined) => one?.look === usual;
  const next = all.slice(here).find(isUsual);
  const last = all.slice(0, here).findLast(isUsual);
  const isNextNearer = next && (!last || all.indexOf(next) - here <= here - all.indexOf(last));
  return (isNextNearer ? next : last)?.paragraph ?? elementLike(heading, "p");
}

/** Right above a heading, such a line belongs to the chapter that ends there. */
const endsChapter = (line: string, next: Element) =>
  isSentence(line) && !isSentence(textOf(next)) && !kindOfNumber(line);

/** A new article looks like the `next` one: its heading like that heading, and its clauses like those below. */
export function modelsAbove(next: Element, lines: readonly string[], unclear: UnclearLooks): Element[] {
  const above = paragraphBeside(next, "previousSibling");
  const clause = textNear(next);
  const isNumbered = kindOfNumber(textOf(next)) !== "";
  const usual = (line: string, index: number) =>
    clause && (index || endsChapter(line, next)) ? clause : next;
  return modelsOf(lines, { beside: next, above, like: (isNumbered && above) || undefined, usual }, unclear);
}

export function modelsBelow(paragraph: Element, lines: readonly string[], unclear: UnclearLooks): Element[] {
  const text = textNear(paragraph);
  // One that has a number as the heading does counts on from it.
  const usual = (line: string) => (text && !kindOf(line) ? text : paragraph);
  return modelsOf(lines, { beside: paragraph, above: paragraph, like: undefined, usual }, unclear);
}
