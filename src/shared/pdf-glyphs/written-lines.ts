/*
 * The text of a line as people write it, from the places of its glyphs. The order in which a page draws them tells
 * little: a sign that a typeface lacks comes before or after its line, and some writers draw Arabic from the left.
 */

import { inSmallSigns } from "../small-signs/index.ts";
import {
  isOfSum,
  isRowOfNumbers,
  isSeries,
  isSize,
  isTelephone,
  numberAsRead,
  numbersSeenTurned,
  partsInOrder,
  type UnclearNumbers,
  withGroupsApart,
} from "../text-direction/index.ts";
import type { DrawnGlyph } from "./index.ts";
import { type SmallText, smallTexts, withSmallWritten } from "./small-texts.ts";

/** A part of a line that stands apart, such as a table's cell. */
export interface LinePart {
  readonly text: string;
  readonly left: number;
  readonly right: number;
  readonly y: number;
  readonly fontSize: number;
}

interface Sign extends LinePart {
  /** Where the glyphs begin that were drawn in one go with it. Recognised words may overlap. */
  readonly start: number;
  /** How many the page has drawn before it in this line. */
  readonly before: number;
  /** Of a gap between two, it is just below the later one. */
  readonly textObject: number;
  /** Signs with the same number stand in one text that runs from the left. Only where the page tells. */
  readonly run?: number;
  /** Its own and those of its marks. */
  readonly glyphs: readonly DrawnGlyph[];
  /** Vowel signs that stand above or below the letter. */
  readonly marks: string;
  readonly small: SmallText | null;
}

/** Of a line, on the page as it is shown. */
type Direction = readonly [right: number, down: number];

/** `written` tells what stands higher or lower. */
type WrittenPart = LinePart & { readonly written: string; readonly direction: Direction };

interface Page {
  readonly lines: readonly (readonly Sign[])[][];
  /** Most of it is written from the right. */
  readonly isReversed: boolean;
  /** Its program draws what is read first before the rest, also from the right. Others draw each line from the left. */
  readonly isDrawnAsRead: boolean;
  /** All its text objects stand in the order in which they were written. */
  readonly isDrawnInTurn: boolean;
  /** Filled as its lines are read. */
  readonly unclear: UnclearNumbers;
}

/** A turned line begins at `left`, and `right` tells how long it is. */
type Place = Pick<LinePart, "text" | "left" | "right" | "y"> & { readonly direction?: Direction };

// In font sizes.
const SAME_LINE = 0.5;
const WORD_GAP = 0.15;
const CELL_GAP = 0.35;
/** Beside a blank, which justified text widens. */
const WIDE_GAP = 0.9;
/** Nearer is the same place. */
const LEAST_JUMP = 0.05;

const UPRIGHT: Direction = [1, 0];
/** The least cosine of the angle between two. */
const SAME_DIRECTION = 0.99;

const LETTER = /(?=\p{L})[\p{sc=Arabic}\p{sc=Hebrew}]/u;
/** Arabic digits too, but not the stroke that lengthens a word. */
const FROM_THE_LEFT = /\p{Nd}|(?![\p{sc=Arabic}\p{sc=Hebrew}\u0640])\p{L}/u;
const MARK = /^\p{M}+$/u;
/** Letters by the shape they take in a word, ligatures and special blanks. Nobody types these, so no search finds them. */
const SHAPED = /[\uFB00-\uFDCF\uFDF0-\uFDFC\uFE70-\uFEFC\u00a0\u2000-\u200a\u202f]+/g;
/** Alef never joins the lam after it: such a glyph is a lam-alef that its writer has already turned round. */
const TURNED_LAM_ALEF = /^[اأإآ]ل$/;
/** Each beside its opposite. */
const BRACKETS = "()[]{}«»";
/** Of a list from the right, as it looks. */
const NUMBER_OF_ITEM = /^([.)])(\p{N}{1,3})$/u;
const STOP = /[.،؛؟!:]/;
/** What stands beside a bracket on its outer side. */
const OUTSIDE = /[\s.,،؛;:!?؟]/;

