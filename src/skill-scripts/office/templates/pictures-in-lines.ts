/* A picture within a line, such as a signature before its date, is named with that line as the extracted text shows it. */
import type { Element } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementsIn } from "../office-package.ts";
import { GONE } from "../word/clause-numbers.ts";
import { bare, linesIn, linesInBoxes, MARKS, picturesIn, textOf } from "../word/pictures.ts";
import { namesIn, picturesToAsk } from "./named-pictures.ts";
import { childrenOf, nearest } from "./paragraphs.ts";

const MARK = "[Picture]";
const markedAlike = (text: string) => bare(text.replace(MARKS, MARK));
const countOf = (text: string) => text.split(MARK).length - 1;
const withoutMarks = (text: string) => text.replace(MARKS, "");

/** Those that a new wording keeps, whatever becomes of the words beside them. */
export const keptPictures = new WeakSet<Element>();

/** The words of a line with a mark for each picture. */
const lineWithMarks = (line: Element, pictures: readonly Element[]) =>
  bare(
    elementsIn(line, "*")
      .filter((one) => !nearest(one, [...GONE, "txbxContent"]))
      .map((one) => (pictures.includes(one) ? MARK : one.localName === "t" ? one.textContent : ""))
      .join(""),
  );

const notCertain = (phrase: string, bodies: readonly Element[], pictures: readonly Element[]) =>
  refusal(
    "PICTURE_NOT_CERTAIN",
    'Nothing was written. This names more than one picture. "inQuestion" has each with its number, its size and the words above and below it: see which is meant, and take it out by its number, { "[Picture 3]": "" }.',
    { phrase, inQuestion: picturesToAsk(bodies, pictures) },
  );

/** A line that goes out and comes in again with its pictures takes them along, and is named without them. */
function withLinesThatMove(
  lines: readonly Element[],
  phrases: Readonly<Record<string, string>>,
): Readonly<Record<string, string>> {
  const coming = new Set(Object.values(phrases).flatMap((text) => text.split("\n").map(markedAlike)));
  const isMoving = (phrase: string) => {
    const wanted = markedAlike(phrase);
    if (!countOf(wanted) || wanted === MARK || phrase.includes("\n") || !coming.has(wanted)) return false;
    const [own, another] = lines.filter((line) => lineWithMarks(line, picturesIn(line)) === wanted);
    // The letters in a figure are lines of their own in the text, and would come in as such.
    return own !== undefined && !another && !linesInBoxes(own).length;
  };
  const moving = new Set(Object.keys(phrases).filter((phrase) => !phrases[phrase] && isMoving(phrase)));
  if (!moving.size) return phrases;
  const moved = new Set([...moving].map(markedAlike));
  const withoutTheirMarks = (text: string) =>
    text
      .split("\n")
      .map((line) => (moved.has(markedAlike(line)) ? withoutMarks(line) : line))
      .join("\n");
  return Object.fromEntries(
    Object.entries(phrases).map(([phrase, text]) => [
      moving.has(phrase) ? withoutMarks(phrase) : phrase,
      withoutTheirMarks(text),
    ]),
  );
}

/** Several lines of a cell, with the numbers of the pictures among them. Null where no cell has them, or more than one place. */
function numberedInCell(
  phrase: string,
  bodies: readonly Element[],
  names: ReadonlyMap<Element, string>,
): string | null {
  const wanted = phrase.split("\n").map(markedAlike).filter(Boolean);
  const places = bodies
    .flatMap((body) => elementsIn(body, "tc"))
    .flatMap((cell) => {
      const lines = childrenOf(cell)
        .map((line) => ({ pictures: picturesIn(line).filter((one) => names.has(one)), line }))
        .map(({ pictures, line }) => ({ pictures, shown: lineWithMarks(line, pictures) }))
        .filter(({ shown }) => shown);
      const isHere = (start: number) => wanted.every((line, index) => lines[start + index]?.shown === line);
      return lines.flatMap((_, start) => (isHere(start) ? [lines.slice(start, start + wanted.length)] : []));
    });
  const [own, another] = places;
  if (!own || another) return null;
  const numbers = own.flatMap(({ pictures }) => pictures.map((one) => names.get(one) ?? MARK));
  return phrase.replace(MARKS, (mark) => numbers.shift() ?? mark);
}

/**
 * Gives the pictures their numbers in phrases that name one alone, or with words in its line or cell. One that the new wording has too
 * stays where it is, and so does one whose number stands for itself.
 */
export function withPicturesInLines(
  bodies: readonly Element[],
  phrases: Readonly<Record<string, string>>,
): Record<string, string> {
  const all = bodies.flatMap(linesIn);
  const keep = (some: readonly Element[]) => {
    for (const one of some) keptPictures.add(one);
  };
  const entries = Object.entries(withLinesThatMove(all, phrases)).flatMap(
    ([phrase, wording]): [string, string][] => {
      const numbered = phrase === wording ? namesIn(bodies).get(phrase) : undefined;
      if (numbered) {
        keep([numbered]);
        return [];
      }
      const wanted = markedAlike(phrase);
      const isAlone = wanted === MARK;
      if (countOf(wanted) && phrase.includes("\n") && !wording) {
        const names = new Map([...namesIn(bodies)].map(([name, one]) => [one, name]));
        return [[numberedInCell(phrase, bodies, names) ?? phrase, wording]];
      }
      const isInLine = !isAlone && !phrase.includes("\n") && !phrase.trim().startsWith("|");
      if (!countOf(wanted) || !(isInLine || (isAlone && ["", phrase].includes(wording))))
        return [[phrase, wording]];
      // A template may have these words where a picture is to come.
      if (all.some((line) => markedAlike(textOf(line)).includes(wanted))) return [[phrase, wording]];
      const names = new Map([...namesIn(bodies)].map(([name, one]) => [one, name]));
      const places = all.flatMap((line) => {
        const pictures = picturesIn(line).filter((one) => names.has(one));
        const parts = pictures.length ? lineWithMarks(line, pictures).split(wanted) : [];
        return parts.slice(1).map((_, index) => {
          const before = countOf(parts.slice(0, index + 1).join(wanted));
          return pictures.slice(before, before + countOf(wanted));
        });
      });
      const [own, another] = places;
      if (!own) return [[phrase, wording]];
      const isStaying = countOf(markedAlike(wording)) === own.length;
      if (another && !isStaying) throw notCertain(phrase, bodies, places.flat());
      if (isStaying) keep(places.flat());
      const words: [string, string] = [withoutMarks(phrase), withoutMarks(wording)];
      return [
        ...(isStaying ? [] : own.map((one): [string, string] => [names.get(one) ?? "", ""])),
        ...(bare(words[0]) === bare(words[1]) ? [] : [words]),
      ];
    },
  );
  return Object.fromEntries(entries);
}
