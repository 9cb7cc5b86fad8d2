/*
 * The recogniser knows no "÷", "±" or "≠" and takes them for the nearest sign that it knows, with a high confidence: 72÷9 comes
 * out as 72+9 or as 72 一 9, which passes for a minus sign. The ink behind a figure tells which sign stands there.
 */

import type { Bbox, Line, Symbol as Sign, Word } from "tesseract.js";
import { UNREAD_FIGURE } from "./reading.ts";
import type { GreyPicture } from "./ruling-lines.ts";
import { inkIn, isChinese } from "./sign-places.ts";

/** Letters, and what belongs to a figure, stay as they were read. */
const MAY_BE_SIGN = /^[^\p{N}\p{L}\p{Sc}.,%()]$|^\p{sc=Han}$/u;
/** Signs of sums, and what they are taken for. */
const PASSES_FOR_SIGN = /^[-+=±−–—一二十土士]$/u;
const FLAT = /^[\p{Pd}−_~一]$/u;
// In heights of a digit.
const HALF_DIGIT = 0.3;
const WIDEST_GAP = 1.8;
const RIM = 0.12;
const WIDEST_SIGN = 1.3;
const LEAST_WIDTH = 0.25;
/** Only a dash is as flat. On a photo it lies a little aslant, so that its outer rows are short. */
const FLATTEST = 0.22;
// In widths of the sign.
/** The outer rows of a bar are paler, and end earlier. */
const WIDEST_STROKE = 0.5;
const MOST_ASIDE = 0.15;

/** Rows with ink, from above. */
interface Part {
  readonly isBar: boolean;
  readonly top: number;
  readonly foot: number;
  /** Of its ink, from the sign's left edge, in widths of the sign. */
  readonly middles: readonly number[];
  readonly widest: number;
}

/** `picture` is where the lines were read. */
export const withSignsOfSums = (lines: readonly Line[], picture: GreyPicture): Line[] =>
  lines.map((line) => {
    const signs = line.words.flatMap(({ symbols }) => symbols);
    const found = new Map<Sign, string>();
    for (const [index, sign] of signs.entries()) {
      const before = signs[index - 1];
      if (!before || !/^\d$/.test(before.text) || !MAY_BE_SIGN.test(sign.text)) continue;
      const next = signs[index + 1];
      // 一 and 土 begin words too.
      if (isChinese(sign.text) && next && isChinese(next.text)) continue;
      const text = signBehind(before, sign, next, picture);
      if (text && text !== sign.text) found.set(sign, text);
    }
    return found.size === 0 ? line : { ...line, words: line.words.map((word) => withSigns(word, found)) };
  });

function withSigns(word: Word, found: ReadonlyMap<Sign, string>): Word {
  if (word.text === UNREAD_FIGURE || !word.symbols.some((sign) => found.has(sign))) return word;
  const symbols = word.symbols.map((sign) => ({ ...sign, text: found.get(sign) ?? sign.text }));
  return { ...word, symbols, text: symbols.map(({ text }) => text).join("") };
}

function signBehind(
  before: Sign,
  sign: Sign,
  next: Sign | undefined,
  picture: GreyPicture,
): string | undefined {
  const { y0, y1 } = before.bbox;
  const height = y1 - y0;
  // The box of a sign may reach as far as the end of the line.
  const middleOf = ({ bbox: { x0, x1 } }: Sign) =>
    Math.round(x0 + Math.min((x1 - x0) / 2, HALF_DIGIT * height));
  const start = middleOf(before);
  const end = next ? middleOf(next) : Math.round(sign.bbox.x1 + height / 4);
  if (height <= 0 || sign.bbox.x0 - start > WIDEST_GAP * height) return undefined;
  const rim = Math.round(RIM * height);
  const box = {
    x0: Math.max(0, start),
    x1: Math.min(picture.width, end, start + Math.round(3 * height)),
    y0: Math.max(0, y0 - rim),
    y1: Math.min(picture.height, y1 + rim),
  };
  if (box.x0 >= box.x1 || box.y0 >= box.y1) return undefined;
  const isInk = inkIn(box, picture);
  const ink = inkApart(box, isInk);
  if (!ink) return undefined;
  const width = ink.x1 - ink.x0;
  if (width > WIDEST_SIGN * height || width < LEAST_WIDTH * height) return undefined;
  const parts = partsOf(ink, isInk);
  const isFlat = (parts.at(-1)?.foot ?? 0) - (parts[0]?.top ?? 0) <= FLATTEST * height;
  const shape = isFlat ? "-" : shapeOf(parts);
  if (shape === "-" && FLAT.test(sign.text)) return undefined;
  return shape ?? (PASSES_FOR_SIGN.test(sign.text) ? UNREAD_FIGURE : undefined);
}

/** Without the halves of the digits at both ends. */
function inkApart({ x0, x1, y0, y1 }: Bbox, isInk: (x: number, y: number) => boolean): Bbox | undefined {
  const rows = Array.from({ length: y1 - y0 }, (_, row) => y0 + row);
  const hasInk = (x: number) => rows.some((y) => isInk(x, y));
  let [left, right] = [x0, x1 - 1];
  while (left < right && hasInk(left)) left += 1;
  while (left < right && hasInk(right)) right -= 1;
  while (left < right && !hasInk(left)) left += 1;
  while (left < right && !hasInk(right)) right -= 1;
  return left < right ? { x0: left, x1: right + 1, y0, y1 } : undefined;
}

function partsOf({ x0, x1, y0, y1 }: Bbox, isInk: (x: number, y: number) => boolean): Part[] {
  const width = x1 - x0;
  const parts: Part[] = [];
  for (let y = y0; y < y1; y++) {
    const inked = Array.from({ length: width }, (_, x) => x).filter((x) => isInk(x0 + x, y));
    if (inked.length === 0) continue;
    const [first = 0, last = 0] = [inked[0], inked.at(-1)];
    const isBar = inked.length > WIDEST_STROKE * width;
    const middle = (first + last + 1) / 2 / width;
    const extent = (last + 1 - first) / width;
    const part = parts.at(-1);
    if (part && part.isBar === isBar && part.foot === y)
      parts[parts.length - 1] = {
        ...part,
        foot: y + 1,
        middles: [...part.middles, middle],
        widest: Math.max(part.widest, extent),
      };
    else parts.push({ isBar, top: y, foot: y + 1, middles: [middle], widest: extent });
  }
  return parts;
}

/** Undefined where the ink is that of another sign, or not clear. */
function shapeOf(parts: readonly Part[]): string | undefined {
  const kinds = parts.map(({ isBar }) => (isBar ? "-" : "|")).join("");
  const strokes = parts.filter(({ isBar }) => !isBar);
  if (strokes.some(({ widest }) => widest > WIDEST_STROKE)) return undefined;
  const isUpright = strokes.every(({ middles }) =>
    middles.every((middle) => Math.abs(middle - 1 / 2) < MOST_ASIDE),
  );
  const touching = parts.slice(1).filter(({ top }, index) => top === parts[index]?.foot).length;
  if (kinds === "-") return "-";
  if (kinds === "--") return "=";
  if (kinds === "|-|" && isUpright) return touching === 0 ? "÷" : touching === 2 ? "+" : undefined;
  if (kinds === "|-|-" && isUpright) return "±";
  const [highest = 0, lowest = 0] = [strokes[0]?.middles[0], strokes.at(-1)?.middles.at(-1)];
  return kinds === "|-|-|" && highest > 1 / 2 && lowest < 1 / 2 ? "≠" : undefined;
}
