/* The library joins texts that stand near each other, and so the figures of two narrow columns into one. */

import type { PDFPageProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import {
  type DrawnGlyph,
  followGlyphs,
  isOfOneBefore,
  type PaintedBox,
  smallTexts,
  withSmallWritten,
} from "../../../shared/pdf-glyphs/index.ts";
import { AnnotationMode, normalizeUnicode, OPS, Util } from "./pdf-library.ts";
import { joined, type PlacedText } from "./placed-text.ts";
import { type WrittenText, withScriptsJoined } from "./script-changes.ts";

/** In font sizes. A text that begins so far behind the one before it, with no blank drawn, stands apart. */
const LEAST_JUMP = 0.05;
/** In font sizes. Programs leave a quarter between Chinese letters and others, without a blank. */
const SCRIPT_GAP = 0.27;
const CHINESE = /^[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]$/u;
/** In font sizes. A letter such as the T of "VAT" moves below the one before it. */
const MOST_KERNING = 0.2;

interface Drawn {
  /** In the order in which the page draws them. */
  readonly glyphs: DrawnGlyph[];
  readonly boxes: PaintedBox[];
}

export async function drawnOn(page: PDFPageProxy): Promise<Drawn> {
  const [glyphs, boxes]: [DrawnGlyph[], PaintedBox[]] = [[], []];
  const operators = await page.getOperatorList({ annotationMode: AnnotationMode.DISABLE });
  followGlyphs(
    operators,
    page,
    { OPS, Util },
    (glyph) => glyphs.push(glyph),
    (box) => boxes.push(box),
  );
  page.cleanup();
  return { glyphs, boxes };
}

/** The texts as the page draws them, each up to where the pen jumps. */
export function drawnTexts(glyphs: readonly DrawnGlyph[]): PlacedText[] {
  const texts: { -readonly [Key in keyof WrittenText]: WrittenText[Key] }[] = [];
  const smalls = smallTexts(glyphs);
  const written = withSmallWritten(
    glyphs.map(({ text }) => text),
    smalls,
  );
  for (const [at, { left, right, y, fontSize, wordEnd, ...glyph }] of glyphs.entries()) {
    const last = texts.at(-1);
    const text = written[at] ?? "";
    const isVisible = glyph.text.trim() !== "";
    const goesOn =
      last !== undefined && last.end - left <= MOST_KERNING * fontSize && Math.abs(y - last.y) < fontSize / 2;
    const jump = last ? (left - last.end) / fontSize : 0;
    if (last && isOfOneBefore(smalls, at)) {
      last.text += text;
      last.right = Math.max(last.right, right);
      if (fontSize > last.fontSize) Object.assign(last, { y, lastY: y, fontSize });
    } else if (last && goesOn && jump <= LEAST_JUMP) {
      last.text += text;
      if (isVisible) last.left = Math.min(last.left, left);
      if (isVisible) last.right = right;
    } else {
      const shown = isVisible ? { left, right } : { left: Number.POSITIVE_INFINITY, right: left };
      const isNear = goesOn && jump <= SCRIPT_GAP && changesScript(last?.text ?? "", text);
      const place = { ...shown, y, lastY: y, lineCount: 1, fontSize, start: left, end: wordEnd };
      texts.push({ text, ...place, changesScript: isNear });
    }
    const current = texts.at(-1);
    if (current) current.end = wordEnd;
  }
  return withTouchingJoined(withScriptsJoined(texts))
    .filter(({ text }) => text.trim())
    .map(({ start: _start, end: _end, changesScript: _change, ...text }) => ({
      ...text,
      text: normalizeUnicode(text.text),
    }));
}

const changesScript = (before: string, next: string): boolean =>
  CHINESE.test(before.slice(-1)) !== CHINESE.test(next);

/** An Arabic line is drawn in parts, each left of the one before it, and a date's figures before the strokes between them. */
function withTouchingJoined(texts: readonly WrittenText[]): WrittenText[] {
  const lines = new Map<number, WrittenText[]>();
  for (const text of texts) {
    const y = Math.round(text.y);
    const line = lines.get(y) ?? [];
    const touches = (left: WrittenText, right: WrittenText) =>
      Math.abs(right.start - left.end) <= LEAST_JUMP * text.fontSize;
    const [before, behind] = [line.find((one) => touches(one, text)), line.find((one) => touches(text, one))];
    const parts = [before, text, behind].filter((part) => part !== undefined);
    const whole = parts.reduce((left, right) => ({
      ...joined(left, right, ""),
      changesScript: left.changesScript,
      start: left.start,
      end: right.end,
    }));
    const place = line.findIndex((one) => one === before || one === behind);
    const others = line.filter((one) => one !== before && one !== behind);
    lines.set(y, others.toSpliced(place < 0 ? others.length : place, 0, whole));
  }
  return [...lines.values()].flat();
}
