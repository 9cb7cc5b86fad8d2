import { blackAlongInk, straightened } from "./black-along-ink.ts";
import { linesOf, placesOverColumns } from "./column-ends.ts";
import { isLong, misreadPlaces } from "./misread-phrases.ts";
import { placesIn, plain } from "./plain-text.ts";
import { cutOut, type PagePrint, type Print, samePrints } from "./same-print.ts";
import { DOUBTFUL, type ScannedWord, UNREAD_FIGURE } from "./scanned-words.ts";
import { type Box, type Ink, isChinese, UNREAD_SIGN } from "./signs-in-ink.ts";

export interface PlaceOnScan {
  readonly page: number;
  readonly phrase: string;
  readonly place: readonly ScannedWord[];
  readonly words: readonly ScannedWord[];
  /** It was read as something else. */
  readonly isMisread?: boolean;
}

/** In heights of a line, above and below the ink of its signs. */
const RIM = 0.08;
/** Of a phrase: what is as near is the same. Letters are seldom misread, and a surname alone is told as a part. */
const [SURELY_SAME, SURELY_SAME_LETTERS] = [0.36, 0.25];
// The same print has 0.7 and more of both, another name of the same typeface less than 0.6.
const [SAME_PRINT, SAME_PARTS] = [0.66, 0.6];
const [LIKE_PRINT, LIKE_PARTS] = [0.62, 0.55];
/** In heights of their line: what print has at least, a 1 by itself included. */
const [DIGIT, MARK] = [0.48, 0.25];
/** What a box may cover of a figure beside it, or leave of one that it is for, without harm. */
const EDGE = 0.15;
const LEAST_SEARCHING_MS = 15_000;
const MOST_COMPARED = 6;
/** In percent. What is recognised so may be another word, however alike it looks. */
const CERTAIN = 90;
/** Where a sign is taken for others again and again, it is one that the recogniser does not know. */
const [LEAST_ALIKE, LEAST_READINGS] = [3, 2];
const HAS_CHINESE = /\p{sc=Han}/u;
/** In heights of its line. Wider ink has several signs, and may be a sum. */
const MOST_OF_SIGN = 1.7;

export const placesOnScan = (
  page: number,
  words: readonly ScannedWord[],
  phrases: readonly string[],
): PlaceOnScan[] => {
  const signs = words.map((word) => ({ text: word.text, glyphs: [word] }));
  return phrases.flatMap((phrase) =>
    placesIn(signs, phrase).map((place) => ({ page, phrase, place, words })),
  );
};

/** `unsure` may be the name, and may be another. */
export interface NamesOnScans {
  readonly found: PlaceOnScan[];
  readonly unsure: PlaceOnScan[];
}

/** `leftOut` is ink that the recogniser says nothing of. */
export function namesOnScans(
  scans: ReadonlyMap<number, readonly ScannedWord[]>,
  phrases: readonly string[],
  leftOut: readonly (Box & { readonly page: number })[] = [],
): NamesOnScans {
  const found = [...scans].flatMap(([page, words]) => placesOnScan(page, words, phrases));
  const known = new Set(found.flatMap(({ place }) => place));
  const lines = linesOf(
    [...scans].flatMap(([page, words]) => words.map((item) => ({ ...item, page, item }))),
  );
  for (const phrase of phrases)
    for (const place of placesOverColumns(phrase, lines)) {
      if (place.every(({ item }) => known.has(item))) continue;
      for (const page of new Set(place.map((sign) => sign.page))) {
        const part = place.filter((sign) => sign.page === page).map(({ item }) => item);
        found.push({ page, phrase, place: part, words: scans.get(page) ?? [] });
      }
    }
  const unsure: PlaceOnScan[] = [];
  const signs = [...scans].map(([page, words]) => {
    const here = leftOut.filter((box) => box.page === page);
    return { page, words: withLeftOut(words, here) };
  });
  const read = new Set(found.map(({ phrase }) => phrase));
  // A number that is not readable is rather the one that was not found.
  for (const phrase of phrases.toSorted((one, other) => Number(read.has(one)) - Number(read.has(other)))) {
    const isRead = read.has(phrase);
    const near = signs
      .flatMap(({ page, words }) =>
        misreadPlaces(phrase, words).map((likely) => ({ page, phrase, words, isMisread: true, ...likely })),
      )
      .filter(({ place }) => !place.every((word) => known.has(word)))
      .sort((one, other) => one.difference - other.difference);
    for (const [index, one] of near.entries()) {
      const isDoubtful = one.place.some(({ confidence }) => confidence < DOUBTFUL);
      const isSame = one.difference <= (HAS_CHINESE.test(phrase) ? SURELY_SAME : SURELY_SAME_LETTERS);
      // Where a short name was read elsewhere, its print will tell.
      // Another telephone number may differ by one digit.
      const isNumber = !/\p{L}/u.test(phrase);
      if (isSame && one.isMostlyRead && (isLong(phrase) ? isDoubtful || !isNumber : isDoubtful && !isRead)) {
        found.push(one);
        for (const word of one.place) known.add(word);
      } else if (
        isLong(phrase) ? isSame || (!isRead && !index) : isDoubtful || !isRead || hasNoPrint(one.place)
      )
        unsure.push(one);
    }
  }
  const told = new Set([...found, ...unsure].map(({ phrase }) => phrase));
  const unread = phrases.filter((phrase) => !told.has(phrase) && !isLong(phrase) && HAS_CHINESE.test(phrase));
  const asked = new Set([...found, ...unsure].flatMap(({ place }) => place));
  const lengthOf = (phrase: string) => [...plain(phrase)].length;
  for (const count of new Set(unread.map(lengthOf))) {
    const names = unread.filter((phrase) => lengthOf(phrase) === count).map((phrase) => `${phrase}?`);
    for (const [page, words] of scans)
      for (const place of unclearPlaces(words, count))
        if (!place.every((word) => asked.has(word)))
          unsure.push({ page, phrase: names.join(" "), place, words, isMisread: true });
  }
  return { found, unsure };
}

