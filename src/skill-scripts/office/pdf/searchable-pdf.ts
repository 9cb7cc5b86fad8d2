import { type DrawnGlyph, followGlyphs } from "../../../shared/pdf-glyphs/index.ts";
import { hasReversedLetter } from "../look.ts";
import { type OfficeCall, refusal } from "../office-call.ts";
import type { Drawing } from "./drawing.ts";
import { drawOver, loadPdf } from "./existing-pdf.ts";
import { isScanned, isUnread, type ScannedWord, wordsOnScans } from "./scanned-words.ts";
import { openPdf } from "./shown-pages.ts";
import { isChinese } from "./signs-in-ink.ts";

/** The shell tool ends after two minutes. */
const MOST_READING_MS = 85_000;
/** Of its height, behind a word. The recogniser's boxes leave less, and readers of a PDF then join the words. */
const GAP = 0.15;
const INVISIBLE = "3 Tr";

const NO_SCAN = "Nothing was written: no page is a scan that lacks its words. They can be searched already.";
const FROM_RIGHT =
  "Nothing was written: Arabic words can't be laid over a scan here. Offer the recognised text as a Word file instead.";
const NOTHING_READ = "Nothing was written: no word was recognised.";
const NOT_RECOGNISED =
  "Run the same command again, which goes on from here. Pages that are still named then can't be searched: tell the user.";

/** Lays what is recognised over each scanned page, unseen, where it stands in the picture. */
export async function makeSearchable(call: OfficeCall) {
  const { pdf, content } = await loadPdf(call.input(".pdf"), call.env);
  const opened = await openPdf(content);
  try {
    const { document, library } = opened;
    const scans = new Map<number, readonly DrawnGlyph[]>();
    for (let number = 1; number <= document.numPages; number += 1) {
      const page = await document.getPage(number);
      const drawn = await page.getOperatorList();
      const glyphs: DrawnGlyph[] = [];
      followGlyphs(drawn, page, library, (glyph) => glyphs.push(glyph));
      const hasOwnWords = glyphs.some(({ isInvisible }) => isInvisible);
      if (!hasOwnWords && isScanned(glyphs, drawn, library)) scans.set(number, glyphs);
    }
    if (!scans.size) throw refusal("NO_SCAN", NO_SCAN);
    const reader = { env: call.env, until: Date.now() + MOST_READING_MS, inks: new Map() };
    const read = await wordsOnScans(opened, [...scans.keys()], reader);
    const overlays = [...read].flatMap(([number, all]) => {
      // A stamp is text already.
      const words = all.filter((word) => !isUnread(word) && !scans.get(number)?.some(isWithin(word)));
      const text = words.map((word) => word.text).join("");
      if (hasReversedLetter(text)) throw refusal("UNSUPPORTED_CHARACTERS", FROM_RIGHT);
      const draw = (drawing: Drawing) => writeUnseen(drawing, words);
      return words.length ? { text, draw, page: pdf.getPage(number - 1) } : [];
    });
    const notRecognised = [...scans.keys()].filter((number) => !read.has(number));
    const told = notRecognised.length > 0 && { notRecognised, note: NOT_RECOGNISED };
    if (!overlays.length) throw refusal("NOT_RECOGNISED", NOTHING_READ, told || {});
    await drawOver(pdf, overlays, call.env);
    return { pdf, ...told };
  } finally {
    await opened.document.destroy();
  }
}

const isWithin =
  ({ x, y, width, height }: ScannedWord) =>
  (glyph: DrawnGlyph) =>
    glyph.left >= x - 1 && glyph.right <= x + width + 1 && glyph.y > y && glyph.y < y + height + 2;

function writeUnseen(drawing: Drawing, words: readonly ScannedWord[]): void {
  drawing.save().addContent(INVISIBLE);
  for (const { text, x, y, width, height } of words) {
    drawing.fontSize(height);
    const [shown, room] = isChinese(text) ? [text, width] : [`${text} `, width - GAP * height];
    // The types lack this one.
    const scaling = { horizontalScaling: (100 * Math.max(room, 1)) / drawing.widthOfString(text) };
    drawing.text(shown, x, y + height, { baseline: "alphabetic", lineBreak: false, ...scaling });
  }
  drawing.restore();
}
