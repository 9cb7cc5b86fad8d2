/* A model that judges a long file is shown little of it: its beginning, and what it has in common with those that it is held against. */
import { setImmediate as nextRound } from "node:timers/promises";
import { distinct, firstUnits } from "../../shared/values/index.ts";

/** A few rows or sentences, so that a name or a figure comes with what is said of it. */
const PASSAGE = /[^\n\f]{1,400}(?:[\n\f]+|$)|[^\n\f]{400}/g;
const PASSAGE_CHARS = 400;
/** The application must not stand still for a long text. */
const PASSAGES_AT_ONCE = 200;
/** These may be much longer. */
const LINES_AT_ONCE = 10;

/** Chinese puts no spaces between words. Of a figure, thousands may be apart. */
const WORDS =
  /\d+(?:[,.]\d+)*|(?=(\p{sc=Han}{2}))\p{sc=Han}|[^\P{L}\p{sc=Han}](?:(?!\p{sc=Han})[\p{L}\p{M}\p{N}])*/gu;

const wordsOf = (text: string): string[] =>
  distinct(
    [...text.toLowerCase().matchAll(WORDS)].map(
      ([word, pair]) => pair ?? word.replace(/,(?=\d{3})|\.0+$/g, ""),
    ),
  );

function passagesOf(text: string): string[] {
  const passages = [""];
  for (const [line] of text.matchAll(PASSAGE)) {
    const last = passages.at(-1) ?? "";
    if (last && last.length + line.length > PASSAGE_CHARS) passages.push(line);
    else passages[passages.length - 1] = last + line;
  }
  return passages;
}

/** In how many passages each word stands. */
async function countWords(passages: readonly string[]): Promise<ReadonlyMap<string, number>> {
  const counts = new Map<string, number>();
  for (const [at, passage] of passages.entries()) {
    if (at % PASSAGES_AT_ONCE === 0) await nextRound();
    for (const word of wordsOf(passage)) counts.set(word, (counts.get(word) ?? 0) + 1);
  }
  return counts;
}

/** Arabic writes "and", "for" and "the" together with the word that follows. */
export const withoutPrefixes = (word: string): readonly string[] =>
  /\p{sc=Arab}/u.test(word)
    ? [word, ...[1, 2, 3].map((at) => word.slice(at)).filter(({ length }) => length > 2)]
    : [word];

/** Whatever says something is in one of these. */
const SAID = /\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}\p{N}])+(?:[.,]\p{N}+)*/gu;
const LEFT_OUT = /…(?:[^\p{L}\p{M}\p{N}\t|]*…)+/gu;

/** What belongs together: the row of a table, or a sentence. */
const PARTS = /[\n\f]+|(?<=[.!?؟])\s+|(?<=[。！？])/;
/** What stands in more lines than these tells none of them from the others. */
const MOST_PLACES = 200;

/**
 * Finds the line that says most of what a text does: a name or a figure stands in few lines, and what stands everywhere says nothing.
 * Undefined where they have no word in common.
 */
async function finderAmong(lines: readonly string[]): Promise<(text: string) => number | undefined> {
  const places = new Map<string, number[]>();
  for (const [at, line] of lines.entries()) {
    if (at % PASSAGES_AT_ONCE === 0) await nextRound();
    for (const word of wordsOf(line)) {
      const own = places.get(word);
      if (own) own.push(at);
      else places.set(word, [at]);
    }
  }
  return (text) => {
    const weights = new Map<number, number>();
    for (const word of distinct(wordsOf(text).flatMap(withoutPrefixes))) {
      const own = places.get(word) ?? [];
      for (const at of own.slice(0, MOST_PLACES)) weights.set(at, (weights.get(at) ?? 0) + 1 / own.length);
    }
    const [most] = [...weights].sort(([at, weight], [next, other]) => other - weight || at - next);
    return most?.[0];
  };
}

/**
 * The rows and sentences of a text with only those words that stand together in one of the others' too, and "…" for the rest. Whoever
 * knows the text learns nothing else of the others.
 */
