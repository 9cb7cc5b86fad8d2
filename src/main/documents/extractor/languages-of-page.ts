import { isMostlyArabic } from "./arabic.ts";
import { isBeside } from "./line-beginnings.ts";
import { withPassedOver } from "./lines-in-order.ts";
import {
  CLEAR_CONFIDENCE,
  chineseShareOf,
  lettersIn,
  lineText,
  meanConfidence,
  type ReadPage,
} from "./recognised-lines.ts";
import { isWithin } from "./ruled-tables.ts";
import { LEAST_CONFIDENCE, type ReadWord, type TextLine } from "./second-reading.ts";
import { around } from "./sign-places.ts";

export const LATIN_FIRST = ["eng", "deu", "chi_sim"];
/** English takes "Müller" for "Muller" with certainty where it comes first, and German reads figures worse. */
export const GERMAN_FIRST = ["deu", "eng", "chi_sim"];
export const ENGLISH = ["eng"];
/** Reads Chinese better and loses English. */
export const CHINESE_FIRST = ["chi_sim", "eng"];
/** Writes simplified signs as traditional ones, with certainty. */
export const TRADITIONAL_FIRST = ["chi_tra", "eng"];
/** Old prints and letters. Nothing else reads them. */
export const CHINESE_COLUMNS = ["chi_tra_vert"];
export const ARABIC = ["ara", "eng"];
/** Takes Latin words for nonsense, and is not sure of it. */
export const ARABIC_ALONE = ["ara"];
/** Each word is read by the one that knows it. They read figures worse, and Chinese as Latin letters. */
export const FRENCH_AND_SPANISH = ["fra", "spa", "eng"];
/** Some of them come out also where the page is read as English and German. */
export const THEIR_SIGNS = /[à-ãç-ïñ-õù-ûœ¿¡]/i;
/** In letters. Specks are taken for fewer. */
const SHORTEST_NONSENSE = 5;
/** Of the letters. Specks and dashes are taken for less. */
export const SOME_CHINESE = 0.1;
/** Enough to tell which way a text runs. */
export const ANY_SCRIPT = ["eng", "chi_sim", "ara"];
/** In percent. Scripts that the data does not know come out as nonsense. */
const NONSENSE_CONFIDENCE = 61;
/** In percent. Most printed words reach it in a language that the recogniser was told. */
const DOUBTFUL_CONFIDENCE = 88;

/** False for a German page behind a Chinese one, which is read with certainty and comes out wrong. */
export function isWrittenIn(languages: readonly string[], { lines }: ReadPage): boolean {
  const text = lines.map(lineText).join();
  const chineseShare = chineseShareOf({ lines });
  if (languages === CHINESE_FIRST) return chineseShare > 1 / 2;
  if (languages === GERMAN_FIRST) return /[äöüß]/i.test(text) && chineseShare <= SOME_CHINESE;
  return languages !== ARABIC || isMostlyArabic(text);
}

/** Between traditional signs, they come out as those of English. */
export const withChineseCommas = (page: ReadPage): ReadPage => ({
  ...page,
  lines: page.lines.map((line) =>
    chineseShareOf({ lines: [line] }) > 1 / 2
      ? { ...line, words: line.words.map((word) => (word.text === "," ? { ...word, text: "，" } : word)) }
      : line,
  ),
});

/**
 * In a list with many figures, the other languages take most Chinese names for Latin letters, and Chinese takes figures for
 * its own signs.
 */
export function withChineseWords(page: ReadPage, chinese: ReadPage): ReadPage {
  const all = chinese.lines.flatMap(({ words }) => words).filter(({ text }) => /^\p{sc=Han}+$/u.test(text));
  const lines = page.lines.map((line) => ({
    ...line,
    words: line.words.flatMap((word): readonly ReadWord[] => {
      if (!/^[^\p{N}\p{sc=Han}]*$/u.test(word.text) || !/\p{L}/u.test(word.text)) return [word];
      const there = all.filter(({ bbox }) => isWithin(bbox, word.bbox));
      const confidence = there.reduce((sum, one) => sum + one.confidence, 0) / there.length;
      return confidence > word.confidence ? there : [word];
    }),
  }));
  return { ...page, lines };
}

/** Those without figures, where the other reading has found one in the same place. */
export function withSurerWords(page: ReadPage, other: ReadPage): ReadPage {
  const all = other.lines
    .flatMap(({ words }) => words)
    .filter(({ text }) => /^[^\p{N}]*\p{L}[^\p{N}]*$/u.test(text));
  const lines = page.lines.map((line) => ({
    ...line,
    words: line.words.map((word) => {
      const near = (word.bbox.y1 - word.bbox.y0) / 3;
      const there = all.find(
        ({ bbox }) =>
          isWithin(bbox, word.bbox) &&
          Math.abs(bbox.x0 - word.bbox.x0) < near &&
          Math.abs(bbox.x1 - word.bbox.x1) < near,
      );
      return there && !/\p{N}/u.test(word.text) && there.confidence >= word.confidence ? there : word;
    }),
  }));
  return { ...page, lines };
}

