import { inSmallSigns } from "../small-signs/index.ts";

interface Place {
  readonly text: string;
  readonly left: number;
  readonly right: number;
  readonly y: number;
  readonly fontSize: number;
}

// In font sizes.
const MAX_GAP = 0.15;
const MIN_SHIFT = 0.1;
const MAX_SIZE = 0.85;

/**
 * A small figure right behind another text, in signs of its own where it stands higher or lower, as in 10⁻³ and H₂O: in line
 * with it, it would make another number. Null for others.
 */
export function shiftedFigure(text: Omit<Place, "right">, before: Place): string | null {
  const isBehind =
    /^[\d+−-]+$/.test(text.text) &&
    /\S$/.test(before.text) &&
    text.fontSize <= MAX_SIZE * before.fontSize &&
    Math.abs(text.left - before.right) <= MAX_GAP * before.fontSize;
  const rise = (before.y - text.y) / before.fontSize;
  if (!isBehind || Math.abs(rise) < MIN_SHIFT || Math.abs(rise) >= 1) return null;
  return inSmallSigns(rise > 0 ? "sup" : "sub", text.text);
}
