/*
 * Opens PDFs, gathers what each page draws and whether it is scanned, and turns pages until the
 * words on them stand upright. showPdf makes the ShownPdf that readUpright takes; if reading finds
 * turned pages, readUpright saves a turned copy, opens it and reads those pages again.
 * turnsOfScans finds turns by itself, from painted pages and within a time limit, and turnPages
 * writes turns into a pdf-lib document.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { degrees, PDFDocument } from "pdf-lib";
import { type DrawnGlyph, followGlyphs, type ShownPicture } from "../../../shared/pdf-glyphs/index.ts";
import type { Environment } from "../../base/index.ts";
import { turnsOf } from "../upright.ts";
import { inFolderOfScans, isScanned, type Reader, type ScannedWord, wordsOnScans } from "./scanned-words.ts";
import { openPdf } from "./shown-pages.ts";

type OpenedPdf = Awaited<ReturnType<typeof openPdf>>;
/** In degrees, by the numbers of pages that have to be turned for their words to stand upright. */
export type Turns = ReadonlyMap<number, number>;

/** Enough to tell the direction of its lines. */
const PIXELS_PER_POINT = 2;

export interface ShownPage {
  readonly number: number;
  readonly glyphs: readonly DrawnGlyph[];
  readonly pictures: readonly ShownPicture[];
  readonly isScanned: boolean;
}

export interface ShownPdf {
  readonly content: Buffer;
  readonly opened: OpenedPdf;
  readonly pages: readonly ShownPage[];
}

export async function shownPage({ document, library }: OpenedPdf, number: number): Promise<ShownPage> {
  const page = await document.getPage(number);
  const drawn = await page.getOperatorList();
  const glyphs: DrawnGlyph[] = [];
  const pictures: ShownPicture[] = [];
  const show = (picture: ShownPicture) => pictures.push(picture);
  // Fills both lists through its callbacks, so it has to run before isScanned looks at the glyphs.
  followGlyphs(drawn, page, library, (glyph) => glyphs.push(glyph), undefined, show);
  return { number, glyphs, pictures, isScanned: isScanned(glyphs, drawn, library) };
}

export async function showPdf(content: Buffer): Promise<ShownPdf> {
  const opened = await openPdf(content);
  const pages: ShownPage[] = [];
  for (let number = 1; number <= opened.document.numPages; number += 1)
    pages.push(await shownPage(opened, number));
  return { content, opened, pages };
}

export async function turnsOfScans(
  { document, paint }: OpenedPdf,
  pages: readonly number[],
  env: Environment,
  until: number,
): Promise<Turns> {
  if (!pages.length) return new Map();
  return await inFolderOfScans(async (folder) => {
    const files: string[] = [];
    // The other half is for finding their lines.
    const endOfPainting = (Date.now() + until) / 2;
    for (const page of pages) {
      // With 60 seconds left at the start, no page is begun after 30. Files may then be fewer than
      // pages, but their indexes still match.
      if (Date.now() > endOfPainting) break;
      const { canvas } = await paint(await document.getPage(page), PIXELS_PER_POINT);
      const file = path.join(folder, `${page}.png`);
      await writeFile(file, await canvas.encode("png"));
      files.push(file);
    }
    const turns = await turnsOf(files, env, until);
    // A turn of 0 or undefined is left out, which also covers pages that were not painted in time.
    return new Map(pages.flatMap((page, index) => (turns[index] ? [[page, turns[index]]] : [])));
  });
}

export function turnPages(pdf: PDFDocument, turns: Turns): void {
  for (const [number, turn] of turns) {
    const page = pdf.getPage(number - 1);
    // Adds to the rotation that the page already has: 270 and a turn of 180 give 450, so 90.
    // Applying the same turns twice would turn the page too far.
    page.setRotation(degrees((page.getRotation().angle + turn) % 360));
  }
}

interface ReadPdf extends ShownPdf {
  readonly words: Map<number, readonly ScannedWord[]>;
  /** As they were turned before they were read. */
  readonly turns: Turns;
}

/**
 * A PDF with its pages upright, and the words on those that `isToRead` names.
 */
export async function readUpright(
  asGiven: ShownPdf,
  reader: Reader,
  isToRead: (page: ShownPage) => boolean,
): Promise<ReadPdf> {
  const toRead = asGiven.pages.filter(isToRead).map(({ number }) => number);
  const turns = new Map<number, number>();
  // The map goes in empty and is filled by this reading.
  const words = await wordsOnScans(asGiven.opened, toRead, { ...reader, turns });
  if (!turns.size) return { ...asGiven, words, turns };
  // From here on asGiven.opened can't be used, so callers must go on with the PDF that is
  // returned.
  await asGiven.opened.document.destroy();
  const pdf = await PDFDocument.load(asGiven.content, { updateMetadata: false });
  turnPages(pdf, turns);
  const upright = await showPdf(Buffer.from(await pdf.save({ updateFieldAppearances: false })));
  // Inks are kept by page number, and those of the page as it lay before would not fit the upright
  // one.
  for (const number of turns.keys()) reader.inks.delete(number);
  // Words of pages that were not turned stay from the first reading.
  for (const [number, found] of await wordsOnScans(upright.opened, [...turns.keys()], reader))
    words.set(number, found);
  return { ...upright, words, turns };
}
