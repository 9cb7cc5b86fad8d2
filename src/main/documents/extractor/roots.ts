/* A PDF has no roots, only their sign and a line above what stands under it. Read one after the other, 5∛8 would be 5³√8. */

import type { DrawnGlyph, PaintedBox } from "../../../shared/pdf-glyphs/index.ts";
import type { Piece } from "./pdf-annotations.ts";
import { gapBetween, type PlacedText, SAME_LINE, WORD_GAP } from "./placed-text.ts";

export const ROOT_SIGN = "√";
/** In points. The line begins where the sign ends. */
const NEAR = 1;
// In font sizes.
/** Some typefaces draw a high sign from its middle, and some from its top. */
const [LEAST_RISE, MOST_RISE, MOST_BELOW, MOST_UNDER] = [-0.1, 3, 0.7, 1];
const LINE_HEIGHT = 1.6;
/** Of an index before the sign, in sizes of the text under it. */
const [MOST_SIZE, LEAST_RAISED, LEAST_NEARER] = [0.85, 0.1, 0.1];
/** Of the sign's width, which an index covers at least, unless it stands nearer to the sign than to what is before it. */
const LEAST_COVERED = 0.25;

type Place = Pick<PlacedText, "left" | "right" | "y" | "fontSize">;

export interface Root {
  readonly sign: Place;
  readonly rule: PaintedBox;
  /** Where an index begins that stands before the sign, else the sign itself. */
  readonly start: number;
}

/** A sign without a line is typed, or a tick. */
export function rootsOf(glyphs: readonly DrawnGlyph[], lines: readonly PaintedBox[]): Root[] {
  return glyphs.flatMap((sign) => {
    if (sign.text !== ROOT_SIGN) return [];
    const rise = (line: PaintedBox) => (sign.y - line.top) / sign.fontSize;
    const [lowest, ...higher] = lines
      .filter((line) => line.right - line.left > line.bottom - line.top)
      .filter((line) => Math.abs(line.left - sign.right) <= NEAR)
      .filter((line) => rise(line) >= LEAST_RISE && rise(line) <= MOST_RISE)
      .sort((one, other) => rise(one) - rise(other));
    // The line of a fraction under it may begin at the same place.
    const rule = higher.reduce(
      (lower, line) => (glyphs.some((glyph) => fillsRoom(glyph, line, lower)) ? line : lower),
      lowest,
    );
    const under = rule
      ? glyphs.filter((glyph) => glyph.text.trim() && standsUnder({ sign, rule }, glyph))
      : [];
    const size = Math.max(...under.map(({ fontSize }) => fontSize));
    return rule && under.length > 0 ? [{ sign, rule, start: startOf(sign, size, glyphs) }] : [];
  });
}

/** A power stands as near to what is before it as to the sign, as in a²√3. `size` is that of the text under the root. */
function startOf(sign: DrawnGlyph, size: number, glyphs: readonly DrawnGlyph[]): number {
  const before = glyphs
    .filter(({ text, y }) => text.trim() && Math.abs(sign.y - y) < sign.fontSize)
    .filter((glyph) => middleOf(glyph) < sign.left)
    .sort((one, other) => other.right - one.right);
  const isRaised = ({ y, fontSize }: Place) =>
    fontSize <= MOST_SIZE * size && sign.y - y >= LEAST_RAISED * size;
  const end = before.findIndex(
    (glyph, at) => !isRaised(glyph) || Math.abs((before[at - 1] ?? sign).left - glyph.right) > NEAR,
  );
  const index = end < 0 ? before : before.slice(0, end);
  const [first, last] = [index.at(-1), index[0]];
  if (!first || !last) return sign.left;
  const gap = first.left - (before[index.length]?.right ?? Number.NEGATIVE_INFINITY);
  return gap - Math.abs(sign.left - last.right) > LEAST_NEARER * size ? first.left : sign.left;
}

const fillsRoom = ({ text, left, right, y, fontSize }: DrawnGlyph, upper: PaintedBox, lower?: PaintedBox) =>
  lower !== undefined &&
  text.trim() !== "" &&
  middleOf({ left, right }) > lower.left &&
  middleOf({ left, right }) < lower.right &&
  y > upper.bottom &&
  y <= lower.top &&
  lower.top - upper.bottom <= LINE_HEIGHT * fontSize;

const middleOf = ({ left, right }: Pick<Place, "left" | "right">): number => (left + right) / 2;