export async function commonWordsOf(text: string, others: readonly string[]): Promise<string> {
  const theirs = others.flatMap((other) => other.split(PARTS));
  const findLike = await finderAmong(theirs);
  const lines: string[] = [];
  for (const [index, line] of text.split(PARTS).entries()) {
    if (index % LINES_AT_ONCE === 0) await nextRound();
    const like = findLike(line);
    if (like === undefined) continue;
    const known = wordsOf(theirs[like] ?? "");
    lines.push(onlyKnown(line, known));
    // A heading or a remark may have more words in common with it than the row that its sum comes from.
    const figures = wordsOf(line).filter((word) => /^\d/.test(word));
    const row = figures.some((figure) => known.includes(figure)) ? undefined : findLike(figures.join(" "));
    if (row !== undefined) lines.push(onlyKnown(line, wordsOf(theirs[row] ?? "")));
  }
  return distinct(lines.filter(Boolean)).join("\n");
}

/** With "…" for all other words. Empty where none is left. */
function onlyKnown(line: string, words: readonly string[]): string {
  const known = new Set(words);
  const isKnown = (said: string) => {
    const own = wordsOf(said);
    return own.length > 0 && own.every((word) => withoutPrefixes(word).some((one) => known.has(one)));
  };
  const shown = line.replace(SAID, (said, at: number) => {
    const pairs = [line.slice(Math.max(0, at - 1), at + 1), line.slice(at, at + 2)];
    const isShown = /\p{sc=Han}/u.test(said) ? pairs.some((pair) => known.has(pair)) : isKnown(said);
    return isShown ? said : "…";
  });
  return /[\p{L}\p{N}]/u.test(shown) ? shown.replace(LEFT_OUT, "…").trim() : "";
}

/** Which of the others has the line that says most of what a text does. Undefined where they have no word in common. */
export async function sourceAmong(text: string, others: readonly string[]): Promise<number | undefined> {
  const lines = others.flatMap((other, source) => other.split(/[\n\f]+/).map((line) => ({ line, source })));
  const find = await finderAmong(lines.map(({ line }) => line));
  return lines[find(text) ?? -1]?.source;
}

/** In a form, which has fewer, the first row tells of somebody. */
const FEWEST_COLUMNS = 3;

/** The first row of a table, where it names what stands in the rows below: these have figures in a column, and it has none. */
export function columnsOf(text: string): readonly string[] {
  const rows = text
    .split(/[\n\f]+/)
    .map((line) => line.split(/[\t|]/).map((cell) => cell.trim()))
    .filter((cells) => cells.filter((cell) => /[\p{L}\p{N}]/u.test(cell)).length > 1);
  const [first = [], ...below] = rows.slice(0, 4);
  const hasFigure = (cell = "") => /\p{N}/u.test(cell);
  const isNamed = (cell: string, at: number) => cell !== "" && below.every((cells) => hasFigure(cells[at]));
  const names = first.filter(Boolean);
  const isHeading = below.length > 1 && !names.some(hasFigure) && first.some(isNamed);
  return isHeading && names.length >= FEWEST_COLUMNS ? names : [];
}

/** A text that is short enough stays whole. */
export async function excerptOf(text: string, others: readonly string[], mostChars: number): Promise<string> {
  if (text.length <= mostChars) return text;
  const passages = passagesOf(text);
  const here = await countWords(passages);
  const there = await countWords(others.flatMap(passagesOf));
  // Names and figures are rare in both, and what stands everywhere says nothing.
  const weightOf = (word: string) => 1 / ((here.get(word) ?? 1) * (there.get(word) ?? Infinity));
  const weights: number[] = [];
  for (const [at, passage] of passages.entries()) {
    if (at % PASSAGES_AT_ONCE === 0) await nextRound();
    weights.push(at === 0 ? Infinity : wordsOf(passage).reduce((sum, word) => sum + weightOf(word), 0));
  }
  const byWeight = [...weights.keys()].sort((one, other) => (weights[other] ?? 0) - (weights[one] ?? 0));
  const chosen: number[] = [];
  let length = 0;
  for (const at of byWeight) {
    length += (passages[at]?.length ?? 0) + GAP.length;
    if (length > mostChars) break;
    chosen.push(at);
  }
  const shown = chosen
    .sort((one, other) => one - other)
    .map((at, index) => (at > 0 && chosen[index - 1] !== at - 1 ? GAP : "") + passages[at]);
  return shown.join("") || firstUnits(text, mostChars);
}

const GAP = "\n[…]\n";