/** Else the last sign of a signature would stay open, and the first one of the next line be taken in its place. */
function withLeftOut(words: readonly ScannedWord[], ink: readonly Box[]): readonly ScannedWord[] {
  const signs = [...words];
  for (const box of ink.toSorted((one, other) => one.x - other.x)) {
    const before = signs.findLastIndex((word) => isBeside(word, box));
    const at = before < 0 ? signs.findIndex((word) => isBeside(box, word)) : before + 1;
    const beside = signs[before < 0 ? at : before];
    const isSign = beside && Math.max(box.width, box.height) < MOST_OF_SIGN * beside.height;
    if (!isSign || signs.some((word) => isOver(box, word))) continue;
    const { x, y, width, height } = box;
    signs.splice(at, 0, { text: UNREAD_SIGN, confidence: 0, x, y, width, height });
  }
  return signs;
}

/** A signature's signs may stand apart, and a figure that was not read has no known ones. */
const hasNoPrint = (place: readonly ScannedWord[]) =>
  place.some((word, index) => {
    const last = place[index - 1];
    return word.text.includes(UNREAD_FIGURE) || (last && word.x - last.x - last.width > word.height / 2);
  });

/** As many neighbouring signs as a name has, all read badly. One that the recogniser does not know may be any of them. */
function unclearPlaces(words: readonly ScannedWord[], count: number): ScannedWord[][] {
  const places: ScannedWord[][] = [];
  let run: ScannedWord[] = [];
  for (const word of words) {
    const isPart = isChinese(word.text) && isUnclear(word);
    const last = run.at(-1);
    // A line's end may part it.
    const goesOn = isPart && last && (isBeside(last, word) || (word.x < last.x && word.y > last.y));
    run = goesOn ? [...run.slice(1 - count), word] : isPart ? [word] : [];
    if (run.length === count) places.push(run);
  }
  return places;
}

/** The signs of each place that begins with this one and is as long as the phrase. */
function placeFrom(words: readonly ScannedWord[], start: number, phrase: string): ScannedWord[] {
  const isWords = !HAS_CHINESE.test(phrase);
  const count = isWords ? phrase.trim().split(/\s+/).length : [...plain(phrase)].length;
  const place = words.slice(start, start + count);
  const isWhole =
    place.length === count && place.every((word, index) => !index || isBeside(place[index - 1], word));
  return isWhole ? place : [];
}

const isBeside = (one: Box | undefined, other: Box) =>
  one !== undefined &&
  Math.abs(one.y + one.height / 2 - other.y - other.height / 2) < Math.max(one.height, other.height) / 2 &&
  other.x - one.x - one.width < 2 * one.height &&
  other.x > one.x;

/**
 * Other places with the same print as those that were recognised. The recogniser may take a name for quite other
 * characters, but the same typeface looks the same.
 */
