/* The library joins texts that stand near each other, and so the figures of two narrow columns into one. */

import {
  AnnotationMode,
  normalizeUnicode,
  OPS,
  type PDFPageProxy,
  Util,
} from "pdfjs-dist/legacy/build/pdf.mjs";
import { type DrawnGlyph, followGlyphs } from "../../../shared/pdf-glyphs/index.ts";
import { isRaisedFigure, type PlacedText } from "./placed-text.ts";
import { withRaisedDigits } from "./symbols.ts";

/** In font sizes. A text that begins so far behind the one before it, with no blank drawn, stands apart. */
const LEAST_JUMP = 0.05;
/** In font sizes. A letter such as the T of "VAT" moves below the one before it. */
const MOST_KERNING = 0.2;

/** In the order in which the page draws them. */
export async function glyphsOf(page: PDFPageProxy): Promise<DrawnGlyph[]> {
  const glyphs: DrawnGlyph[] = [];
  const operators = await page.getOperatorList({ annotationMode: AnnotationMode.DISABLE });
  followGlyphs(operators, page, { OPS, Util }, (glyph) => glyphs.push(glyph));
  page.cleanup();
  return glyphs;
}

/** The texts as the page draws them, each up to where the pen jumps. */
export function drawnTexts(glyphs: readonly DrawnGlyph[]): PlacedText[] {
  const texts: { -readonly [Key in keyof PlacedText]: PlacedText[Key] }[] = [];
  /** Behind the last glyph, also behind a blank. */
  let lastPenEnd = Number.NaN;
  for (const { text, left, right, y, fontSize, penEnd } of glyphs) {
    const last = texts.at(-1);
    const isVisible = text.trim() !== "";
    const isSmall = last && fontSize < last.fontSize;
    if (isSmall && isRaisedFigure({ text, left, y, fontSize }, last)) {
      last.text += withRaisedDigits(text);
      last.right = right;
    } else if (
      last &&
      left - lastPenEnd <= LEAST_JUMP * fontSize &&
      lastPenEnd - left <= MOST_KERNING * fontSize &&
      Math.abs(y - last.y) < fontSize / 2
    ) {
      last.text += text;
      if (isVisible) last.right = right;
    } else if (isVisible) texts.push({ text, left, right, y, lastY: y, lineCount: 1, fontSize });
    lastPenEnd = penEnd;
  }
  return texts.map((text) => ({ ...text, text: normalizeUnicode(text.text) }));
}
