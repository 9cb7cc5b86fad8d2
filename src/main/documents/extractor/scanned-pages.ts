import type { PDFDocumentProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { tellScanProgress } from "../scan-progress.ts";
import { keptText } from "./kept-texts.ts";
import { advice, joinParts, ourWords } from "./markdown.ts";
import { AnnotationMode } from "./pdf-library.ts";
import type { PlacedText } from "./placed-text.ts";
import {
  LAST_START_SECONDS,
  MAX_EDGE_PIXELS,
  pagesText,
  unlessItFails,
  withRecognisedNote,
} from "./reading.ts";
import { glanceAt, MAX_RECOGNIZERS, nextFile, readPicture } from "./recognition.ts";
import { secondReadings } from "./second-reading.ts";

/** At two thirds of it, the recogniser passes over whole tables in small print, and takes hardly less time. */
const SCALE = 3;
const POINTS_PER_INCH = 72;
/**
 * Two readings of one page share nearly all their parts. It is two thirds where one goes down the columns of a table, and
 * less than half where the recogniser writes traditional Chinese as simplified. Two pages of one language share a quarter.
 */
const MIN_LIKENESS = 1 / 3;
const PART_LETTERS = 4;
/** Many files in one call must not wait for it. */
const LAST_COMPARISON_SECONDS = 60;
const UNREAD_PAGE =
  "[This page could not be read, or not with certainty. Its content is not known: look at the page itself if you can see pictures. Otherwise tell the user, and ask for its text or a clearer copy.]";
/** Where typed words stand too: it may be a photo. */
const UNREAD_PICTURE =
  "[No words could be read in the picture that fills this page. If it is a photo, there may be none. If it is a scan, its content is not known: look at the page itself if you can see pictures. Otherwise tell the user, and ask for its text or a clearer copy.]";

interface CanvasFactory {
  create(
    width: number,
    height: number,
  ): {
    canvas: { data(): Buffer; encode(format: "png"): Promise<Buffer> };
    context: { fillStyle: string; fillRect(left: number, top: number, width: number, height: number): void };
  };
}

interface DrawnPage {
  readonly picture: Buffer;
  readonly dotsPerInch: number;
}

export interface ScannedPage {
  /** From 0. */
  readonly position: number;
  /** What it gives as text, such as a stamp. */
  readonly printed: readonly PlacedText[];
}

/**
 * Adds to each scanned page what is recognised on it beside its own text. `unread` names those that resisted, and `isUnreadTyped` says
 * whether each of them has a text of its own.
 */
export async function withScannedPages(
  document: PDFDocumentProxy,
  pages: readonly string[],
  scanned: readonly ScannedPage[],
): Promise<{ pages: string[]; unread: string; isUnreadTyped: boolean }> {
  const texts = [...pages];
  const waiting = [...scanned];
  const late: number[] = [];
  const unsure: number[] = [];
  const file = nextFile();
  const hasTimeForSecond = secondReadings(scanned.length);
  let pagesRead = 0;
  const tellProgress = () => tellScanProgress({ pagesRead, pages: scanned.length });
  tellProgress();
  const read = async (page: ScannedPage) => {
    const drawn = await drawPicture(document, page);
    if (!drawn) return "";
    const isReadTwice = !(scanned.length > 1 && (await wasReadOnce(drawn))) && hasTimeForSecond();
    const recognized = await readPicture(file, drawn.picture, drawn.dotsPerInch, isReadTwice);
    return recognized && withRecognisedNote(recognized, isReadTwice);
  };
  const work = async () => {
    while (process.uptime() < LAST_START_SECONDS) {
      const page = waiting.shift();
      if (!page) break;
      const text = await unlessItFails(read(page));
      pagesRead += 1;
      tellProgress();
      if (text === undefined) {
        late.push(page.position + 1);
        continue;
      }
      if (text === null) unsure.push(page.position + 1);
      texts[page.position] = joinParts([
        texts[page.position] ?? "",
        text ?? advice(hasWords(page) ? UNREAD_PICTURE : UNREAD_PAGE, "[picture, not read]"),
      ]);
    }
  };
  const workers = Math.min(MAX_RECOGNIZERS, scanned.length);
  await Promise.all(Array.from({ length: workers }, work));
  late.push(...waiting.map(({ position }) => position + 1));
  const inOrder = (numbers: readonly number[]) => numbers.toSorted((one, other) => one - other);
  const [firstLate] = inOrder(late);
  if (firstLate !== undefined) {
    const note = `[Not read in time: the scanned ${pagesText(inOrder(late))}. Their content is not known.]`;
    texts[firstLate - 1] = joinParts([ourWords(note), texts[firstLate - 1] ?? ""]);
  }
  const unread = inOrder([...unsure, ...late]);
  return {
    pages: texts,
    unread: unread.length > 0 ? pagesText(unread) : "",
    isUnreadTyped: scanned.every((page) => hasWords(page) || !unread.includes(page.position + 1)),
  };
}

/** For lack of time, mostly. Each new look at a thick scan would take as long again for the second readings of some more pages. */
async function wasReadOnce({ picture, dotsPerInch }: DrawnPage): Promise<boolean> {
  const kept = await keptText(picture, dotsPerInch);
  return (await kept.find(true)) === null && (await kept.find(false)) !== null;
}

const hasWords = ({ printed }: ScannedPage): boolean => printed.some(({ text }) => text.trim());

/** Whether the invisible text over a page's picture says something else than the picture shows. */
export async function isWronglyLayered(
  document: PDFDocumentProxy,
  texts: readonly string[],
  page: ScannedPage,
): Promise<boolean> {
  if (process.uptime() > LAST_COMPARISON_SECONDS) return false;
  const drawn = await drawPicture(document, page);
  if (!drawn) return false;
  const shown = partsOf(await glanceAt(drawn.picture, drawn.dotsPerInch));
  const written = partsOf(texts[page.position] ?? "");
  return [...shown].filter((part) => written.has(part)).length < MIN_LIKENESS * shown.size;
}

/**
 * Each few letters that follow each other, since the recogniser and a scanner program part words differently. A Chinese
 * one stands for itself: between two that are written otherwise, it would not count.
 */
function partsOf(text: string): Set<string> {
  const letters = text
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, "");
  const lengthFrom = (letter: string) => (/\p{sc=Han}/u.test(letter) ? 1 : PART_LETTERS);
  return new Set(Array.from(letters, (letter, at) => letters.slice(at, at + lengthFrom(letter))));
}

/** What a page shows beside its text, which the recogniser might misread. Null for nothing. */
async function drawPicture(
  document: PDFDocumentProxy,
  { position, printed }: ScannedPage,
): Promise<DrawnPage | null> {
  const page = await document.getPage(position + 1);
  const { width, height } = page.getViewport({ scale: 1 });
  const scale = Math.min(SCALE, MAX_EDGE_PIXELS / Math.max(width, height));
  const viewport = page.getViewport({ scale });
  const { canvas, context } = (document.canvasFactory as CanvasFactory).create(
    viewport.width,
    viewport.height,
  );
  // Without the fields of a form, whose entries are known.
  const annotationMode = AnnotationMode.ENABLE_FORMS;
  await page.render({ canvas: canvas as never, viewport, annotationMode }).promise;
  page.cleanup();
  context.fillStyle = "white";
  for (const { left, right, y, fontSize } of printed) {
    const [top, bottom] = [y - fontSize, y + fontSize / 3];
    context.fillRect(scale * left, scale * top, scale * (right - left), scale * (bottom - top));
  }
  if (canvas.data().every((channel) => channel === 0xff)) return null;
  return { picture: await canvas.encode("png"), dotsPerInch: Math.round(POINTS_PER_INCH * scale) };
}