export function placesOfSamePrint(
  { found: places, unsure: near }: NamesOnScans,
  pages: ReadonlyMap<number, { readonly print: PagePrint; readonly scale: number }>,
  scans: ReadonlyMap<number, readonly ScannedWord[]>,
  phrases: readonly string[],
  until: number,
): NamesOnScans & { readonly notSearched: ReadonlySet<number> } {
  const [found, unsure]: [PlaceOnScan[], PlaceOnScan[]] = [[], []];
  const notSearched = new Set<number>();
  const endsAt = Math.max(until, Date.now() + LEAST_SEARCHING_MS);
  for (const phrase of phrases) {
    if (isLong(phrase)) continue;
    const read = places.filter((place) => place.phrase === phrase);
    const own = read.length ? read : near.filter((place) => place.phrase === phrase);
    const patterns = patternsOf(own, pages);
    if (!patterns.length) continue;
    const isKnownToReader = read.some(({ isMisread }) => !isMisread);
    const same: PlaceOnScan[] = [];
    for (const [page, { print, scale }] of pages) {
      if (Date.now() > endsAt) {
        notSearched.add(page);
        continue;
      }
      const words = scans.get(page) ?? [];
      const others = words
        .map((_, start) => placeFrom(words, start, phrase))
        .filter((place) => place.length && !place.some((word) => isBlack(page, word, [...places, ...found])));
      const starts = others.flatMap(([first]) => first ?? []);
      const prints = patterns.flatMap((pattern) => samePrints(pattern, print, starts, scale, LIKE_PRINT));
      for (const { likeness, worst, ...box } of prints) {
        if (worst < LIKE_PARTS) continue;
        const place = others.find(([first]) => first && isBeginning(first, box));
        if (!place || place.some((word) => isBlack(page, word, [...same, ...unsure]))) continue;
        const isSame = likeness >= SAME_PRINT && worst >= SAME_PARTS;
        const isOther = place.every(({ text, confidence }) => phrase.includes(text) || confidence >= CERTAIN);
        // Ordinary words of a plain typeface look alike too, so looks alone blacken nothing.
        const isPartlyRead = place.some(({ text }) => phrase.includes(text));
        if (isKnownToReader && isOther && !isPartlyRead) continue;
        const one = { page, phrase, place, words, isMisread: true };
        if (isSame && !isOther && isPartlyRead) same.push(one);
        else if (isSame || !isOther) unsure.push(one);
      }
    }
    const readings = new Set(same.map(({ place }) => place.map(({ text }) => text).join("")));
    const isSure = read.length || (same.length >= LEAST_ALIKE && readings.size >= LEAST_READINGS);
    (isSure ? found : unsure).push(...same);
  }
  unsure.push(...longerNames([...places, ...found], phrases));
  return { found, unsure, notSearched };
}

/**
 * Where the caller has found a name under a wrong reading, the same signs may have been read again, and with certainty.
 * They may be that word itself too.
 */
export function placesLikeMeant(
  meant: readonly PlaceOnScan[],
  ...[prints, scans, until]: [
    Parameters<typeof placesOfSamePrint>[1],
    ReadonlyMap<number, readonly ScannedWord[]>,
    number,
  ]
): Pick<ReturnType<typeof placesOfSamePrint>, "unsure" | "notSearched"> {
  // One that was found nowhere has a question mark.
  const names = new Map(meant.map(({ phrase }) => [phrase.split("?")[0] ?? "", phrase]));
  const named = meant.map((one) => ({ ...one, phrase: one.phrase.split("?")[0] ?? "" }));
  const alike = placesOfSamePrint({ found: named, unsure: [] }, prints, scans, [...names.keys()], until);
  // What was not read may hold the whole name, and the sum behind it would go with it.
  const hasSum = ({ phrase, place }: PlaceOnScan) =>
    !/\d/.test(phrase) && place.some(({ text }) => /^\d/.test(text));
  const unsure = [...alike.found, ...alike.unsure]
    .filter((one) => !hasSum(one))
    .map((one) => ({ ...one, phrase: names.get(one.phrase) ?? one.phrase }));
  const readings = new Map(
    meant
      .filter(({ place }) => place.length > 1)
      .map(({ phrase, place }) => [place.map(({ text }) => text).join(""), phrase]),
  );
  for (const [page, words] of scans)
    for (const one of placesOnScan(page, words, [...readings.keys()]))
      if (!one.place.every((word) => isBlack(page, word, [...meant, ...unsure])))
        unsure.push({ ...one, phrase: readings.get(one.phrase) ?? one.phrase, isMisread: true });
  return { unsure, notSearched: alike.notSearched };
}

