/* The library joins texts that stand near each other, and so the figures of two narrow columns into one. */

import {
  AnnotationMode,
  normalizeUnicode,
  OPS,
  type PDFPageProxy,
  Util,
} from "pdfjs-dist/legacy/build/pdf.mjs";
import { followGlyphs, type Operators } from "../../../shared/pdf-glyphs/index.ts";
import { isRaisedFigure, type PlacedText } from "./placed-text.ts";
import { withRaisedDigits } from "./symbols.ts";

/** In font sizes. A text that begins so far behind the one before it, with no blank drawn, stands apart. */
const LEAST_JUMP = 0.05;

export async function operatorsOf(page: PDFPageProxy): Promise<Operators> {
  const operators = await page.getOperatorList({ annotationMode: AnnotationMode.DISABLE });
  page.cleanup();
  return operators;
}

/** The texts as the page draws them, each up to where the pen jumps. */
export function drawnTexts(operators: Operators, page: PDFPageProxy): PlacedText[] {
  const texts: { -readonly [Key in keyof PlacedText]: PlacedText[Key] }[] = [];
  /** Behind the last glyph, also behind a blank. */
  let lastPenEnd = Number.NaN;
  followGlyphs(operators, page, { OPS, Util }, ({ text, left, right, y, fontSize, penEnd }) => {
    const last = texts.at(-1);
    const isVisible = text.trim() !== "";
    const isSmall = last && fontSize < last.fontSize;
    if (isSmall && isRaisedFigure({ text, left, y, fontSize }, last)) {
      last.text += withRaisedDigits(text);
      last.right = right;
    } else if (
      last &&
      Math.abs(left - lastPenEnd) <= LEAST_JUMP * fontSize &&
      Math.abs(y - last.y) < fontSize / 2
    ) {
      last.text += text;
      if (isVisible) last.right = right;
    } else if (isVisible) texts.push({ text, left, right, y, lastY: y, lineCount: 1, fontSize });
    lastPenEnd = penEnd;
  });
  return texts.map((text) => ({ ...text, text: normalizeUnicode(text.text) }));
}
