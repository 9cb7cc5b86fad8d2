/* A spreadsheet program draws all lines of a cell, and cuts off those for which its row is too low. They would stand in the next row. */

import type { DrawnGlyph, PaintedBox } from "../../../shared/pdf-glyphs/index.ts";
import { wholeCell } from "./grid-tables.ts";
import type { Piece } from "./pdf-annotations.ts";
import { linesOf } from "./pdf-tables.ts";
import { gapBetween, type PlacedText, ROW_GAP } from "./placed-text.ts";
import { isAligned, MAX_LINE_DISTANCE } from "./wrapped-cells.ts";

/** In font sizes, of a letter such as "x". */
const LETTER_HEIGHT = 0.5;

/** Of a line's middle above its base line. */
const MIDDLE = 0.36;
const SAME_PLACE = 0.15;

/** Such a line is told as one with the nearest line of its cell that is seen. */
export function withCutLines(pieces: readonly Piece[], glyphs: readonly DrawnGlyph[]): Piece[] {
  const visible = glyphs.filter(({ text }) => text.trim());
  const cutting = new Set(
    visible.flatMap((glyph) => (glyph.frame && !isSeen(glyph, glyph.frame) ? nameOf(glyph.frame) : [])),
  );
  if (cutting.size === 0) return [...pieces];
  const cells = new Map<string, { readonly frame: PaintedBox; readonly texts: PlacedText[] }>();
  for (const { placed } of pieces) {
    const frame = placed.text.trim() && firstGlyphOf(placed, visible)?.frame;
    if (!frame || !cutting.has(nameOf(frame))) continue;
    const cell = cells.get(nameOf(frame)) ?? { frame, texts: [] };
    cells.set(nameOf(frame), cell);
    cell.texts.push(placed);
  }
  const joined = new Map<PlacedText, PlacedText | null>();
  for (const { frame, texts } of cells.values())
    for (const lines of linesToJoin(linesOf(texts), frame)) {
      const [first, ...others] = texts.filter((text) => lines.flat().includes(text));
      if (!first) continue;
      const y = rowOf(lines.flat(), frame);
      joined.set(first, { ...wholeCell(lines.flat()), y, lastY: y });
      for (const other of others) joined.set(other, null);
    }
  return pieces.flatMap((piece) => {
    const placed = joined.get(piece.placed);
    return placed === null ? [] : [placed ? { placed, endsLine: true } : piece];
  });
}

const nameOf = ({ left, right, top, bottom }: PaintedBox): string =>
  [left, right, top, bottom].map(Math.round).join(" ");

const isSeen = ({ y, fontSize }: Pick<PlacedText, "y" | "fontSize">, { top, bottom }: PaintedBox): boolean =>
  y <= bottom && y - LETTER_HEIGHT * fontSize >= top;

/** A line that is cut off may lie on one of the next row. */
function firstGlyphOf({ text, left, y }: PlacedText, glyphs: readonly DrawnGlyph[]): DrawnGlyph | undefined {
  let [nearest, least]: [DrawnGlyph | undefined, number] = [undefined, Number.POSITIVE_INFINITY];
  for (const glyph of glyphs) {
    const distance = Math.abs(glyph.left - left) + Math.abs(glyph.y - y);
    if (distance < least && text.includes(glyph.text)) [nearest, least] = [glyph, distance];
  }
  return nearest;
}

/** Where the other cells of its row have their line. */
function rowOf(texts: readonly PlacedText[], frame: PaintedBox): number {
  const [first, last] = [texts[0], texts.at(-1)];
  if (!first || !last) return 0;
  const middle = (first.y + last.y) / 2;
  const shift = middle - MIDDLE * first.fontSize - (frame.top + frame.bottom) / 2;
  if (Math.abs(shift) <= SAME_PLACE * first.fontSize) return middle;
  return (texts.find((text) => isSeen(text, frame)) ?? first).y;
}

/** Those above the first line that is seen with it, and those below the last one with that. */
function linesToJoin(lines: readonly PlacedText[][], frame: PaintedBox): PlacedText[][][] {
  const first = lines.findIndex(([text]) => text && isSeen(text, frame));
  const last = lines.findLastIndex(([text]) => text && isSeen(text, frame));
  const parts = first === last ? [[...lines]] : [lines.slice(0, first + 1), lines.slice(last)];
  return parts.filter((part) => part.length > 1 && isOneText(part));
}

/** A frame may also lie around a whole page. */
function isOneText(lines: readonly PlacedText[][]): boolean {
  const isWhole = (line: readonly PlacedText[]) =>
    line.every((text, at) => at === 0 || gapBetween(text, line[at - 1]) <= ROW_GAP);
  const wholes = lines.map(wholeCell);
  return (
    lines.every(isWhole) &&
    wholes.every((line, at) => {
      const above = wholes[at - 1];
      return !above || (line.y - above.y <= MAX_LINE_DISTANCE * line.fontSize && isAligned(line, above));
    })
  );
}
