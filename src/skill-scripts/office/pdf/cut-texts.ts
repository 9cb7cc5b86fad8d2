/* A browser prints a page without the letters that lie beyond its paper, or beyond a box that cuts them off. */
import { hasTextFromTheRight } from "../../../shared/pdf-glyphs/index.ts";
import { shortList } from "../short-list.ts";
import { hasMarks, lettersOf, wordsOf } from "./text-left-out.ts";

/** In letters. Of a longer text, its ends tell whether it is there: a new page may begin between them. */
const END = 8;
/** Where one page ends and the next begins, with what all pages have there. */
const NEAR_BREAK = 200;
const [MAX_LISTED, MAX_LETTERS] = [10, 60];

const CUT =
  "The PDF lacks these texts of the page, or their ends, since they lie beyond the paper or are cut off by a box. Don't hand it over like that: let the page go on over several, or make its columns, letters or distances smaller or the paper larger, and convert it again.";

/** A PDF may have the words of an Arabic line in any order, so its longest one stands for it. */
const longestWord = (text: string) =>
  wordsOf(text).reduce((longest, word) => (word.length > longest.length ? word : longest), "");

/** A typeface may have one glyph for two Chinese letters, and the PDF then names the other one. */
const withoutUnknown = (letters: string, known: ReadonlySet<string>): string =>
  letters.replace(/\p{Script=Han}/gu, (letter) => (known.has(letter) ? letter : ""));

function endsOf(text: string, known: ReadonlySet<string>): string[] {
  if (hasMarks(text)) return [];
  if (hasTextFromTheRight(text)) return [longestWord(text).slice(0, END)];
  const all = lettersOf(text);
  const letters = withoutUnknown(all, known) || (all.length > 1 ? all : "");
  return letters ? [...new Set([letters.slice(0, END), letters.slice(-END)])] : [];
}

/** How often each of them stands in the letters. */
function timesOf(wanted: readonly string[], letters: string): Map<string, number> {
  const times = new Map(wanted.map((one) => [one, 0]));
  for (const length of new Set(wanted.map((one) => one.length)))
    for (let at = 0; at + length <= letters.length; at += 1) {
      const found = letters.slice(at, at + length);
      const before = times.get(found);
      if (before !== undefined) times.set(found, before + 1);
    }
  return times;
}

/** Holds the `texts` of a web page, in their order, against what its PDF has. Of texts alike, the last ones are missing. */
export function textsCut(pages: readonly string[], texts: readonly string[]): object {
  const ofTexts = new Set(lettersOf(texts.join("")));
  const onPages = pages.map((page) => withoutUnknown(lettersOf(page), ofTexts));
  const letters = onPages.join("");
  const known = new Set(letters);
  const ends = texts.map((text) => endsOf(text, known));
  const left = timesOf(ends.flat(), letters);
  // The letters of Arabic words may stand as they look from the left.
  const fromRight = ends.flat().filter(hasTextFromTheRight);
  for (const [word, times] of timesOf(fromRight, [...letters].reverse().join("")))
    left.set(word, times + (left.get(word) ?? 0));
  const isParted = (end: string) =>
    onPages.slice(1).some((next, page) => {
      const [above, below] = [onPages[page]?.slice(-NEAR_BREAK) ?? "", next.slice(0, NEAR_BREAK)];
      const cuts = Array.from({ length: end.length - 1 }, (_, at) => at + 1);
      return cuts.some((at) => above.includes(end.slice(0, at)) && below.includes(end.slice(at)));
    });
  const runs: string[][] = [];
  let goesOn = false;
  for (const [index, text] of texts.entries()) {
    const own = ends[index] ?? [];
    const isCut = own.some((end) => !left.get(end) && !isParted(end));
    for (const end of own) left.set(end, Math.max(0, (left.get(end) ?? 0) - 1));
    // Such as a price, which may only seem to be there since another text holds it.
    const isShort = own.join("").length < END / 2;
    if (isCut && !goesOn) runs.push([]);
    if (isCut && !(goesOn && isShort))
      runs.at(-1)?.push(text.replace(/\s+/g, " ").trim().slice(0, MAX_LETTERS));
    goesOn = isCut || (goesOn && isShort);
  }
  const listed = runs.map((all) => [all[0], ...all.slice(1).slice(-1)].join(" … "));
  return runs.length ? { textsCut: { texts: shortList(listed, MAX_LISTED), note: CUT } } : {};
}
