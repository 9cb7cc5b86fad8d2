/*
 * Many texts have no headings that Word knows of. Theirs are the lines that stand out from the running text, by a typeface, a
 * size, a colour, weight, numbers or a level of their own.
 */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { stylesIn } from "../templates/new-paragraphs.ts";
import { childOf, textOfParagraph } from "../templates/paragraphs.ts";
import { headingLevels } from "./contents.ts";
import { facesIn, lookOfLine, wordsIn } from "./faces.ts";
import { captionsIn } from "./figure-units.ts";

/** A question may be a heading. */
const STATEMENT = /[^\P{STerm}?？؟!！]\p{P}*\s*$/u;

const hasWords = (block: Element) => elementsIn(block, "t").some(({ textContent }) => textContent?.trim());

const isNumbered = (paragraph: Element) => {
  const format = childOf(paragraph, "pPr");
  return Boolean(format && childOf(format, "numPr"));
};

/** The key that stands for the greatest length. */
export function mostOf<One, Key>(
  all: readonly One[],
  keyOf: (one: One) => Key,
  lengthOf: (one: One) => number,
) {
  const lengths = new Map<Key, number>();
  for (const one of all) lengths.set(keyOf(one), (lengths.get(keyOf(one)) ?? 0) + lengthOf(one));
  return [...lengths].sort(([, one], [, other]) => other - one)[0]?.[0];
}

/**
 * One line for each look that the headings among these `blocks` have, from the highest. What looks like no other line may be a
 * name or a subject.
 */
export async function headingsByHand(file: OfficePackage, blocks: readonly Element[]): Promise<Element[]> {
  const [faceOf, levelOf] = [facesIn(await stylesIn(file)), await headingLevels(file)];
  const lines = blocks.filter(hasWords);
  const paragraphs = lines.filter(({ localName }) => localName === "p");
  const usual = mostOf(paragraphs.flatMap(wordsIn), faceOf, ({ textContent }) => textContent?.length ?? 0);
  const isTextNumbered = mostOf(paragraphs, isNumbered, (one) => textOfParagraph(one).length);
  const captions = captionsIn(blocks);
  const standsOut = (one: Element) =>
    !captions.has(one) &&
    (wordsIn(one).every((piece) => faceOf(piece) !== usual) ||
      levelOf(one) !== null ||
      (isNumbered(one) && !isTextNumbered));
  const looks = new Map(paragraphs.map((one) => [one, lookOfLine(one, faceOf)]));
  const groups = new Map<string, { readonly line: Element; readonly isAboveText: boolean }[]>();
  for (const [line, look] of looks) {
    if (!standsOut(line)) continue;
    const next = lines[lines.indexOf(line) + 1];
    const isAboveText = next !== undefined && looks.get(next) !== look;
    groups.set(look, [
      ...(groups.get(look) ?? []),
      { line, isAboveText: isAboveText && !STATEMENT.test(textOfParagraph(line)) },
    ]);
  }
  return [...groups.values()].flatMap((all) => {
    const headings = all.filter(({ isAboveText }) => isAboveText);
    return headings.length > 1 && 2 * headings.length > all.length ? (headings[0]?.line ?? []) : [];
  });
}
