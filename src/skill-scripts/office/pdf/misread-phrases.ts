import { plain } from "./plain-text.ts";
import { isUnread, type ScannedWord, UNREAD_FIGURE } from "./scanned-words.ts";
import { isChinese, UNREAD_SIGN } from "./signs-in-ink.ts";

export interface Likely {
  readonly place: readonly ScannedWord[];
  /** From 0 for the same text to 1. */
  readonly difference: number;
  /** Ink that is only as long may be a sum of money. */
  readonly isMostlyRead: boolean;
}

/** A Chinese character tells as much as two letters. */
const CHINESE_WEIGHT = 2;
/** In letters, from which on what is nearly equal is meant. */
const LONG = 10;
// Of a phrase's weight: how much of it may be misread.
const [MOST_OF_LONG, MOST_OF_CHINESE, MOST_OF_SHORT, MOST_OF_FIGURES] = [0.55, 0.5, 0.25, 0.2];
/** In percent. Letters and digits that are read so are seldom wrong, unlike Chinese characters. */
const CERTAIN = 88;
const UNREAD = "\u0000";
const UNREAD_COST = 0.1;
/** In heights of a line. */
const DIGIT_WIDTH = 0.55;

interface Letter {
  readonly letter: string;
  readonly index: number;
  readonly cost: number;
}

const weightOf = (letter: string) => (isChinese(letter) ? CHINESE_WEIGHT : 1);
const weightOfAll = (letters: readonly string[]) =>
  letters.reduce((sum, letter) => sum + weightOf(letter), 0);
export const isLong = (text: string) => weightOfAll([...text]) >= LONG;

function mostOf(wanted: readonly string[]): number {
  if (!wanted.some((letter) => /\p{L}/u.test(letter))) return MOST_OF_FIGURES;
  if (isLong(wanted.join(""))) return MOST_OF_LONG;
  return wanted.some(isChinese) ? MOST_OF_CHINESE : MOST_OF_SHORT;
}

/** Places that are nearly the phrase, since some of their characters are misread. */
export function misreadPlaces(phrase: string, words: readonly ScannedWord[]): Likely[] {
  // Marks are narrower than digits, so ink that was not read tells nothing of them.
  const isCounted = (letter: string) => /\p{L}/u.test(phrase) || !/[.,]/.test(letter);
  const wanted = [...plain(phrase)].filter(isCounted);
  const weight = weightOfAll(wanted);
  const hasChinese = wanted.some(isChinese);
  const most = weight * mostOf(wanted);
  const digitWidth = widthOfDigits(words);
  const letters = words.flatMap((word, index) =>
    lettersOf(word, digitWidth)
      .filter(({ letter }) => isCounted(letter))
      .map((one) => ({ ...one, index })),
  );

  // The cheapest way to each letter of the page, and where it began.
  let costs = wanted.map((_, at) => weightOfAll(wanted.slice(0, at + 1)));
  let starts = wanted.map(() => 0);
  const ends: { cost: number; start: number; end: number }[] = [];
  for (const [end, there] of letters.entries()) {
    const [nextCosts, nextStarts]: [number[], number[]] = [[], []];
    for (const [at, letter] of wanted.entries()) {
      const ways = [
        [(at ? (costs[at - 1] ?? 0) : 0) + exchange(letter, there), at ? (starts[at - 1] ?? 0) : end],
        [(at ? (nextCosts[at - 1] ?? 0) : 0) + weightOf(letter), at ? (nextStarts[at - 1] ?? 0) : end + 1],
        [(costs[at] ?? 0) + there.cost, starts[at] ?? 0],
      ] as const;
      const [cost, start] = ways.reduce((best, way) => (way[0] < best[0] ? way : best));
      nextCosts.push(cost);
      nextStarts.push(start);
    }
    [costs, starts] = [nextCosts, nextStarts];
    const [cost = 0, start = 0] = [costs.at(-1), starts.at(-1)];
    if (cost <= most && start <= end) ends.push({ cost, start, end });
  }
  const best: typeof ends = [];
  const otherLength = ({ start, end }: (typeof ends)[0]) => Math.abs(end + 1 - start - wanted.length);
  for (const one of ends.sort((a, b) => a.cost - b.cost || otherLength(a) - otherLength(b)))
    if (!best.some(({ start, end }) => one.start <= end && start <= one.end)) best.push(one);
  return best.flatMap(({ cost, start, end }) => {
    const [from = 0, to = 0] = [letters[start]?.index, letters[end]?.index];
    const there = letters.filter(
      ({ letter, index }) => index >= from && index <= to && /[\p{L}\p{N}\0]/u.test(letter),
    );
    // Latin letters and digits in the middle of others are something else.
    if (!hasChinese && there.length > wanted.length + most) return [];
    const read = there.filter(({ letter }) => letter !== UNREAD).length;
    const isMostlyRead = read >= wanted.length / 2;
    return [{ place: words.slice(from, to + 1), difference: cost / weight, isMostlyRead }];
  });
}

function exchange(wanted: string, { letter, cost }: Letter): number {
  if (wanted === letter) return 0;
  if (letter === UNREAD) return /[\dx.,]/.test(wanted) ? UNREAD_COST : weightOf(wanted);
  return Math.max(weightOf(wanted), cost);
}

function widthOfDigits(words: readonly ScannedWord[]): number | undefined {
  const widths = words
    .filter(({ text }) => /^\d{3,}$/.test(text))
    .map(({ text, width }) => width / text.length);
  return widths.sort((one, other) => one - other)[Math.floor(widths.length / 2)];
}

function lettersOf(word: ScannedWord, digitWidth = DIGIT_WIDTH * word.height) {
  if (word.text.includes(UNREAD_FIGURE))
    return Array.from({ length: Math.max(1, Math.round(word.width / digitWidth)) }, () => ({
      letter: isUnread(word) ? UNREAD_SIGN : UNREAD,
      cost: 1,
    }));
  return Array.from(plain(word.text), (letter) => ({
    letter,
    cost: weightOf(letter) * (!isChinese(letter) && word.confidence >= CERTAIN ? 2 : 1),
  }));
}
