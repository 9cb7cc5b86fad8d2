/*
 * Word counts captions and formulas by fields, and writes their numbers anew when it prints. A new wording leaves these fields
 * in their places, whatever number it has there.
 */
import type { Element } from "@xmldom/xmldom";
import type { ChangesOf, Difference } from "../templates/differences.ts";
import { isChapterNumber, isSequence } from "./captions.ts";
import { type Field, fieldsIn, startOf, textOfField, wantedTexts } from "./fields.ts";
import { HAN_NUMBER, ROMAN_NUMBER } from "./typed-numbers.ts";

const [DIGITS, HAN, LETTERS] = [
  String.raw`\p{Nd}+`,
  HAN_NUMBER,
  String.raw`(?<!\p{L})(?:${ROMAN_NUMBER}|\p{Lu})(?!\p{L})`,
].map((number) => new RegExp(number, "gu")) as [RegExp, RegExp, RegExp];
/** How the new wording may write it, from the likeliest: only where it has no digits, "三" is no part of a word. */
const FORMS: readonly (readonly [RegExp, RegExp])[] = [
  [DIGITS, HAN],
  [HAN, DIGITS],
  [LETTERS, DIGITS],
];

/** A counted number within a phrase, and where the new wording has its own. */
interface Pair {
  readonly field: Field;
  readonly at: number;
  readonly text: string;
  readonly place: number;
  readonly wanted: string;
}

function countedIn(paragraph: Element) {
  const fields = fieldsIn(paragraph);
  return fields.some(isSequence)
    ? fields
        .filter((field) => (isSequence(field) || isChapterNumber(field)) && textOfField(field))
        .map((field) => ({ field, start: startOf(field)[1], text: textOfField(field) }))
    : [];
}

/** Numbers keep their order in another wording, so the second of a line stands for the second one. */
function pairsIn(
  { 0: phrase, index = 0 }: RegExpMatchArray,
  wording: string,
  counted: ReturnType<typeof countedIn>,
) {
  const [old, fresh] = [phrase.split("\n"), wording.split("\n")];
  const [lines, written] = old.length === fresh.length ? [old, fresh] : [[phrase], [wording]];
  const startOfLine = (all: readonly string[], count: number) =>
    all.slice(0, count).join("\n").length + Number(count > 0);
  return counted.flatMap(({ field, start, text }): Pair[] => {
    const at = start - index;
    const count = lines.findLastIndex((_, line) => startOfLine(lines, line) <= at);
    const [line = "", other = ""] = [lines[count], written[count]];
    const [own, ...others] = FORMS.find(([form]) => text.replace(form, "") === "") ?? [];
    if (!own || at < 0) return [];
    const order = [...line.matchAll(own)].findIndex(
      (one) => one.index + startOfLine(lines, count) === at && one[0] === text,
    );
    const numbers = [own, ...others].map((form) => [...other.matchAll(form)]).find(({ length }) => length);
    const wanted = order < 0 ? undefined : numbers?.[order];
    return wanted
      ? [{ field, text, at, place: startOfLine(written, count) + wanted.index, wanted: wanted[0] }]
      : [];
  });
}

export function keepCounted(paragraph: Element, changesOf: ChangesOf): ChangesOf {
  const counted = countedIn(paragraph);
  if (!counted.length) return changesOf;
  return (match, replacement) => {
    const pairs = pairsIn(match, replacement, counted);
    let [wording, longer] = [replacement, 0];
    const kept = pairs.map((pair) => {
      const { field, text, wanted } = pair;
      for (const [index, piece] of field.pieces.entries()) wantedTexts.set(piece, index ? "" : wanted);
      const place = pair.place + longer;
      wording = wording.slice(0, place) + text + wording.slice(place + wanted.length);
      longer += text.length - wanted.length;
      return { ...pair, place };
    });
    let moved = 0;
    return changesOf(match, wording).flatMap((one) => {
      const parts = partAt(kept, one, moved);
      moved += one.added.length - one.removed.length;
      return parts;
    });
  };
}

/** Where all around a number is written anew. `moved` is how much further behind the change stands in the new text. */
function partAt(pairs: readonly Pair[], one: Difference, moved: number): Difference[] {
  const within = pairs.find(({ at, text, place }) => {
    const [inOld, inNew] = [at - one.at, place - one.at - moved];
    const fits = (start: number, all: string) => start >= 0 && start + text.length <= all.length;
    return fits(inOld, one.removed) && fits(inNew, one.added);
  });
  if (!within) return [one];
  const { at, text, place } = within;
  const [inOld, inNew] = [at - one.at, place - one.at - moved];
  const before = { ...one, removed: one.removed.slice(0, inOld), added: one.added.slice(0, inNew) };
  const behind = {
    at: at + text.length,
    removed: one.removed.slice(inOld + text.length),
    added: one.added.slice(inNew + text.length),
  };
  return [
    ...(before.removed || before.added ? [before] : []),
    ...(behind.removed || behind.added ? partAt(pairs, behind, place - at) : []),
  ];
}
