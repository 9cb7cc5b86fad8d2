import type { Piece } from "./pdf-annotations.ts";
import { isSameLine, overlap, type PlacedText } from "./placed-text.ts";

interface Line {
  readonly place: PlacedText;
  readonly pieces: Piece[];
}

/** The cosine of the angle between a line and one that leads to the right. */
const LEVEL = 0.9;

/**
 * A spreadsheet program draws the wrapped cells of a page after all others. Where nothing stands beside them, as in a single
 * column, the lines are read from the top. Else they keep the order in which they are drawn, which tells more.
 */
export function fromTheTop(pieces: readonly Piece[]): readonly Piece[] {
  // A formula's texts stand above and below each other.
  if (pieces.some(({ placed: { reach, direction } }) => reach || (direction?.[0] ?? 1) < LEVEL))
    return pieces;
  const lines = drawnLines(pieces);
  const backs = lines.filter(({ place }, at) => place.y < (lines[at - 1]?.place.y ?? 0));
  // The numbers beside a chart are drawn upwards.
  if (backs.length === 0 || backs.length >= lines.length / 2) return pieces;
  const sorted = lines.toSorted((one, other) => one.place.y - other.place.y);
  return isOneColumn(sorted, lines) ? sorted.flatMap((line) => line.pieces) : pieces;
}

/** Blanks belong to the line before them. */
function drawnLines(pieces: readonly Piece[]): Line[] {
  const lines: { place: PlacedText; readonly pieces: Piece[] }[] = [];
  for (const piece of pieces) {
    const { placed } = piece;
    const line = lines.at(-1);
    const isBlank = !placed.text.trim();
    if (!line || !(isBlank || isSameLine(placed, line.place))) lines.push({ place: placed, pieces: [piece] });
    else {
      line.pieces.push(piece);
      if (isBlank) continue;
      const [left, right] = [
        Math.min(line.place.left, placed.left),
        Math.max(line.place.right, placed.right),
      ];
      line.place = { ...line.place, left, right };
    }
  }
  return lines;
}

/** But for the first and the last line, which may be the page's header and footer. */
function isOneColumn(sorted: readonly Line[], drawn: readonly Line[]): boolean {
  const orders = new Map(drawn.map((line, order) => [line, order]));
  return sorted.every((line, at) => {
    const { place } = line;
    const above = sorted[at - 1];
    if (!above || orders.get(above) === (orders.get(line) ?? 0) - 1) return true;
    const isBelow = place.y - above.place.y > Math.max(place.fontSize, above.place.fontSize);
    return isBelow && (at === 1 || at === sorted.length - 1 || overlap(place, above.place));
  });
}
