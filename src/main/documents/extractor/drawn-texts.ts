/* The library joins texts that stand near each other, and so the figures of two narrow columns into one. */

import {
  AnnotationMode,
  normalizeUnicode,
  OPS,
  type PDFPageProxy,
  Util,
} from "pdfjs-dist/legacy/build/pdf.mjs";
import { isRaisedFigure, type PlacedText } from "./placed-text.ts";
import { withRaisedDigits } from "./symbols.ts";

export type Operators = Awaited<ReturnType<PDFPageProxy["getOperatorList"]>>;
/** A number among the glyphs is a gap. */
export type Glyph = number | { readonly unicode: string; readonly width: number; readonly isSpace: boolean };

/** In font sizes. A text that begins so far behind the one before it, with no blank drawn, stands apart. */
const LEAST_JUMP = 0.05;
/** Widths and gaps are given in thousandths of the font size. */
const GLYPH_UNITS = 1000;

export async function operatorsOf(page: PDFPageProxy): Promise<Operators> {
  const operators = await page.getOperatorList({ annotationMode: AnnotationMode.DISABLE });
  page.cleanup();
  return operators;
}

/** What a page saves before a drawing, and restores after it. */
const START = {
  matrix: [1, 0, 0, 1, 0, 0],
  fontSize: 1,
  letterSpacing: 0,
  wordSpacing: 0,
  stretch: 1,
  leading: 0,
  rise: 0,
};

/** The texts as the page draws them, each up to where the pen jumps. */
export function drawnTexts({ fnArray, argsArray }: Operators, page: PDFPageProxy): PlacedText[] {
  const viewport = page.getViewport({ scale: 1 });
  const texts: { -readonly [Key in keyof PlacedText]: PlacedText[Key] }[] = [];
  const saved: (typeof START)[] = [];
  let state = START;
  let textMatrix = START.matrix;
  let [x, lineX, lineY] = [0, 0, 0];
  /** Behind the last glyph, also behind a blank. */
  let penEnd = Number.NaN;

  const moveLine = (across: number, down: number) => {
    lineX += across;
    lineY += down;
    x = lineX;
  };
  const draw = (glyphs: readonly Glyph[]) => {
    const onPage = Util.transform(viewport.transform, Util.transform(state.matrix, textMatrix));
    const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0] = onPage;
    const height = lineY + state.rise;
    const shownX = () => a * x + c * height + e;
    const fontSize = Math.abs(state.fontSize) * Math.hypot(c, d) || 1;
    const unit = (state.fontSize * state.stretch) / GLYPH_UNITS;
    for (const glyph of glyphs) {
      if (typeof glyph === "number") {
        x -= glyph * unit;
        continue;
      }
      const [left, y] = [shownX(), b * x + d * height + f];
      x += glyph.width * unit;
      const [text, right, last] = [glyph.unicode, shownX(), texts.at(-1)];
      const isVisible = text.trim() !== "";
      const isSmall = last && fontSize < last.fontSize;
      if (isSmall && isRaisedFigure({ text, left, y, fontSize }, last)) {
        last.text += withRaisedDigits(text);
        last.right = right;
      } else if (
        last &&
        Math.abs(left - penEnd) <= LEAST_JUMP * fontSize &&
        Math.abs(y - last.y) < fontSize / 2
      ) {
        last.text += text;
        if (isVisible) last.right = right;
      } else if (isVisible) texts.push({ text, left, right, y, lastY: y, lineCount: 1, fontSize });
      x += (state.letterSpacing + (glyph.isSpace ? state.wordSpacing : 0)) * state.stretch;
      penEnd = shownX();
    }
  };
  const save = () => saved.push(state);
  const restore = () => {
    state = saved.pop() ?? START;
  };
  const set = (change: Partial<typeof START>) => {
    state = { ...state, ...change };
  };
  const transform = (matrix: Iterable<number>) => set({ matrix: Util.transform(state.matrix, [...matrix]) });
  const setTextMatrix = (matrix: Iterable<number>) => {
    textMatrix = [...matrix];
    [x, lineX, lineY] = [0, 0, 0];
  };
  // biome-ignore lint/suspicious/noExplicitAny: the library gives each operation arguments of its own
  const operations = new Map<number, (...args: any[]) => unknown>([
    [OPS.save, save],
    [OPS.restore, restore],
    [OPS.transform, (...matrix: number[]) => transform(matrix)],
    [OPS.paintFormXObjectBegin, (matrix: number[] | null) => [save(), matrix && transform(matrix)]],
    [OPS.paintFormXObjectEnd, restore],
    [OPS.beginText, () => setTextMatrix(START.matrix)],
    [OPS.setTextMatrix, setTextMatrix],
    [OPS.moveText, moveLine],
    [
      OPS.setLeadingMoveText,
      (across: number, down: number) => [set({ leading: -down }), moveLine(across, down)],
    ],
    [OPS.nextLine, () => moveLine(0, -state.leading)],
    [OPS.setLeading, (leading: number) => set({ leading })],
    [OPS.setFont, (_name: string, fontSize: number) => set({ fontSize })],
    [OPS.setCharSpacing, (letterSpacing: number) => set({ letterSpacing })],
    [OPS.setWordSpacing, (wordSpacing: number) => set({ wordSpacing })],
    [OPS.setHScale, (percent: number) => set({ stretch: percent / 100 })],
    [OPS.setTextRise, (rise: number) => set({ rise })],
    [OPS.showText, draw],
  ]);
  for (const [index, operation] of fnArray.entries())
    operations.get(operation)?.(...(argsArray[index] ?? []));
  return texts.map((text) => ({ ...text, text: normalizeUnicode(text.text) }));
}
