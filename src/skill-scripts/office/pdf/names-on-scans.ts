import { type Box, cellsOf, type Ink, isChinese, partedByLines } from "./chinese-cells.ts";
import { linesOf, placesOverColumns } from "./column-ends.ts";
import { isLong, misreadPlaces } from "./misread-phrases.ts";
import { placesIn } from "./plain-text.ts";
import { cutOut, type PagePrint, type Print, samePrints } from "./same-print.ts";
import type { ScannedWord } from "./scanned-words.ts";

export interface PlaceOnScan {
  readonly page: number;
  readonly phrase: string;
  readonly place: readonly ScannedWord[];
  readonly words: readonly ScannedWord[];
  /** It was read as something else. */
  readonly isMisread?: boolean;
  covered?: readonly Box[];
}

/** In heights of a scanned word. */
const ABOUT_SCANNED = 0.2;
/** In percent. Clean print is recognised with more than 90. */
export const DOUBTFUL = 75;
/** Of a phrase: what is as near is the same. Letters are seldom misread, and a surname alone is told as a part. */
const [SURELY_SAME, SURELY_SAME_LETTERS] = [0.36, 0.25];
// The same print has 0.7 and more of both, another name of the same typeface less than 0.6.
const [SAME_PRINT, SAME_PARTS] = [0.66, 0.6];
const [LIKE_PRINT, LIKE_PARTS] = [0.62, 0.55];
const MOST_SEARCHING_MS = 15_000;
const MOST_COMPARED = 6;
const HAS_CHINESE = /\p{sc=Han}/u;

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

export function namesOnScans(
  scans: ReadonlyMap<number, readonly ScannedWord[]>,
  phrases: readonly string[],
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
  const read = new Set(found.map(({ phrase }) => phrase));
  // A number that is not readable is rather the one that was not found.
  for (const phrase of phrases.toSorted((one, other) => Number(read.has(one)) - Number(read.has(other)))) {
    const isRead = read.has(phrase);
    const near = [...scans]
      .flatMap(([page, words]) =>
        misreadPlaces(phrase, words).map((likely) => ({ page, phrase, words, isMisread: true, ...likely })),
      )
      .filter(({ place }) => !place.every((word) => known.has(word)))
      .sort((one, other) => one.difference - other.difference);
    for (const [index, one] of near.entries()) {
      const isDoubtful = one.place.some(({ confidence }) => confidence < DOUBTFUL);
      const isSame = one.difference <= (HAS_CHINESE.test(phrase) ? SURELY_SAME : SURELY_SAME_LETTERS);
      // Where a short name was read elsewhere, its print will tell.
      if (isSame && (isLong(phrase) || (isDoubtful && !isRead))) {
        found.push(one);
        for (const word of one.place) known.add(word);
      } else if (isLong(phrase) ? !isRead && !index : isDoubtful || !isRead) unsure.push(one);
    }
  }
  return { found, unsure };
}

/**
 * Other places with the same print as those that were recognised. The recogniser may take a name for quite other
 * characters, but the same typeface looks the same.
 */
export function placesOfSamePrint(
  places: readonly PlaceOnScan[],
  pages: ReadonlyMap<number, { readonly print: PagePrint; readonly scale: number }>,
  scans: ReadonlyMap<number, readonly ScannedWord[]>,
): NamesOnScans & { readonly widened: ReadonlySet<number>; readonly notSearched: ReadonlySet<number> } {
  const [found, unsure]: [PlaceOnScan[], PlaceOnScan[]] = [[], []];
  const [widened, notSearched] = [new Set<number>(), new Set<number>()];
  const endsAt = Date.now() + MOST_SEARCHING_MS;
  for (const phrase of new Set(places.map((place) => place.phrase))) {
    if (isLong(phrase)) continue;
    const own = places.filter((place) => place.phrase === phrase);
    const patterns = patternsOf(own, pages);
    if (!patterns.length) continue;
    for (const [page, { print, scale }] of pages) {
      if (Date.now() > endsAt) {
        notSearched.add(page);
        continue;
      }
      const words = scans.get(page) ?? [];
      const prints = patterns.flatMap((pattern) => samePrints(pattern, print, words, scale, LIKE_PRINT));
      for (const { likeness, worst, ...box } of prints) {
        if (worst < LIKE_PARTS) continue;
        const isSame = likeness >= SAME_PRINT && worst >= SAME_PARTS;
        const known = [...places, ...found].find((one) => one.page === page && isCovered(box, one));
        if (known) {
          // Its black was placed by the recognised words, which may stand beside the name.
          if (isSame && known.phrase === phrase && !isWithin(box, known)) {
            known.covered = [...(known.covered ?? []), withRim(box)];
            widened.add(page);
          }
          continue;
        }
        const place = words.filter((word) => isOver(box, word));
        const one = { page, phrase, place, words, isMisread: true, covered: [withRim(box)] };
        (isSame ? found : unsure).push(one);
      }
    }
  }
  return { found, unsure, widened, notSearched };
}

