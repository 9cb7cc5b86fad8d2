/*
 * What stands where on a picture that a model is to look at, so that a value which it was not shown in a text can be covered there too.
 * The programs that draw a document's pages note it beside each picture.
 */
import { readUnsearchable, unsearchable } from "../blackened-files/index.ts";
import { listOf } from "../values/index.ts";

/** Seen from the picture's top left, as parts of its width. */
export interface PictureBox {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

export interface PictureWord extends PictureBox {
  readonly text: string;
}

export const wordsNoteOf = (picture: string): string => `${picture}.words`;

/** `digest` is that of the picture, which may be changed later. */
export const noteOfWords = (digest: string, words: readonly PictureWord[]): string =>
  unsearchable({ digest, words });

/** Null for those of another picture. */
export function wordsInNote(note: string, digest: string): readonly PictureWord[] | null {
  const noted = readUnsearchable(note);
  return noted.digest === digest ? (listOf(noted.words) as PictureWord[]) : null;
}

/** In heights of a line. What stands further apart stands in two columns. */
const COLUMN_GAP = 1.5;

/** The lines as a text has them, with a sign between columns. */
export function textOfWords(words: readonly PictureWord[]): string {
  const signBefore = (word: PictureWord, last: PictureWord | undefined) => {
    if (!last) return "";
    const middle = (word.top + word.bottom) / 2;
    if (middle < last.top || middle > last.bottom) return "\n";
    const gap = Math.max(word.left - last.right, last.left - word.right);
    return gap > COLUMN_GAP * (word.bottom - word.top) ? " | " : " ";
  };
  return words.map((word, at) => signBefore(word, words[at - 1]) + word.text).join("");
}

/** Signs that a recogniser takes for each other. */
const ALIKE: Readonly<Record<string, string>> = {
  ...{ o: "0", q: "0", d: "0", i: "1", l: "1", "!": "1", "|": "1", j: "1" },
  ...{ s: "5", $: "5", z: "2", b: "8", "&": "8", g: "9" },
};
/** Of the signs of a value that was recognised: what differs in more of them is another word. */
const MOST_MISREAD = 0.2;

interface Sign {
  readonly sign: string;
  readonly word: number;
  /** Whether a word or a number begins or ends with it. */
  readonly begins: boolean;
  readonly ends: boolean;
}

const IS_PART = /[\p{L}\p{N}]/u;
/** In signs. Whatever is shorter may by chance be a part of something else. */
const LONG = 9;

function signsOf(words: readonly string[], isRecognised: boolean): Sign[] {
  return words.flatMap((text, word) => {
    const signs = [...text.normalize("NFKC")];
    const isPart = (at: number) => IS_PART.test(signs[at] ?? "");
    return signs.flatMap((sign, at) => {
      const low = sign.toLowerCase();
      const plain = isRecognised ? (ALIKE[low] ?? low) : sign;
      const isLeftOut = isRecognised ? !IS_PART.test(plain) : !sign.trim();
      return isLeftOut ? [] : { sign: plain, word, begins: !isPart(at - 1), ends: !isPart(at + 1) };
    });
  });
}

/** How many signs one has to change, add or leave out to come from one to the other. */
function differencesOf(one: readonly Sign[], other: readonly Sign[]): number {
  let costs = [...other.keys(), other.length];
  for (const [row, { sign }] of one.entries()) {
    const next = [row + 1];
    for (const [column, { sign: beside }] of other.entries()) {
      const [same = 0, above = 0] = [costs[column], costs[column + 1]];
      next.push(Math.min(same + Number(sign !== beside), above + 1, (next[column] ?? 0) + 1));
    }
    costs = next;
  }
  return costs.at(-1) ?? 0;
}

/** The places where a value stands, each with its words. `isRecognised` where a program has read these off the picture. */
export function placesOfValue(
  value: string,
  words: readonly PictureWord[],
  isRecognised = false,
): (readonly PictureWord[])[] {
  const wanted = signsOf([value], isRecognised);
  const texts = words.map(({ text }) => text);
  const signs = signsOf(texts, isRecognised);
  const most = isRecognised ? Math.floor(wanted.length * MOST_MISREAD) : 0;
  const lengths = Array.from({ length: 2 * most + 1 }, (_, more) => wanted.length - most + more);
  const mayBePart = !isRecognised && wanted.length >= LONG;
  return signs.flatMap(({ begins }, start) => {
    const isThere = (length: number) => {
      const there = signs.slice(start, start + length);
      const isWhole = mayBePart || (begins && there.at(-1)?.ends);
      return isWhole && there.length === length && differencesOf(wanted, there) <= most;
    };
    const length = wanted.length > 0 ? lengths.find(isThere) : undefined;
    if (!length) return [];
    const last = signs[start + length - 1]?.word ?? 0;
    return [words.slice(signs[start]?.word, last + 1)];
  });
}

/** With these values as they are written, where a program has read something alike off the picture. Null where none of them stands there. */
export function withValuesAsWritten(
  words: readonly PictureWord[],
  values: readonly string[],
): readonly PictureWord[] | null {
  const places = values.flatMap((value) =>
    placesOfValue(value, words, true).map((place) => ({ value, place })),
  );
  if (places.length === 0) return null;
  return words.flatMap((word) => {
    const found = places.find(({ place }) => place.includes(word));
    if (!found) return [word];
    const { value: text, place } = found;
    return place[0] === word ? [{ text, ...boxAround(place) }] : [];
  });
}

const boxAround = (boxes: readonly PictureBox[]): PictureBox => ({
  left: Math.min(...boxes.map(({ left }) => left)),
  top: Math.min(...boxes.map(({ top }) => top)),
  right: Math.max(...boxes.map(({ right }) => right)),
  bottom: Math.max(...boxes.map(({ bottom }) => bottom)),
});