/** What follows a name without being readable may belong to a longer one that begins alike. */
const longerNames = (places: readonly PlaceOnScan[], phrases: readonly string[]): PlaceOnScan[] =>
  places.flatMap(({ page, phrase, place, words }) =>
    phrases
      .filter((longer) => longer !== phrase && longer.startsWith(phrase) && HAS_CHINESE.test(longer))
      .map((longer) => ({
        page,
        phrase: longer,
        place: placeFrom(words, words.indexOf(place[0] as ScannedWord), longer),
        words,
        isMisread: true,
      }))
      .filter((one) => one.place.length && one.place.slice(place.length).every(isUnclear)),
  );

const isUnclear = ({ text, confidence }: ScannedWord) => confidence < DOUBTFUL && !/[\p{N}\p{P}]/u.test(text);

const isBeginning = (first: Box, box: Box) =>
  Math.abs(first.x - box.x) < 0.35 * first.height &&
  Math.abs(first.y + first.height / 2 - box.y - box.height / 2) < first.height / 2;

/**
 * One of them may be misread beside the name. The right one is like most of the others. Where none is like another, all
 * are tried.
 */
function patternsOf(
  places: readonly PlaceOnScan[],
  pages: ReadonlyMap<number, { readonly print: PagePrint; readonly scale: number }>,
): Print[] {
  const some = places.slice(0, MOST_COMPARED);
  const patterns = some.flatMap((place) => printOf(place, pages.get(place.page)) ?? []);
  const rated = patterns.map((pattern) => {
    const likenesses = some.map(({ page, place }) => {
      const there = pages.get(page);
      const [same] = there
        ? samePrints(pattern, there.print, place.slice(0, 1), there.scale, LIKE_PRINT)
        : [];
      return same ? Math.min(same.likeness, same.worst) : 0;
    });
    const rating = likenesses.reduce((sum, one) => sum + one, 0);
    return { pattern, rating, isConfirmed: likenesses.filter(Boolean).length > 1 };
  });
  const [best] = rated.sort((one, other) => other.rating - one.rating);
  return best?.isConfirmed ? [best.pattern] : patterns;
}

function printOf(
  { phrase, words, place }: PlaceOnScan,
  there: { readonly print: PagePrint; readonly scale: number } | undefined,
): Print | null {
  const [box, ...others] = boxesByLine(place);
  if (!there || !box || others.length) return null;
  const heights = words.map((word) => word.height).sort((one, other) => one - other);
  const textHeight = heights[Math.floor(heights.length / 2)] ?? box.height;
  const isWords = !HAS_CHINESE.test(phrase);
  return cutOut(there.print, box, { textHeight, isWords, scale: there.scale });
}

/** A line's end may part a name. */
export function boxesByLine(boxes: readonly Box[]): Box[] {
  const lines: Box[] = [];
  for (const box of boxes) {
    const line = lines.at(-1);
    if (!line || Math.abs(line.y - box.y) > Math.max(line.height, box.height) / 2) {
      lines.push(box);
      continue;
    }
    const [x, y] = [Math.min(line.x, box.x), Math.min(line.y, box.y)];
    const width = Math.max(line.x + line.width, box.x + box.width) - x;
    lines.splice(-1, 1, { x, y, width, height: Math.max(line.y + line.height, box.y + box.height) - y });
  }
  return lines;
}

/** By the height of a word without letters that hang below the line, that of one with them. */
const WITH_HANGING = 1.35;

/** Whole signs, each by itself, since a line may run askew, and what is between them: one may lie a little beside its place. */
export function coversOf({ place, words }: Pick<PlaceOnScan, "place" | "words">, ink: Ink): Box[] {
  const lines: Box[][] = [];
  for (const [index, word] of place.entries()) {
    const { x, y, width, height } = word;
    const next = place[index + 1];
    const end = next && isBeside(word, next) ? next.x : x;
    const whole = { x, y: y - RIM * height, width: Math.max(width, end - x), height: (1 + 2 * RIM) * height };
    if (!isBeside(place[index - 1], word)) lines.push([]);
    lines.at(-1)?.push(...blackAlongInk(whole, ink));
  }
  const highest = Math.max(...place.map(({ height }) => height));
  const ofPrint = words.map(({ height }) => height).filter((height) => height <= WITH_HANGING * highest);
  const least = (1 + 2 * RIM) * Math.max(highest, ...ofPrint);
  return lines.flatMap((pieces) => straightened(pieces, least, ink));
}

/** Names are short, and their signs stand in few other words. */
export const isOfName = (text: string, phrases: readonly string[]) =>
  isChinese(text) && phrases.some((phrase) => !isLong(phrase) && phrase.includes(text));

export const isBlack = (page: number, box: Box, places: readonly PlaceOnScan[]) =>
  places.some((one) => one.page === page && one.place.some((word) => isOver(word, box)));

