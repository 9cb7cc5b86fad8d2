/*
 * Makes scanned pages searchable by writing their recognised words over them as invisible text.
 * Pages that are scans without such text are read until a deadline, and the turns found on the way
 * are applied to the PDF before anything is drawn. Words that can't be written are collected by
 * page and reported beside the result, as are pages that were not read. If no word at all can be
 * laid, a refusal is thrown instead.
 */
import type { DrawnGlyph } from "../../../shared/pdf-glyphs/index.ts";
import { hasReversedLetter } from "../look.ts";
import { type OfficeCall, refusal } from "../office-call.ts";
import { shortList } from "../short-list.ts";
import { type Drawing, missingSigns } from "./drawing.ts";
import { drawOver, loadPdf } from "./existing-pdf.ts";
import { isUnread, type ScannedWord } from "./scanned-words.ts";
import { isChinese } from "./signs-in-ink.ts";
import { readUpright, type ShownPage, showPdf, turnPages } from "./upright-scans.ts";

/** The shell tool ends after two minutes. */
const MOST_READING_MS = 85_000;
/** Of its height, behind a word. The recogniser's boxes leave less, and readers of a PDF then join the words. */
const GAP = 0.15;
/**
 * Text rendering mode 3 neither fills nor strokes: the letters can be found and selected, but
 * don't show.
 */
const INVISIBLE = "3 Tr";
/** Of the words on one page. */
const MOST_NAMED = 20;

const NO_SCAN = "Nothing was written: no page is a scan that lacks its words. They can be searched already.";
const WHY_NOT =
  "Arabic words can't be laid over a scan here, and others need a font that this computer lacks, such as Noto Sans CJK.";
const NONE_LAID_OVER = `Nothing was written: ${WHY_NOT} Offer the recognised text as a Word file instead.`;
const LEFT_OUT = `No search finds these words, given by page: tell the user. ${WHY_NOT}`;
const NOTHING_READ = "Nothing was written: no word was recognised.";
const NOT_RECOGNISED =
  "Run the same command again, which goes on from here. Pages that are still named then can't be searched: tell the user.";

/** Lays what is recognised over each scanned page, unseen, where it stands in the picture. */
export async function makeSearchable(call: OfficeCall) {
  const { pdf, content } = await loadPdf(call.input(".pdf"), call.env);
  const reader = { env: call.env, until: Date.now() + MOST_READING_MS, inks: new Map() };
  const {
    opened,
    pages,
    words: read,
    turns,
  } = await readUpright(await showPdf(content), reader, lacksItsWords);
  try {
    const scans = new Map(pages.filter(lacksItsWords).map(({ number, glyphs }) => [number, glyphs]));
    if (!scans.size) throw refusal("NO_SCAN", NO_SCAN);
    turnPages(pdf, turns);
    const recognised = [...read].map(([number, all]) => {
      // A stamp is text already.
      const words = all.filter((word) => !isUnread(word) && !scans.get(number)?.some(isWithin(word)));
      // Words dropped here stay in `words`, and so are named among those left out.
      const fromLeft = words.filter(({ text }) => !hasReversedLetter(text));
      return { number, words, fromLeft };
    });
    const signs = missingSigns(textOf(recognised.flatMap(({ fromLeft }) => fromLeft)), call.env);
    const left: Record<string, readonly string[]> = {};
    const overlays = recognised.flatMap(({ number, words, fromLeft }) => {
      // One missing sign drops the whole word, since a search for it would fail anyway.
      const laid = fromLeft.filter(({ text }) => ![...text].some((sign) => signs.has(sign)));
      const others = words.filter((word) => !laid.includes(word)).map(({ text }) => text);
      if (others.length) left[number] = shortList(others, MOST_NAMED);
      const draw = (drawing: Drawing) => writeUnseen(drawing, laid);
      return laid.length ? { text: textOf(laid), draw, page: pdf.getPage(number - 1) } : [];
    });
    // A page that was read but holds no words is not named here.
    const notRecognised = [...scans.keys()].filter((number) => !read.has(number));
    const told = {
      ...(notRecognised.length && { notRecognised, note: NOT_RECOGNISED }),
      ...(turns.size > 0 && { turnedUpright: [...turns.keys()] }),
      ...(Object.keys(left).length && { leftOut: { words: left, note: LEFT_OUT } }),
    };
    // Must come before the next check: here words were recognised but none could be laid, which
    // needs another answer than nothing recognised.
    if (!overlays.length && told.leftOut) throw refusal("UNSUPPORTED_CHARACTERS", NONE_LAID_OVER);
    if (!overlays.length) throw refusal("NOT_RECOGNISED", NOTHING_READ, told);
    await drawOver(pdf, overlays, call.env);
    return { pdf, ...told };
  } finally {
    await opened.document.destroy();
  }
}

/**
 * A single invisible glyph is enough to count as having its words, so a second run over the result
 * is refused.
 */
const lacksItsWords = ({ isScanned, glyphs }: ShownPage): boolean =>
  isScanned && !glyphs.some(({ isInvisible }) => isInvisible);

const textOf = (words: readonly ScannedWord[]) => words.map(({ text }) => text).join("");

/**
 * With a point to spare on both sides and two below: for a word at x = 100 that is 60 wide, a
 * glyph must lie between 99 and 161.
 */
const isWithin =
  ({ x, y, width, height }: ScannedWord) =>
  (glyph: DrawnGlyph) =>
    glyph.left >= x - 1 && glyph.right <= x + width + 1 && glyph.y > y && glyph.y < y + height + 2;

/**
 * The rendering mode is part of the graphics state, so `restore` keeps it from whatever is drawn
 * afterwards.
 */
function writeUnseen(drawing: Drawing, words: readonly ScannedWord[]): void {
  drawing.save().addContent(INVISIBLE);
  for (const { text, x, y, width, height } of words) {
    drawing.fontSize(height);
    // The space is not measured below, so it falls into the gap. A word 60 wide and 10 high gets
    // 60 - 0.15 * 10 = 58.5 points; if its font sets it 39 wide, it is stretched to 150 percent.
    const [shown, room] = isChinese(text) ? [text, width] : [`${text} `, width - GAP * height];
    // The types lack this one.
    const scaling = { horizontalScaling: (100 * Math.max(room, 1)) / drawing.widthOfString(text) };
    // The baseline is the lower edge of the word's box.
    drawing.text(shown, x, y + height, { baseline: "alphabetic", lineBreak: false, ...scaling });
  }
  drawing.restore();
}
