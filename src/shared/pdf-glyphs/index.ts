import type { PDFPageProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { hasTextFromTheRight, withWrittenLines } from "./written-lines.ts";

export { type CanvasLibrary, isUnseen, lendFonts } from "./lent-fonts.ts";
export { loadPdfLibrary } from "./library.ts";
export { isOfOneBefore, smallTexts, withSmallWritten } from "./small-texts.ts";
export { drawSoftMasks } from "./soft-masks.ts";
export {
  hasTextFromTheRight,
  inWrittenOrder,
  isTurned,
  uncertainOrdersIn,
  withPlainLetters,
  withWrittenLines,
} from "./written-lines.ts";

/** It is loaded in different ways, so the caller hands it over. */
type PdfLibrary = Pick<typeof import("pdfjs-dist/legacy/build/pdf.mjs"), "OPS" | "Util">;

export type Operators = Awaited<ReturnType<PDFPageProxy["getOperatorList"]>>;
/** A number among the glyphs is a gap. */
export type Glyph =
  | number
  | {
      readonly unicode: string;
      readonly width: number;
      readonly isSpace: boolean;
      readonly originalCharCode?: number;
    };

/** Where a glyph stands on the page as it is shown, in points from its top left. */
export interface DrawnGlyph {
  readonly text: string;
  /** What the library takes for the text of a glyph that has none. */
  readonly mistaken?: string;
  readonly left: number;
  readonly right: number;
  /** Of the base line at the glyph's left and at its right, which differ where a text is turned. */
  readonly y: number;
  readonly rightY: number;
  readonly fontSize: number;
  /** From its base line up to where a line of that font begins: [0, -12] for upright text of 12 points. */
  readonly up: readonly [across: number, down: number];
  /** Where the pen stands behind it, letter and word spacing included. */
  readonly penEnd: number;
  /** The same, and beside a blank also what widens a justified line. */
  readonly wordEnd: number;
  /** Nothing is painted, as with the text that a scanner program lays over its picture. */
  readonly isInvisible: boolean;
  /** Which of the page's text objects draws it. */
  readonly textObject: number;
  /** Outside it, nothing of the glyph is seen. */
  readonly frame?: PaintedBox | undefined;
}

/** Of the font size. In it gaps are given, and widths too, except by a font whose letters are drawings. */
const GLYPH_UNIT = 0.001;
const INVISIBLE = 3;

/** What a page saves before a drawing, and restores after it. */
const START = {
  matrix: [1, 0, 0, 1, 0, 0],
  fontSize: 1,
  font: {} as Font,
  letterSpacing: 0,
  wordSpacing: 0,
  stretch: 1,
  leading: 0,
  rise: 0,
  renderingMode: 0,
  frame: undefined as PaintedBox | undefined,
};

/** Where a page paints something, in points from its top left. */
export interface PaintedBox {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

export interface ShownPicture extends PaintedBox {
  /** The library's. Masks have none. */
  readonly name: string;
  readonly pixels: number;
}

/** As the path of a picture, which each page scales and moves to its place. */
const UNIT_SQUARE = [0, 0, 0, 1, 1, 0, 1, 1, 1, 1, 0, 1];

/** How many numbers follow each step of a path: to begin, a line, two kinds of curves, and to close it. */
const STEPS = [2, 2, 6, 4, 0];

/** One for each part of a path, in which each rule line of a table is one. */
function boxesOf(
  path: ArrayLike<number>,
  toPage: (x: number, y: number) => readonly [x: number, y: number],
): PaintedBox[] {
  const boxes: PaintedBox[] = [];
  let box: { -readonly [Side in keyof PaintedBox]: number } | null = null;
  for (let at = 0; at < path.length; ) {
    const step = path[at] ?? 0;
    const end = at + 1 + (STEPS[step] ?? 0);
    if (step === 0) box = null;
    for (let place = at + 1; place < end; place += 2) {
      const [x, y] = toPage(path[place] ?? 0, path[place + 1] ?? 0);
      box ??= { left: x, right: x, top: y, bottom: y };
      box.left = Math.min(box.left, x);
      box.right = Math.max(box.right, x);
      box.top = Math.min(box.top, y);
      box.bottom = Math.max(box.bottom, y);
    }
    // Some writers begin a part twice.
    if (step !== 0 && box && boxes.at(-1) !== box) boxes.push(box);
    at = end;
  }
  return boxes;
}

const sharedBox = (one: PaintedBox, other: PaintedBox): PaintedBox => ({
  left: Math.max(one.left, other.left),
  right: Math.min(one.right, other.right),
  top: Math.max(one.top, other.top),
  bottom: Math.min(one.bottom, other.bottom),
});

const isBlank = (glyph: Glyph | undefined): boolean => typeof glyph === "object" && !glyph.unicode.trim();

/** In thousandths of a font size. A jump as wide as this leads to another column, also where a row is drawn in one go. */
const WIDEST_BLANK = 1000;

/** Up to the next glyph of the same go, where one of the two is a blank. */
function wideningBehind(index: number, glyphs: readonly Glyph[]): number {
  let [next, gap] = [index + 1, 0];
  for (; typeof glyphs[next] === "number"; next++) gap -= Number(glyphs[next]);
  const isWidened = gap < WIDEST_BLANK && (isBlank(glyphs[index]) || isBlank(glyphs[next]));
  return next < glyphs.length && isWidened ? gap : 0;
}

/** What the library tells of a font: its texts and names only of a document that is opened with `FONT_NAMES`. */
interface Font {
  readonly fontMatrix?: readonly number[];
  /** By the codes of the glyphs. */
  readonly toUnicode?: { readonly _map?: readonly (string | undefined)[] };
  readonly differences?: readonly (string | undefined)[];
}

/** To open a document with, so that glyphs without a text of their own can be told. */
export const FONT_NAMES = { fontExtraProperties: true };

const fontOf = (name: string, { commonObjs }: PDFPageProxy): Font =>
  (commonObjs.has(name) && commonObjs.get(name)) || {};

const BLANK_CODE = 0x20;
/** Signs that turn text round. A font draws them as it does a blank, and a page may give every blank the text of the first. */
const DRAWN_AS_BLANK = /^[\u200e\u200f\u202a-\u202e\u2066-\u2069]$/;

/**
 * A vowel sign may have no text in its font, since the page gives it together with that of its letter. The library then
 * takes the glyph's code for a sign: 49 for "1". Where codes below that of a blank stand for texts, they only count glyphs.
 */
function isMistaken({ unicode, originalCharCode: code }: Exclude<Glyph, number>, font: Font): boolean {
  const texts = font.toUnicode?._map;
  if (!texts || code === undefined || texts[code] !== undefined || font.differences?.[code]) return false;
  return unicode.trim() !== "" && texts.slice(0, BLANK_CODE).some((text) => text !== undefined);
}

/**
 * Gives each glyph of a page in the order in which they are drawn, to `paint` the places of its lines and areas, and to `show` its
 * pictures, if the document was opened with them.
 */
export function followGlyphs(
  { fnArray, argsArray }: Operators,
  page: PDFPageProxy,
  { OPS, Util }: PdfLibrary,
  take: (glyph: DrawnGlyph) => void,
  paint?: (box: PaintedBox) => void,
  show?: (picture: ShownPicture) => void,
): void {
  const viewport = page.getViewport({ scale: 1 });
  const saved: (typeof START)[] = [];
  let state = START;
  let textMatrix = START.matrix;
  let [x, lineX, lineY] = [0, 0, 0];
  let textObject = 0;
  let isFrame = false;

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
    const shownY = () => b * x + d * height + f;
    const fontSize = Math.abs(state.fontSize) * Math.hypot(c, d) || 1;
    const up = [c * state.fontSize, d * state.fontSize] as const;
    const unit = state.fontSize * state.stretch;
    const widthUnit = state.font.fontMatrix?.[0] || GLYPH_UNIT;
    for (const [index, glyph] of glyphs.entries()) {
      if (typeof glyph === "number") {
        x -= glyph * GLYPH_UNIT * unit;
        continue;
      }
      const [left, y] = [shownX(), shownY()];
      x += glyph.width * widthUnit * unit;
      const [right, rightY] = [shownX(), shownY()];
      x += (state.letterSpacing + (glyph.isSpace ? state.wordSpacing : 0)) * state.stretch;
      const isInvisible = state.renderingMode === INVISIBLE;
      const penEnd = shownX();
      const wordEnd = penEnd + a * wideningBehind(index, glyphs) * GLYPH_UNIT * unit;
      const text = isMistaken(glyph, state.font)
        ? { text: "", mistaken: glyph.unicode }
        : { text: glyph.width > 0 ? glyph.unicode.replace(DRAWN_AS_BLANK, " ") : glyph.unicode };
      const place = { left, right, y, rightY, fontSize, up, penEnd, wordEnd };
      take({ ...text, ...place, isInvisible, textObject, frame: state.frame });
    }
  };
  const boxesOnPage = (path: ArrayLike<number>) => {
    const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0] = Util.transform(viewport.transform, state.matrix);
    return boxesOf(path, (x, y) => [a * x + c * y + e, b * x + d * y + f]);
  };
  const drawPath = (operation: number, path: ArrayLike<number> | null) => {
    const [frame, ...others] = isFrame && path ? boxesOnPage(path) : [];
    if (frame && others.length === 0) set({ frame: state.frame ? sharedBox(state.frame, frame) : frame });
    isFrame = false;
    // Else it only bounds what is painted next.
    if (!paint || !path || operation === OPS.endPath) return;
    for (const box of boxesOnPage(path)) paint(box);
  };
  const drawPicture = (name: string, width: number, height: number) => {
    if (show) for (const box of boxesOnPage(UNIT_SQUARE)) show({ ...box, name, pixels: width * height });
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
  const frameNext = () => {
    isFrame = true;
  };
  const beginText = () => {
    textObject += 1;
    setTextMatrix(START.matrix);
  };
  // biome-ignore lint/suspicious/noExplicitAny: the library gives each operation arguments of its own
  const operations = new Map<number, (...args: any[]) => unknown>([
    [OPS.save, save],
    [OPS.restore, restore],
    [OPS.transform, (...matrix: number[]) => transform(matrix)],
    [OPS.paintFormXObjectBegin, (matrix: number[] | null) => [save(), matrix && transform(matrix)]],
    [OPS.paintFormXObjectEnd, restore],
    [
      OPS.beginAnnotation,
      (_id: string, _frame: number[], place: number[], matrix: number[]) => [
        save(),
        set(START),
        transform(place),
        transform(matrix),
      ],
    ],
    [OPS.endAnnotation, restore],
    [OPS.beginText, beginText],
    [OPS.setTextMatrix, setTextMatrix],
    [OPS.moveText, moveLine],
    [
      OPS.setLeadingMoveText,
      (across: number, down: number) => [set({ leading: -down }), moveLine(across, down)],
    ],
    [OPS.nextLine, () => moveLine(0, -state.leading)],
    [OPS.setLeading, (leading: number) => set({ leading })],
    [OPS.setFont, (name: string, fontSize: number) => set({ fontSize, font: fontOf(name, page) })],
    [OPS.setCharSpacing, (letterSpacing: number) => set({ letterSpacing })],
    [OPS.setWordSpacing, (wordSpacing: number) => set({ wordSpacing })],
    [OPS.setHScale, (percent: number) => set({ stretch: percent / 100 })],
    [OPS.setTextRise, (rise: number) => set({ rise })],
    [OPS.setTextRenderingMode, (renderingMode: number) => set({ renderingMode })],
    [OPS.showText, draw],
    [OPS.paintImageXObject, drawPicture],
    [
      OPS.paintImageMaskXObject,
      ({ width, height }: { width: number; height: number }) => drawPicture("", width, height),
    ],
    [OPS.clip, frameNext],
    [OPS.eoClip, frameNext],
    [OPS.constructPath, (operation: number, [path]: [ArrayLike<number> | null]) => drawPath(operation, path)],
  ]);
  for (const [index, operation] of fnArray.entries())
    operations.get(operation)?.(...(argsArray[index] ?? []));
}

type TextItem = Extract<
  Awaited<ReturnType<PDFPageProxy["getTextContent"]>>["items"][number],
  { readonly str: string }
>;

/** What a page says. Of a line from the right that stands otherwise in the PDF than people write it, `items` are all. */
export async function writtenTextsOf(
  page: PDFPageProxy,
  library: PdfLibrary,
): Promise<{ readonly text: string; readonly items: readonly TextItem[] }[]> {
  const viewport = page.getViewport({ scale: 1 });
  const texts = (await page.getTextContent()).items.flatMap((item) => {
    if (!("str" in item)) return [];
    const [left = 0, y = 0] = viewport.convertToViewportPoint(item.transform[4], item.transform[5]);
    const [right = 0, down = 0] = library.Util.transform(viewport.transform, item.transform);
    const size = Math.hypot(right, down) || 1;
    const direction = [right / size, down / size] as const;
    return [{ text: item.str, left, right: left + item.width, y, direction, items: [item] }];
  });
  if (!texts.some(({ text }) => hasTextFromTheRight(text))) return texts;
  const glyphs: DrawnGlyph[] = [];
  followGlyphs(await page.getOperatorList(), page, library, (glyph) => glyphs.push(glyph));
  return withWrittenLines(texts, glyphs, (line, replaced) => ({
    ...line,
    items: replaced.flatMap(({ items }) => items),
  }));
}
