/* Which paragraph of the file a new line plays the same part as, and so looks like. */
import type { Element } from "@xmldom/xmldom";
import { captionWordsOf } from "../word/captions.ts";
import type { ClauseNumbers } from "../word/clause-numbers.ts";
import { kindOfNumber } from "../word/clause-rows.ts";
import { facesIn, lookOfLine } from "../word/faces.ts";
import { mostOf } from "../word/headings-by-hand.ts";
import { SIGNS } from "./differences.ts";
import { besideIt } from "./final-text.ts";
import { hasHeading } from "./new-headings.ts";
import { childrenOf, textOfParagraph } from "./paragraphs.ts";

type Side = "previousSibling" | "nextSibling";

/** A letter for private use holds the place of a footnote. */
export const isSentence = (text: string) => /\p{STerm}[\p{P}\p{Co}\s]*$/u.test(text);

const faceOf = facesIn(null);
const lookOf = (paragraph: Element) => lookOfLine(paragraph, faceOf);

export function paragraphBeside(paragraph: Element, side: Side): Element | null {
  let other = besideIt(paragraph, side);
  while (other?.localName === "p" && !textOfParagraph(other)) other = besideIt(other, side);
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
    return same.reduce((sum, one) => sum + textOfParagraph(one).length, 0) / same.length;
  };
  return isAlone && looks.filter((look) => look === own).length > 1 && lengthOf(own) < lengthOf(other);
}

/** The text above and below a heading. Nothing for a paragraph that is none. */
export function textsAround(heading: Element): Element[] {
  const [above, below] = [
    paragraphBeside(heading, "previousSibling"),
    paragraphBeside(heading, "nextSibling"),
  ];
  const isOther = (one: Element | null): one is Element => one !== null && lookOf(one) !== lookOf(heading);
  const texts = [above, below].filter(isOther);
  const text = texts.at(-1);
  const isHeading = !/\p{Po}\s*$/u.test(textOfParagraph(heading)) || (text && isAmongTexts(heading, text));
  return isHeading && (!above || isOther(above)) ? texts : [];
}

const NO_NUMBERS: ClauseNumbers = new Map();

/** What others of its rank have in common, by Word's number, a typed one, or the look of a heading. Empty for a mere text. */
export function rankOf(paragraph: Element, clauses: ClauseNumbers = NO_NUMBERS): string {
  const { label = "", list, level } = clauses.get(paragraph) ?? {};
  if (/[\p{L}\p{N}]/u.test(label)) return `${list} ${level}`;
  const kind = captionWordsOf(paragraph)?.number ? "" : kindOfNumber(textOfParagraph(paragraph));
  return kind || (textsAround(paragraph).length ? `look ${lookOf(paragraph)}` : "");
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

interface Numbered {
  readonly paragraph: Element;
  readonly text: string;
  readonly kind: string;
}

const lookIn = ({ paragraph }: Numbered) => lookOf(paragraph);

const numberedIn = (parent: Element): Numbered[] =>
  childrenOf(parent)
    .filter((one) => one.localName === "p" && textOfParagraph(one).trim())
    .map((paragraph) => {
      const text = textOfParagraph(paragraph);
      return { paragraph, text, kind: kindOfNumber(text) };
    });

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
  const nearestFor = (line: string, kind: string, kindAbove: string) => {
    const here = all().findIndex(({ paragraph }) => paragraph === beside);
    const places = all().flatMap((one, index) => {
      const isBelowSame = all()[index - 1]?.kind === kindAbove;
      const isLike = isSentence(one.text) === isSentence(line);
      const fits = one.kind === kind && (kind || (isSentence(one.text) && (isLike || isBelowSame)));
      return fits ? { ...one, isLike, isBelowSame, distance: Math.abs(index - here) } : [];
    });
    const [nearest] = places.sort(
      (one, other) =>
        Number(other.isLike) - Number(one.isLike) ||
        Number(other.isBelowSame) - Number(one.isBelowSame) ||
        one.distance - other.distance,
    );
    return nearest?.paragraph;
  };
  let kindAbove = above ? kindOfNumber(textOfParagraph(above)) : "";
  let like = place.like;
  return lines.map((signed, index) => {
    const line = signed.replace(SIGNS, "");
    const kind = kindOfNumber(line);
    if (kind !== kindAbove) like = nearestFor(line, kind, kindAbove);
    // Where others have numbers, what stands below a heading without one is a text.
    kindAbove = hasHeading(signed) && all().some((one) => one.kind) ? HEADING : kind;
    const model = like ?? usual(line, index);
    const words = textOfParagraph(model);
    const isAlike = kindOfNumber(words) === kind && (kind || isSentence(words) === isSentence(line));
    // A sentence that looks as most of the text does is one of it.
    const isText = () =>
      isSentence(line) && lookOf(model) === mostOf(all(), lookIn, ({ text }) => text.length);
    if (!like && !isAlike && !hasHeading(signed) && !isText()) unclear.set(line, words);
    return model;
  });
}

/** A new article looks like the `next` one: its heading like that heading, and its clauses like those below. */
export function modelsAbove(next: Element, lines: readonly string[], unclear: UnclearLooks): Element[] {
  const above = paragraphBeside(next, "previousSibling");
  const clause = textsAround(next).at(-1);
  const isNumbered = kindOfNumber(textOfParagraph(next)) !== "";
  const usual = (_: string, index: number) => (index && clause) || next;
  return modelsOf(lines, { beside: next, above, like: (isNumbered && above) || undefined, usual }, unclear);
}

export function modelsBelow(paragraph: Element, lines: readonly string[], unclear: UnclearLooks): Element[] {
  const below = paragraphBeside(paragraph, "nextSibling");
  const clause = textsAround(paragraph).find((one) => one === below);
  const usual = (line: string) => (clause && isSentence(line) ? clause : paragraph);
  return modelsOf(lines, { beside: paragraph, above: paragraph, like: undefined, usual }, unclear);
}
