import { availableParallelism } from "node:os";
import type { PDFDocumentProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { oneLine } from "../../../shared/values/index.ts";
import { joinParts } from "./markdown.ts";
import { LAST_START_SECONDS, MAX_EDGE_PIXELS, pagesText, RECOGNISED_NOTE } from "./reading.ts";
import { type Recognizer, startRecognizer } from "./recognition.ts";

/** At two thirds of it, the recogniser passes over whole tables in small print, and takes hardly less time. */
const SCALE = 3;
const MAX_RECOGNIZERS = 4;
const POINTS_PER_INCH = 72;
const UNREAD_PAGE =
  "[This page is a picture whose characters could not be recognised with certainty. Its content is not known: look at the page itself.]";

interface CanvasFactory {
  create(
    width: number,
    height: number,
  ): { canvas: { data(): Buffer; encode(format: "png"): Promise<Buffer> } };
}

/** Fills in the pages at the positions `scanned` by recognising their characters. `unread` names those that resisted. */
export async function withScannedPages(
  document: PDFDocumentProxy,
  pages: readonly string[],
  scanned: readonly number[],
): Promise<{ pages: string[]; unread: string }> {
  const texts = [...pages];
  const waiting = [...scanned];
  const unsure: number[] = [];
  const work = async () => {
    let recognizer: Recognizer | undefined;
    while (process.uptime() < LAST_START_SECONDS) {
      const position = waiting.shift();
      if (position === undefined) break;
      const drawn = await drawPage(document, position + 1);
      if (!drawn) continue;
      recognizer ??= await startRecognizer();
      const [layer = "", recognized] = [
        texts[position],
        await recognizer.read(drawn.picture, drawn.dotsPerInch),
      ];
      if (recognized === null) unsure.push(position + 1);
      // The text layer is exact, and the recogniser may have misread it.
      const isRepeated = oneLine(recognized ?? "").includes(oneLine(layer));
      const note = recognized === null ? UNREAD_PAGE : recognized && RECOGNISED_NOTE;
      texts[position] = joinParts([note, recognized ?? "", isRepeated ? "" : layer]);
    }
    await recognizer?.close();
  };
  const workers = Math.min(MAX_RECOGNIZERS, Math.ceil(availableParallelism() / 2), scanned.length);
  await Promise.all(Array.from({ length: workers }, work));
  const late = waiting.map((position) => position + 1);
  const [firstLate] = waiting;
  if (firstLate !== undefined) {
    const note = `[Not read in time: the scanned ${pagesText(late)}. Their content is not known.]`;
    texts[firstLate] = joinParts([note, texts[firstLate] ?? ""]);
  }
  const unread = [...unsure, ...late].sort((one, other) => one - other);
  return {
    pages: texts,
    unread: unread.length > 0 ? pagesText(unread) : "",
  };
}

/** Null for a blank page. */
async function drawPage(
  document: PDFDocumentProxy,
  number: number,
): Promise<{ picture: Buffer; dotsPerInch: number } | null> {
  const page = await document.getPage(number);
  const { width, height } = page.getViewport({ scale: 1 });
  const scale = Math.min(SCALE, MAX_EDGE_PIXELS / Math.max(width, height));
  const viewport = page.getViewport({ scale });
  const { canvas } = (document.canvasFactory as CanvasFactory).create(viewport.width, viewport.height);
  await page.render({ canvas: canvas as never, viewport }).promise;
  page.cleanup();
  if (canvas.data().every((channel) => channel === 0xff)) return null;
  return { picture: await canvas.encode("png"), dotsPerInch: Math.round(POINTS_PER_INCH * scale) };
}