export interface SignOnScan {
  readonly text: string;
  readonly page: number;
  readonly word: Box;
}

/**
 * What the second reading finds of a name or number beside its black, where the first one had something else. The name's own signs
 * are no such thing: they may have been placed beside themselves.
 */
export const partsBeside = (
  places: readonly PlaceOnScan[],
  again: ReadonlyMap<number, readonly ScannedWord[]>,
): SignOnScan[] =>
  places.flatMap(({ page, phrase, place, words }) =>
    (again.get(page) ?? [])
      .filter(({ text }) => (isChinese(text) && text !== "一") || /^\d+[Xx]?$/.test(text))
      .filter(({ text }) => plain(phrase).includes(plain(text)))
      .filter((word) => place.some((black) => isNextTo(black, word)))
      .filter(
        (word) =>
          !words.some(
            (one) =>
              !place.includes(one) &&
              // A full stop by itself is soon taken for a digit.
              (one.text === word.text ? isNextTo(one, word) : /^\p{P}$/u.test(one.text) && isOver(one, word)),
          ),
      )
      .map((word) => ({ text: word.text, page, word })),
  );

const figuresBeside = (page: number, places: readonly PlaceOnScan[]): ScannedWord[] => {
  const here = places.filter((one) => one.page === page);
  return (here[0]?.words ?? []).filter(
    (word) =>
      /^\d/.test(word.text) &&
      !isBlack(page, word, here) &&
      here.some(({ place }) => place.some((black) => isNextTo(black, word))),
  );
};

/**
 * Figures beside a black whose ink is too narrow for all their digits: a part of it was taken for the name. A second
 * reading seldom tells, since what is cut is read badly.
 */
export const figuresTooNarrow = (places: readonly PlaceOnScan[]): SignOnScan[] =>
  [...new Set(places.map(({ page }) => page))].flatMap((page) =>
    figuresBeside(page, places)
      .filter(({ text, width, height }) => {
        const [digits, marks] = [/\d/g, /[.,]/g].map((signs) => text.match(signs)?.length ?? 0);
        return width < (DIGIT * (digits ?? 0) + MARK * (marks ?? 0)) * height;
      })
      .map((word) => ({ text: word.text, page, word })),
  );

/** Figures beside a black of which the second reading finds a part. Another sum would look whole. */
export const figuresCut = (
  places: readonly PlaceOnScan[],
  again: ReadonlyMap<number, readonly ScannedWord[]>,
): SignOnScan[] =>
  [...again].flatMap(([page, after]) => {
    const figures = figuresBeside(page, places).filter(({ confidence }) => confidence >= DOUBTFUL);
    const digitsOf = (text: string) => text.replace(/\D/g, "");
    const isPartOf = (whole: string, text: string) => text !== "" && text !== whole && whole.includes(text);
    return figures
      .filter((figure) => {
        const there = after.filter((word) => word.confidence >= DOUBTFUL && isNextTo(figure, word));
        const digits = there.map(({ text }) => digitsOf(text));
        const whole = digitsOf(figure.text);
        return !digits.join("").includes(whole) && digits.some((text) => isPartOf(whole, text));
      })
      .map((word) => ({ text: word.text, page, word }));
  });

/** Figures that the caller's boxes cover in part. */
export const figuresUnderBoxes = (
  boxes: readonly (Box & { readonly page: number })[],
  scans: ReadonlyMap<number, readonly ScannedWord[]>,
): SignOnScan[] =>
  [...scans].flatMap(([page, words]) =>
    words
      .filter(({ text, x, y, width, height }) => {
        const covered = boxes
          .filter(
            (box) => box.page === page && Math.abs(box.y + box.height / 2 - y - height / 2) < box.height / 2,
          )
          .map((box) => Math.min(x + width, box.x + box.width) - Math.max(x, box.x))
          .reduce((sum, part) => sum + Math.max(0, part), 0);
        return /^\d/.test(text) && covered > EDGE * height && width - covered > EDGE * height;
      })
      .map((word) => ({ text: word.text, page, word })),
  );

const isNextTo = (one: Box, other: Box) =>
  Math.abs(one.y + one.height / 2 - other.y - other.height / 2) < one.height / 2 &&
  other.x < one.x + one.width + one.height / 2 &&
  one.x < other.x + other.width + one.height / 2;

export const isOver = (box: Box, { x, y, width, height }: Box) =>
  x + width / 2 > box.x &&
  x + width / 2 < box.x + box.width &&
  y + height / 2 > box.y &&
  y + height / 2 < box.y + box.height;