export function standsUnder({ sign, rule }: Pick<Root, "sign" | "rule">, place: Place): boolean {
  const size = Math.min(sign.fontSize, place.fontSize);
  const floor = Math.max(sign.y + MOST_BELOW * size, rule.bottom + MOST_UNDER * size);
  const middle = middleOf(place);
  return middle > rule.left && middle < rule.right && place.y > rule.bottom && place.y <= floor;
}

export const isSign = ({ sign }: Root, place: Pick<Place, "left" | "right" | "y">): boolean =>
  Math.abs(place.y - sign.y) < NEAR && Math.abs(middleOf(place) - middleOf(sign)) < NEAR;

export function isIndex(root: Root, place: Place): boolean {
  const { sign, rule } = root;
  const covered = Math.min(place.right, sign.right) - Math.max(place.left, sign.left);
  return (
    !isSign(root, place) &&
    (covered > LEAST_COVERED * Math.min(sign.right - sign.left, place.right - place.left) ||
      (middleOf(place) > root.start && middleOf(place) < sign.left)) &&
    middleOf(place) < rule.left &&
    place.y > rule.top &&
    place.y < sign.y + MOST_BELOW * sign.fontSize
  );
}

/** The library joins a sign with what stands beside it. */
export function cutAtRoots(
  pieces: readonly Piece[],
  roots: readonly Root[],
  glyphs: readonly DrawnGlyph[],
): Piece[] {
  if (roots.length === 0) return [...pieces];
  const sideOf = (place: Place) =>
    roots.map((root) => (isSign(root, place) ? ROOT_SIGN : standsUnder(root, place) ? "_" : " ")).join("");
  return pieces.flatMap((piece) => {
    const { placed, endsLine } = piece;
    const written = placed.text.replace(/\s/g, "");
    const within = glyphs.filter(
      (glyph) => glyph.text.trim() && middleOf(glyph) > placed.left && middleOf(glyph) < placed.right,
    );
    // A small sign that the library joins with the text before it stands higher.
    const own = [NEAR, SAME_LINE * placed.fontSize]
      .map((most) => within.filter((glyph) => Math.abs(glyph.y - placed.y) < most))
      .find((some) => some.map(({ text }) => text).join("") === written);
    if (!own) return [piece];
    const hasIndex = own.some((glyph) => roots.some((root) => isIndex(root, glyph)));
    const signs = own.flatMap((glyph) => {
      const kind = sideOf(glyph) + (hasIndex ? glyph.fontSize : "");
      return [...glyph.text].map(() => ({ glyph, kind }));
    });
    if (signs.every(({ kind }) => kind === signs[0]?.kind)) return [piece];
    const parts: { text: string; kind: string; first: DrawnGlyph; last: DrawnGlyph }[] = [];
    let at = 0;
    for (const letter of placed.text) {
      const part = parts.at(-1);
      const next = letter.trim() ? signs[at++] : undefined;
      if (part && (!next || next.kind === part.kind)) {
        part.text += letter;
        if (next) part.last = next.glyph;
      } else if (next) parts.push({ text: letter, kind: next.kind, first: next.glyph, last: next.glyph });
    }
    return parts.map(({ text, first: { left, y, fontSize }, last: { right } }, position) => ({
      placed: { ...placed, text, left, right, y, lastY: y, fontSize },
      endsLine: endsLine && position === parts.length - 1,
    }));
  });
}

interface RootParts {
  readonly sign: Piece;
  readonly index: readonly Piece[];
  readonly under: readonly Piece[];
}

/** Null where their places do not tell all of them. */
export function partsOfRoot(root: Root, pieces: readonly Piece[]): RootParts | null {
  const visible = pieces.filter(({ placed }) => placed.text.trim());
  const sign = visible.find(({ placed }) => placed.text.trim() === ROOT_SIGN && isSign(root, placed));
  const under = visible.filter(({ placed }) => standsUnder(root, placed));
  const index = visible.filter(({ placed }) => isIndex(root, placed));
  const isWithin = under.every(({ placed }) => placed.left >= root.rule.left - NEAR);
  // Such as the "n" of "n+1".
  const isTorn = index.some(({ placed }) =>
    visible.some(
      (other) =>
        !index.includes(other) &&
        other.placed.fontSize === placed.fontSize &&
        Math.abs(other.placed.y - placed.y) < NEAR / 2 &&
        Math.abs(gapBetween(other.placed, placed)) <= 2 * WORD_GAP,
    ),
  );
  return sign && under.length > 0 && isWithin && !isTorn ? { sign, index, under } : null;
}