/**
 * A box may hold a part of a neighbour, or lack a part of the name. The right one is like most of the others. Where none
 * is like another, all are tried.
 */
function patternsOf(
  places: readonly PlaceOnScan[],
  pages: ReadonlyMap<number, { readonly print: PagePrint; readonly scale: number }>,
): Print[] {
  const some = places.slice(0, MOST_COMPARED);
  const patterns = some.flatMap((place) => printOf(place, pages.get(place.page)) ?? []);
  const widths = patterns.map(({ width }) => width).sort((one, other) => one - other);
  const usual = widths[Math.floor((widths.length - 1) / 2)] ?? 0;
  const rated = patterns.map((pattern) => {
    const likenesses = some.map(({ page, place }) => {
      const there = pages.get(page);
      const [same] = there ? samePrints(pattern, there.print, place, there.scale, LIKE_PRINT) : [];
      return same ? Math.min(same.likeness, same.worst) : 0;
    });
    // A part of the name is like the others too.
    const rating = Math.min(pattern.width, usual) * likenesses.reduce((sum, one) => sum + one, 0);
    return { pattern, rating, isConfirmed: likenesses.filter(Boolean).length > 1 };
  });
  const [best] = rated.sort((one, other) => other.rating - one.rating);
  return best?.isConfirmed ? [best.pattern] : patterns;
}

function printOf(
  { phrase, words, covered = [] }: PlaceOnScan,
  there: { readonly print: PagePrint; readonly scale: number } | undefined,
): Print | null {
  const [first] = covered;
  if (!there || !first || covered.some((box) => Math.abs(box.y - first.y) > first.height / 2)) return null;
  const [x, y] = [Math.min(...covered.map((box) => box.x)), Math.min(...covered.map((box) => box.y))];
  const width = Math.max(...covered.map((box) => box.x + box.width)) - x;
  const height = Math.max(...covered.map((box) => box.y + box.height)) - y;
  const heights = words.map((word) => word.height).sort((one, other) => one - other);
  const textHeight = heights[Math.floor(heights.length / 2)] ?? height;
  const isWords = !HAS_CHINESE.test(phrase);
  return cutOut(there.print, { x, y, width, height }, { textHeight, isWords, scale: there.scale });
}

/** But for the rim. */
const isWithin = ({ x, width, height }: Box, { covered = [] }: PlaceOnScan) =>
  Math.min(...covered.map((box) => box.x)) < x + ABOUT_SCANNED * height &&
  Math.max(...covered.map((box) => box.x + box.width)) > x + width - ABOUT_SCANNED * height;

export const isCovered = (box: Box, { covered = [] }: Pick<PlaceOnScan, "covered">) =>
  covered.some((cover) => isOver(cover, box));

export function coversOf({ place, words, isMisread }: PlaceOnScan, ink: Ink): Box[] {
  return partedByLines(place).flatMap((part) => {
    if (!part.every(({ text }) => isChinese(text))) return part.map(withRim);
    // Where characters are misread, some may be missing, so that counting them does not tell where they stand.
    return [cellsOf(part, words, ink), ...(isMisread ? part.map(withRim) : [])];
  });
}

/** What is recognised ends at the letters' edges at best. */
function withRim({ x, y, width, height }: Box): Box {
  const by = height * ABOUT_SCANNED;
  return { x: x - by, y: y - by, width: width + 2 * by, height: height + 2 * by };
}

export interface Left {
  readonly text: string;
  readonly page: number;
  readonly word: Box;
}

export const boxOf = ({ place, covered }: PlaceOnScan): Box =>
  covered?.[0] ?? place[0] ?? { x: 0, y: 0, width: 0, height: 0 };

/**
 * Chinese characters from the edge of a name that are read beside its black. The black itself is read as 一 or 国, which
 * may stand in the name.
 */
export const partsBeside = (
  places: readonly PlaceOnScan[],
  scans: ReadonlyMap<number, readonly ScannedWord[]>,
): Left[] =>
  places.flatMap(({ page, phrase, place, covered = [] }) => {
    const edges = [phrase, ...partedByLines(place).map((part) => part.map(({ text }) => text).join(""))]
      .flatMap((text) => [[...text][0], [...text].at(-1)])
      .filter((sign) => sign && isChinese(sign) && sign !== "一" && phrase.includes(sign));
    return (scans.get(page) ?? [])
      .filter(({ text }) => [...text].some((sign) => edges.includes(sign)))
      .filter((word) => covered.some((box) => touches(box, word)))
      .map((word) => ({ text: word.text, page, word }));
  });

const isOver = (box: Box, { x, y, width, height }: Box) =>
  x + width / 2 > box.x &&
  x + width / 2 < box.x + box.width &&
  y + height / 2 > box.y &&
  y + height / 2 < box.y + box.height;

/** The recogniser places a character up to its own width beside itself. */
const touches = (box: Box, word: Box) =>
  word.x < box.x + box.width + box.height / 2 &&
  word.x + word.width > box.x - box.height / 2 &&
  word.y + word.height / 2 > box.y &&
  word.y + word.height / 2 < box.y + box.height;