export const isWordOfLetters = ({ text }: ReadWord): boolean =>
  /^[^\p{N}]*\p{sc=Latin}{3}[^\p{N}]*$/u.test(text);
export const isDoubtful = ({ confidence }: ReadWord): boolean => confidence < DOUBTFUL_CONFIDENCE;

/** Of words in another script. */
export const hasNonsense = ({ words }: TextLine): boolean =>
  lettersIn(
    words
      .filter(({ text, confidence }) => /\p{L}/u.test(text) && confidence <= NONSENSE_CONFIDENCE)
      .map(({ text }) => text)
      .join(),
  ) >= SHORTEST_NONSENSE;

/** On a page with more Latin text, such as a passport, Arabic comes out as nonsense in Latin letters, or is passed over. */
export function withArabicWords(page: ReadPage, arabic: ReadPage): ReadPage {
  const all = arabic.lines.flatMap(({ words }) => words);
  const isSurer = (there: readonly ReadWord[], { confidence }: Pick<ReadWord, "confidence">) =>
    hasArabic(there) && meanConfidence([{ words: there }]) > Math.max(confidence, LEAST_CONFIDENCE);
  const lines = page.lines.map((line) => {
    const whole = all.filter(({ bbox }) => isWithin(bbox, line.bbox));
    // Its figures come out as Latin letters too.
    if (isMostlyArabic(lineText({ words: whole })) && isSurer(whole, { confidence: meanConfidence([line]) }))
      return { ...line, words: whole };
    const runs: { isArabic: boolean; hasLetters: boolean; words: ReadWord[] }[] = [];
    for (const word of line.words) {
      const there = all.filter(({ bbox }) => isWithin(bbox, word.bbox) || isWithin(word.bbox, bbox));
      const next = { isArabic: isSurer(there, word), hasLetters: /\p{L}/u.test(word.text), words: [word] };
      const last = runs.at(-1);
      // Figures and signs belong to the words beside them.
      if (!last || (next.hasLetters && last.hasLetters && next.isArabic !== last.isArabic)) runs.push(next);
      else {
        const { isArabic, hasLetters } = last.hasLetters ? last : next;
        runs[runs.length - 1] = { isArabic, hasLetters, words: [...last.words, word] };
      }
    }
    const words = runs.flatMap(({ isArabic, words }) => {
      const box = words.map(({ bbox }) => bbox).reduce(around);
      return isArabic ? all.filter(({ bbox }) => isWithin(bbox, box)) : words;
    });
    return { ...line, words };
  });
  const passedOver = arabic.lines.filter(
    (line) => hasArabic(line.words) && !lines.some(({ bbox }) => isBeside(bbox, line.bbox)),
  );
  return { ...page, lines: withPassedOver(lines, passedOver) };
}

/**
 * On an Arabic page, short words come out as Latin ones, with certainty: ملغ behind a dose as "glo". `readAlone` reads as Arabic
 * alone.
 */
export async function withMisreadArabic(
  page: ReadPage,
  readAlone: (word: ReadWord) => Promise<Pick<ReadWord, "text" | "confidence">>,
): Promise<ReadPage> {
  const lines: TextLine[] = [];
  for (const line of page.lines) {
    let words = line.words;
    for (const word of line.words.filter(({ text }) => /^\P{N}*\p{sc=Latin}\P{N}*$/u.test(text))) {
      const alone = await readAlone(word);
      if (alone.confidence < CLEAR_CONFIDENCE || !/^\P{N}*\p{sc=Arabic}{2}\P{N}*$/u.test(alone.text))
        continue;
      words = withWordInPlace(words, word, { ...word, ...alone });
    }
    lines.push({ ...line, words });
  }
  return { ...page, lines };
}

/** Latin words beside each other run from the left, and an Arabic one comes before all on its left. */
function withWordInPlace(words: readonly ReadWord[], old: ReadWord, word: ReadWord): readonly ReadWord[] {
  const isOnLeft = (one: ReadWord | undefined) => one !== undefined && one.bbox.x1 <= word.bbox.x0;
  const others = words.filter((one) => one !== old);
  const next = others.filter(isOnLeft).sort((one, other) => other.bbox.x1 - one.bbox.x1)[0];
  if (!next) return words.map((one) => (one === old ? word : one));
  let place = others.indexOf(next);
  for (let before = others[place - 1]; before && isOnLeft(before) && !hasArabic([before]); )
    before = others[--place - 1];
  return others.toSpliced(place, 0, word);
}

const hasArabic = (words: readonly ReadWord[]): boolean =>
  words.some(({ text }) => /(?=\p{L})\p{sc=Arabic}/u.test(text));