/** As "160 × 85 × 74 cm" looks from the right, unlike "DN 50 × 40". */
const UNIT_BEFORE = /^\s*\p{Ll}{1,3}\s+(?=\p{N}[^\p{L}]*×)/u;
/** So a size reads that was written from the left, and so does "رف 3 × 4". */
const ARABIC_UNIT_BEFORE = /^\p{sc=Arabic}{1,3} (?=\p{N})/u;

/** Stands for a letter from the right where only its kind matters. */
const REVERSED = "#";
/** Of a line from the right as it looks, which read from the left. Numbers go with the Latin words before them. */
const KEPT_IN_ORDER = new RegExp(
  [
    /(?:\p{N}[\p{N}.,:/-]*(?: ?\p{Sm} ?)?)?\p{L}(?:[^#٠-٩۰-۹]*[\p{L}\p{N}])?/u.source,
    /\p{N}+(?:(?:[.,:/٫٬]|(?<![٠-٩])-)\p{N}+)*[%٪]?/u.source,
  ].join("|"),
  "gu",
);
/** Of a line from the left as it looks, which read from the right. */
const TURNED = /#(?:\P{L}*#)?/gu;
/** Seen from the left, a number stands before its unit or power only where these keep their order. */
const IS_KEPT = /\p{N}[ °/-]{0,2}\p{L}|[\p{L}\p{N}][⁺⁻°]|\p{L}\+/u;
/** Unlike other digits, these run from the right in every program where a dash parts them, as in the dose ١-٠-٢. */
const ARABIC_SERIES = /^[٠-٩]{1,2}(?:[\u2011–-][٠-٩]{1,2}){2,}$/;
/** Programs turn numbers at all other signs. */
const PART_OF_NUMBER = /\p{Nd}+(?:[.,:/٫٬]\p{Nd}+)*/gu;
const LONGEST_SUM = 40;
const SIGNED = /^[-−+]\p{Sc}?\d/u;
const BEFORE_COMMA = / (?=[.,:;!?])/g;
/** At the left end of a line from the right. With the number beside it, "5 mg" would become ".5 mg". */
const LAST_STOP = /(?<=^ *)\./;
/** A point of a list may begin with "1-", which looks like a number with its sign. */
const NUMBER_OF_POINT = /أ -\d\d?$/u;
/** It is read from the right where an Arabic word is calculated with, as in "4200 JOD = 350 × شهر 12". */
const EQUALS = / = (?=[^\p{L}]* [-−+×÷*/] أ)/gu;

export const hasTextFromTheRight = (text: string): boolean => LETTER.test(text);

/** A vowel sign's own shape stands for a blank that bears it. Strokes that lengthen a word come as control characters. */
export const withPlainLetters = (text: string): string =>
  text
    .replace(/\p{Cc}/gu, "")
    .replace(SHAPED, (shaped) => shaped.normalize("NFKC").replace(/ (?=\p{M})/gu, ""));

export const isTurned = ({ left, right, y, rightY, fontSize }: DrawnGlyph): boolean =>
  right < left || Math.abs(rightY - y) > LEAST_JUMP * fontSize;

/** The signs of a page in the order in which people write them, without those that stand turned. */
export function inWrittenOrder(glyphs: readonly DrawnGlyph[]): Sign[] {
  const page = pageOf(glyphs);
  return page.lines.flatMap((line) => {
    const parts = line.map((part) => signsAsWritten(part, page));
    return (page.isReversed ? parts.reverse() : parts).flat();
  });
}

/**
 * Whether a size such as 160 × 85 × 74 may as well have been written the other way round, and the numbers in groups that may be meant
 * so.
 */
export function uncertainOrdersIn(glyphs: readonly DrawnGlyph[]): {
  readonly hasSizes: boolean;
  readonly numbers: UnclearNumbers;
} {
  if (!glyphs.some(({ text }) => hasTextFromTheRight(text))) return { hasSizes: false, numbers: new Map() };
  const page = pageOf(glyphs);
  const sizes = page.lines.flat().filter((part) => {
    const written = textOf(signsAsWritten(part, page)).trim();
    const size = written.replace(ARABIC_UNIT_BEFORE, "");
    const isTold = isFromTheRight(part, page) !== undefined || written === textOf(part).trim();
    return isSize(size) && (size !== written || !isTold);
  });
  return { hasSizes: page.isReversed && sizes.length > 0, numbers: page.unclear };
}

/**
 * `texts` are what the library makes of a page. Those that stand in another order than people write them give way to
 * the text of their part of the line.
 */
export function withWrittenLines<Text extends Place>(
  texts: readonly Text[],
  glyphs: readonly DrawnGlyph[],
  replaced: (line: WrittenPart, texts: readonly Text[]) => Text,
): Text[] {
  let result = [...texts];
  for (const direction of directionsOf(glyphs)) result = withLinesAlong(direction, result, glyphs, replaced);
  return result;
}

/** As on a card to fold, whose one half stands on its head. */
function directionsOf(glyphs: readonly DrawnGlyph[]): Direction[] {
  const found = [UPRIGHT];
  for (const direction of glyphs.filter(isTurned).map(directionOf))
    if (!found.some((one) => isSameDirection(one, direction))) found.push(direction);
  return found;
}

/** A vowel sign may have no width that would tell it. */
const directionOf = ({ up: [right, down] }: DrawnGlyph): Direction => {
  const length = Math.hypot(right, down) || 1;
  return [-down / length, right / length];
};

const isSameDirection = (one: Direction, other: Direction): boolean =>
  one[0] * other[0] + one[1] * other[1] > SAME_DIRECTION;

/** On a page that is turned so that lines in this direction stand upright. */
const turnedBack = ([right, down]: Direction, x: number, y: number) =>
  [x * right + y * down, y * right - x * down] as const;

function glyphsAlong(direction: Direction, glyphs: readonly DrawnGlyph[]): readonly DrawnGlyph[] {
  if (direction === UPRIGHT) return glyphs;
  const own = glyphs.filter((glyph) => isSameDirection(directionOf(glyph), direction));
  return own.map((glyph) => {
    const [left, y] = turnedBack(direction, glyph.left, glyph.y);
    const [right, rightY] = turnedBack(direction, glyph.right, glyph.rightY);
    return { ...glyph, left, right, y, rightY, penEnd: right };
  });
}

function withLinesAlong<Text extends Place>(
  direction: Direction,
  texts: readonly Text[],
  glyphs: readonly DrawnGlyph[],
  replaced: (line: WrittenPart, texts: readonly Text[]) => Text,
): Text[] {
  const page = pageOf(glyphsAlong(direction, glyphs));
  const isWithin = (text: Text, span: Omit<LinePart, "text">) => {
    const [left, y] = turnedBack(direction, text.left, text.y);
    return standsWithin({ left, right: left + text.right - text.left, y }, span);
  };
  const result = [...texts];
  for (const part of page.lines.flat().filter(canBeOrdered)) {
    const span = spanOf(part);
    const own = result.filter(
      (text) => text.text && isSameDirection(text.direction ?? UPRIGHT, direction) && isWithin(text, span),
    );
    const given = own.map((each) => each.text).join("");
    const text = writtenText(part, page, textOf);
    const mistaken = part.flatMap((sign) => sign.glyphs.map((glyph) => glyph.mistaken ?? "")).join("");
    const [first] = own;
    // A typeface may measure its letters in its own way, so that they seem to stand elsewhere.
    if (!first || withoutBlanks(given) === withoutBlanks(text) || !hasSameSigns(given, text + mistaken))
      continue;
    const [from, to] = [first, own.at(-1) ?? first].map((each) => result.indexOf(each)) as [number, number];
    // The library ends a line wherever a sign stands a little higher.
    const others = result.slice(from, to + 1).filter((each) => each.text && !own.includes(each));
    const [left, y] = turnedBack([direction[0], -direction[1]], span.left, span.y);
    const place = { ...span, left, right: left + span.right - span.left, y, direction };
    const written = writtenText(part, page, textWithSmall);
    result.splice(from, to + 1 - from, replaced({ ...place, text, written }, own), ...others);
  }
  return result;
}

const withoutBlanks = (text: string): string => withPlainLetters(text).normalize("NFKC").replace(/\s/g, "");

/** In any order, and with each bracket on either side. */
function hasSameSigns(one: string, other: string): boolean {
  const signsIn = (text: string) =>
    [...withoutBlanks(text)].map((sign) => BRACKETS.charAt(BRACKETS.indexOf(sign) & ~1) || sign).sort();
  return signsIn(one).join("") === signsIn(other).join("");
}

/** Signs that are made of two, such as © of a letter and a ring, overlap. */
const canBeOrdered = (part: readonly Sign[]): boolean =>
  part.some(({ text }) => hasTextFromTheRight(text)) ||
  part.every(
    ({ left, fontSize }, position) => left >= (part[position - 1]?.right ?? left) - WORD_GAP * fontSize,
  );

const textOf = (signs: readonly Sign[]): string => signs.map((sign) => sign.text + sign.marks).join("");

const textWithSmall = (signs: readonly Sign[]): string =>
  withSmallWritten(
    signs.map((sign) => sign.text + sign.marks),
    signs.map(({ small }) => small),
  ).join("");

function writtenText(part: readonly Sign[], page: Page, write: (signs: readonly Sign[]) => string): string {
  const text = write(signsAsWritten(part, page));
  // Marks that turn text round are drawn as blanks.
  if (hasTextFromTheRight(text)) return withBracketsPaired(text.trim().replace(/\s+/g, " "));
  return page.isReversed ? text.trim().replace(NUMBER_OF_ITEM, "$2$1") : text.trim();
}

function signsAsWritten(part: readonly Sign[], page: Page): readonly Sign[] {
  const hasLetters = part.some(({ text }) => hasTextFromTheRight(text));
  if (isDrawnInTurn(part, page) && (page.isReversed || hasLetters)) return seenFromTheRight(part, page);
  if (hasLetters)
    return isReversed(part, page.isReversed) ? seenFromTheRight(part, page) : seenFromTheLeft(part, page);
  return page.isReversed && isFromTheRight(part, page) !== false ? rowFromTheRight(part, page) : part;
}

const isDrawnInTurn = (part: readonly Sign[], page: Page): boolean =>
  page.isDrawnInTurn && hasRunsApart(part);

/** Of a part without Arabic letters on an Arabic page. Undefined where nothing tells. */
function isFromTheRight(part: readonly Sign[], page: Page): boolean | undefined {
  if (isOfRun(part[0], part.at(-1))) return false;
  if (page.isDrawnAsRead || isDrawnFromTheRight(part)) return isDrawnFromTheRight(part);
  // A size has its unit behind its last number.
  const hasUnit = textOf(part)
    .split("×")
    .map((number) => /\p{L}/u.test(number));
  return hasUnit[0] === hasUnit.at(-1) ? undefined : hasUnit[0];
}

function rowFromTheRight(part: readonly Sign[], page: Page): readonly Sign[] {
  const start = UNIT_BEFORE.test(textOf(part)) ? part.findIndex(({ text }) => /\p{N}/u.test(text)) : 0;
  const [unit, row] = [part.slice(0, start), part.slice(start)];
  if (!isRow(textOf(row))) return part;
  return [
    ...seenFromTheRight(row, page),
    ...unit.filter((sign) => !isLetter(sign)),
    ...unit.filter(isLetter),
  ];
}

/** As marks or a size in a table's cell, which run as the words around them do. A size may go on in the next line. */
const isRow = (text: string): boolean =>
  (!/\p{L}/u.test(text) && isRowOfNumbers(text)) || isSize(text.replace(/^\s*(?=×)|(?<=×)\s*$/g, "0"));

function pageOf(glyphs: readonly DrawnGlyph[]): Page {
  const lines = linesOf(glyphs).map(partsOf);
  // A number among Arabic words is drawn apart from them.
  const mixed = lines.flat().filter((part) => /#.*\p{N}|\p{N}.*#/u.test(kindsOf(part)));
  // Someone else may have stamped a line onto the page.
  const inRuns = mixed.filter(hasRunsApart);
  const isDrawnInRuns = 2 * inRuns.length > mixed.length;
  return {
    lines: isDrawnInRuns ? lines.map((line) => line.flatMap(cellsOf).map(withRuns)) : lines,
    isReversed: isMostlyReversed(glyphs),
    isDrawnAsRead: mixed.length > 0 && mixed.every(isDrawnFromTheRight),
    isDrawnInTurn: isDrawnInRuns && inRuns.reduce((sum, part) => sum + numbersDrawnLater(part), 0) > 0,
    unclear: new Map(),
  };
}

/** Whoever draws in runs draws each blank between two words, so that a gap without one parts narrow columns. */
function cellsOf(part: readonly Sign[]): (readonly Sign[])[] {
  const gap = part.findIndex(({ textObject }) => !Number.isInteger(textObject));
  return gap < 0 ? [part] : [part.slice(0, gap), ...cellsOf(part.slice(gap + 1))];
}

/** Than what stands on their right, less those that are drawn before it, as all are where each line is drawn from the left. */
const numbersDrawnLater = (part: readonly Sign[]): number =>
  part.reduce((sum, right, index) => {
    const left = part[index - 1];
    const isNumber = left && /\p{Nd}/u.test(left.text) && !FROM_THE_LEFT.test(right.text);
    return isNumber ? sum + Math.sign(left.textObject - right.textObject) : sum;
  }, 0);

const textObjectsWith = (form: RegExp, signs: readonly Sign[]): ReadonlySet<number> =>
  new Set(signs.filter(({ text }) => form.test(text)).map(({ textObject }) => textObject));

/** Office programs and browsers begin a text object wherever a line turns to the other side. */
function hasRunsApart(part: readonly Sign[]): boolean {
  const fromTheRight = textObjectsWith(LETTER, part);
  return [...textObjectsWith(FROM_THE_LEFT, part)].every((object) => !fromTheRight.has(object));
}

/**
 * What stands in one text object with a figure or a foreign letter runs from the left with it. Browsers begin another text object
 * for each typeface, so neighbours that both run from the left are one, while a blank or stroke by itself turns to the right.
 */
function withRuns(part: readonly Sign[]): readonly Sign[] {
  if (!hasRunsApart(part)) return part;
  const fromTheLeft = textObjectsWith(FROM_THE_LEFT, part);
  let run = 0;
  return part.map((sign, index) => {
    if (!fromTheLeft.has(sign.textObject)) return sign;
    if (!fromTheLeft.has(part[index - 1]?.textObject ?? 0)) run += 1;
    return { ...sign, run };
  });
}

const isOfRun = (one: Sign | undefined, other: Sign | undefined): boolean =>
  one?.run !== undefined && one.run === other?.run;

function isDrawnFromTheRight(part: readonly Sign[]): boolean {
  const visible = part.filter(({ text }) => text.trim());
  return (visible[0]?.before ?? 0) > (visible.at(-1)?.before ?? 0);
}

function isMostlyReversed(glyphs: readonly DrawnGlyph[]): boolean {
  const letters = glyphs.flatMap(({ text }) => text.match(/\p{L}/gu) ?? []);
  return 2 * letters.filter(hasTextFromTheRight).length > letters.length;
}

const standsWithin = (
  { left, right, y }: Pick<Place, "left" | "right" | "y">,
  line: Omit<LinePart, "text">,
): boolean =>
  (left + right) / 2 >= line.left - LEAST_JUMP * line.fontSize &&
  (left + right) / 2 <= line.right + LEAST_JUMP * line.fontSize &&
  Math.abs(y - line.y) <= SAME_LINE * line.fontSize;

/** What stands in another line in between, such as a note at the margin, parts a line in two. */
function linesOf(glyphs: readonly DrawnGlyph[]): DrawnGlyph[][] {
  const lines: DrawnGlyph[][] = [];
  for (const glyph of glyphs) {
    if (isTurned(glyph)) continue;
    const line = lines.at(-1);
    const [first] = line ?? [];
    const isNear =
      first && Math.abs(glyph.y - first.y) <= SAME_LINE * Math.max(glyph.fontSize, first.fontSize);
    if (line && (isNear || glyph.mistaken || MARK.test(glyph.text))) line.push(glyph);
    else lines.push([glyph]);
  }
  return lines;
}

/** From left to right, with a blank where only a gap parts two words. */
function partsOf(line: readonly DrawnGlyph[]): Sign[][] {
  const parts: Sign[][] = [];
  let right = 0;
  const signs = signsOf(line);
  const smalls = smallTexts(signs);
  for (const [at, own] of signs.entries()) {
    const sign = { ...own, small: smalls[at] ?? null };
    const last = parts.at(-1)?.at(-1);
    const gap = (sign.left - right) / sign.fontSize;
    const isBesideBlank = !sign.text.trim() || !last?.text.trim();
    if (!last || gap > (isBesideBlank ? WIDE_GAP : CELL_GAP)) parts.push([sign]);
    else {
      if (gap > WORD_GAP && !isBesideBlank)
        parts.at(-1)?.push({
          ...sign,
          ...{ text: " ", left: right, right: sign.left, marks: "", small: null, glyphs: [] },
          textObject: textObjectOfGap(last.textObject, sign.textObject),
        });
      parts.at(-1)?.push(sign);
    }
    right = Math.max(right, sign.right);
  }
  return parts;
}

const textObjectOfGap = (one: number, other: number): number =>
  one === other ? one : Math.max(one, other) - 1 / 2;

function signsOf(line: readonly DrawnGlyph[]): Sign[] {
  const signs: { -readonly [Key in keyof Sign]: Sign[Key] }[] = [];
  const marks: { readonly glyph: DrawnGlyph; readonly before: number }[] = [];
  let [start, penEnd] = [0, Number.NaN];
  for (const glyph of line) {
    const { left, right, y, fontSize, textObject } = glyph;
    const text = withPlainLetters(TURNED_LAM_ALEF.test(glyph.text) ? turned(glyph.text) : glyph.text);
    if (!(Math.abs(left - penEnd) <= LEAST_JUMP * fontSize)) start = left;
    penEnd = glyph.penEnd;
    if (MARK.test(text)) marks.push({ glyph, before: signs.length });
    else {
      const place = { left, right, y, fontSize, start, before: signs.length, textObject };
      signs.push({ text, ...place, marks: "", small: null, glyphs: [glyph] });
    }
  }
  for (const { glyph, before } of marks) {
    const [last, next] = [signs[before - 1], signs[before]].map((sign) =>
      sign && isLetter(sign) ? sign : undefined,
    );
    // Whoever draws from the left draws a mark before its letter.
    const isFromLeft = !last || (next !== undefined && next.left > last.left);
    const drawn = isFromLeft ? next : last;
    const distance = (sign: Sign) => Math.max(sign.left - glyph.right, glyph.left - sign.right, 0);
    const isNear = drawn && distance(drawn) <= WORD_GAP * glyph.fontSize;
    const letter = isNear
      ? drawn
      : signs.filter(isLetter).sort((one, other) => distance(one) - distance(other))[0];
    const mark = withPlainLetters(glyph.text);
    if (!letter) continue;
    letter.marks = isFromLeft ? mark + letter.marks : letter.marks + mark;
    letter.glyphs = [...letter.glyphs, glyph];
  }
  return signs.sort((one, other) => one.start - other.start);
}

const isLetter = ({ text }: Sign): boolean => /\p{L}/u.test(text);

const turned = (text: string): string => [...text].reverse().join("");

const spanOf = (part: readonly Sign[]) => ({
  left: Math.min(...part.map(({ left }) => left)),
  right: Math.max(...part.map(({ right }) => right)),
  y: part[0]?.y ?? 0,
  fontSize: Math.max(...part.map(({ fontSize }) => fontSize)),
});

/** One character for each sign. */
const kindsOf = (signs: readonly Sign[]): string =>
  signs
    .map(({ text: plain, small }) => {
      const text = (small && inSmallSigns(small.place, plain)) ?? plain;
      if (hasTextFromTheRight(text)) return REVERSED;
      return text === REVERSED ? "&" : /\p{L}/u.test(text) ? "a" : text.charAt(0) || " ";
    })
    .join("");

/** The stop of a sentence tells where it ends, else the language of the page counts. */
function isReversed(part: readonly Sign[], isPageReversed: boolean): boolean {
  const shown = kindsOf(part).trim();
  const letters = shown.match(/[#a]/g) ?? [];
  if (STOP.test(shown.charAt(0))) return true;
  if (STOP.test(shown.slice(-1)) && letters[0] === "a") return false;
  return isPageReversed || (letters[0] === REVERSED && letters.at(-1) === REVERSED);
}

/** What follows a number stands on its left. */
const reversed = (shown: string): string => shown.slice(-LONGEST_SUM).split("").reverse().join("");

function seenFromTheRight(signs: readonly Sign[], page: Page): Sign[] {
  let end = 0;
  const shown = kindsOf(signs)
    .replaceAll(REVERSED, "أ")
    .replace(EQUALS, " ؛ ")
    .replace(BEFORE_COMMA, "؛")
    .replace(LAST_STOP, "؛");
  const stretches = partsInOrder(shown).flatMap((kinds, index) => {
    const isSum = index % 2 === 1 && isOfSum(kinds, "", reversed(shown.slice(0, end)));
    const stretch = signs.slice(end, end + kinds.length);
    end += kinds.length;
    if (isSum) return stretchesOf(stretch, PART_OF_NUMBER);
    const isKept =
      IS_KEPT.test(kinds) ||
      (isNumberInGroups(kinds) && !ARABIC_SERIES.test(kinds)) ||
      isSeries(kinds) ||
      (SIGNED.test(kinds) && !NUMBER_OF_POINT.test(shown.slice(0, end)));
    return index % 2 && isKept ? [{ kinds, stretch }] : stretchesOf(stretch, KEPT_IN_ORDER);
  });
  const whole = withRunsWhole(stretches);
  if (isDrawnInTurn(signs, page)) return inTurn(whole, page);
  return whole
    .flatMap((one) =>
      page.isDrawnAsRead
        ? asMeant(one, partsDrawnApart(one.stretch), (parts) => parts.toReversed(), page)
        : telephoneAsMeant(one, page),
    )
    .reverse()
    .flat();
}

/** Whoever wrote a number in groups may have set them so that it looks right. Its `parts` stand from the left. */
function asMeant(
  { kinds, stretch }: Stretch,
  parts: readonly (readonly Sign[])[],
  inWrittenOrder: (parts: readonly (readonly Sign[])[]) => readonly (readonly Sign[])[],
  { unclear }: Page,
): readonly (readonly Sign[])[] {
  if (parts.length < 2 || isSeries(kinds)) return [stretch];
  if (/\p{L}/u.test(kinds)) return parts;
  const [typed, seen] = [inWrittenOrder(parts).flat(), stretch].map((signs) => textOf(signs).trim()) as [
    string,
    string,
  ];
  const { text, other } = numberAsRead(typed, seen);
  if (other) unclear.set(text, other);
  return text === seen ? [stretch] : parts;
}

/** Where the page doesn't tell how it was typed, a number that ends as telephone numbers begin was turned, or may have been. */
function telephoneAsMeant({ kinds, stretch }: Stretch, { unclear }: Page): readonly (readonly Sign[])[] {
  const seen = textOf(stretch).trim();
  const [turned] = /\p{L}/u.test(kinds) ? [] : numbersSeenTurned(`أ ${seen}`, "rtl");
  if (!turned || turned.typed !== seen || !isTelephone(turned.text) || isTelephone(seen)) return [stretch];
  if (turned.other) {
    unclear.set(seen, turned.text);
    return [stretch];
  }
  unclear.set(turned.text, seen);
  return stretchesOf(stretch, PART_OF_NUMBER).map((part) => part.stretch);
}

/** As the letter and the digits of "B12", which nothing turns, whichever is drawn first. */
const areOfWord = (one: Sign | undefined, next: Sign): boolean =>
  FROM_THE_LEFT.test(one?.text ?? "") && FROM_THE_LEFT.test(next.text);

/** Also in a cell that runs from the left, where an Arabic name stands before a Latin one. */
function inTurn(stretches: readonly Stretch[], page: Page): Sign[] {
  const pieces = stretches.flatMap((one) => {
    const { stretch } = one;
    const starts = stretch.flatMap((sign, index) => {
      const before = stretch[index - 1];
      return !before || (before.textObject !== sign.textObject && !areOfWord(before, sign)) ? index : [];
    });
    return asMeant(
      one,
      starts.map((start, index) => stretch.slice(start, starts[index + 1])),
      asDrawn,
      page,
    );
  });
  return asDrawn(pieces).flat();
}

function asDrawn(pieces: readonly (readonly Sign[])[]): (readonly Sign[])[] {
  const placeOf = (piece: readonly Sign[]) => Math.min(...piece.map(({ textObject }) => textObject));
  return pieces.toReversed().sort((one, other) => placeOf(one) - placeOf(other));
}

function withRunsWhole(stretches: readonly Stretch[]): Stretch[] {
  const whole: Stretch[] = [];
  for (const { kinds, stretch } of stretches) {
    const last = whole.at(-1);
    if (last && isOfRun(last.stretch.at(-1), stretch[0]))
      whole.splice(-1, 1, { kinds: last.kinds + kinds, stretch: [...last.stretch, ...stretch] });
    else whole.push({ kinds, stretch });
  }
  return whole;
}

/**
 * From the left. Of "5551234-06" behind an Arabic word, the 06 was drawn first, since it was typed so, and of "Room 12 15/01/2027"
 * the date was.
 */
function partsDrawnApart(signs: readonly Sign[]): (readonly Sign[])[] {
  const places = signs.map(({ before }) => before);
  const cut = signs.findIndex(
    (sign, place) =>
      place > 0 &&
      !isOfRun(signs[place - 1], sign) &&
      !areOfWord(signs[place - 1], sign) &&
      Math.max(...places.slice(place)) < Math.min(...places.slice(0, place)),
  );
  return cut < 0 ? [signs] : [signs.slice(0, cut), ...partsDrawnApart(signs.slice(cut))];
}

const seenFromTheLeft = (signs: readonly Sign[], page: Page): Sign[] =>
  stretchesOf(signs, TURNED).flatMap(({ kinds, stretch }) =>
    kinds.startsWith(REVERSED) ? seenFromTheRight(stretch, page) : stretch,
  );

interface Stretch {
  readonly kinds: string;
  readonly stretch: readonly Sign[];
}

/** Signs that `pattern` does not take stand alone. */
function stretchesOf(signs: readonly Sign[], pattern: RegExp): Stretch[] {
  const kinds = kindsOf(signs);
  const sticky = new RegExp(pattern, "uy");
  const result: Stretch[] = [];
  for (let start = 0; start < signs.length; ) {
    sticky.lastIndex = start;
    const end = endWithBrackets(kinds, start, start + (sticky.exec(kinds)?.[0].length ?? 1));
    result.push({ kinds: kinds.slice(start, end), stretch: signs.slice(start, end) });
    start = end;
  }
  return result;
}

/** A stretch takes in the second of its own brackets, and ends before the second of a pair around it. */
function endWithBrackets(kinds: string, start: number, end: number): number {
  let open = 0;
  for (let position = start + 1; position < end; position++) {
    if (!BRACKETS.includes(kinds.charAt(position))) continue;
    if (opens(kinds, position, open > 0)) open++;
    else if (open > 0) open--;
    else return start + kinds.slice(start, position).trimEnd().length;
  }
  return open > 0 && end < kinds.length && BRACKETS.includes(kinds.charAt(end)) ? end + 1 : end;
}

/** A document may name a bracket by its look or by its sense, also both ways in one line. What stands beside it tells. */
function withBracketsPaired(text: string): string {
  const open = new Map<number, number>();
  return text.replace(/[()[\]{}«»]/g, (bracket, position: number) => {
    const pair = BRACKETS.indexOf(bracket) & ~1;
    const count = open.get(pair) ?? 0;
    const isOpening = opens(text, position, count > 0);
    open.set(pair, Math.max(count + (isOpening ? 1 : -1), 0));
    return BRACKETS.charAt(isOpening ? pair : pair + 1);
  });
}

function opens(text: string, position: number, isOpen: boolean): boolean {
  const isOutside = (step: number) => {
    let place = position + step;
    while (place >= 0 && place < text.length && BRACKETS.includes(text.charAt(place))) place += step;
    return place < 0 || place >= text.length || OUTSIDE.test(text.charAt(place));
  };
  const begins = isOutside(-1);
  return begins === isOutside(1) ? !isOpen : begins;
}

const isNumberInGroups = (kinds: string): boolean => withGroupsApart(kinds).length > 1;
