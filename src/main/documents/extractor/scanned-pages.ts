import { availableParallelism } from "node:os";
import type { PDFDocumentProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { oneLine } from "../../../shared/values/index.ts";
import { joinParts } from "./markdown.ts";
import { type Recognizer, startRecognizer } from "./recognition.ts";

const SCALE = 2;
const MAX_EDGE_PIXELS = 4000;
const MAX_RECOGNIZERS = 4;

/** The script is ended after 180 s, and the pages read by then would be lost with it. */
const LAST_START_SECONDS = 140;

interface CanvasFactory {
  create(
    width: number,
    height: number,
  ): { canvas: { data(): Buffer; encode(format: "png"): Promise<Buffer> } };
}

/** Fills in the pages at the positions `scanned` by recognising their characters. */
export async function withScannedPages(
  document: PDFDocumentProxy,
  pages: readonly string[],
  scanned: readonly number[],
): Promise<string[]> {
  const texts = [...pages];
  const waiting = [...scanned];
  const work = async () => {
    let recognizer: Recognizer | undefined;
    while (process.uptime() < LAST_START_SECONDS) {
      const position = waiting.shift();
      if (position === undefined) break;
      const picture = await drawPage(document, position + 1);
      if (!picture) continue;
      recognizer ??= await startRecognizer();
      const [layer = "", recognized] = [texts[position], await recognizer.read(picture)];
      // The text layer is exact, and the recogniser may have misread it.
      texts[position] = joinParts([recognized, oneLine(recognized).includes(oneLine(layer)) ? "" : layer]);
    }
    await recognizer?.close();
  };
  const workers = Math.min(MAX_RECOGNIZERS, Math.ceil(availableParallelism() / 2));
  await Promise.all(Array.from({ length: workers }, work));
  const [firstUnread] = waiting;
  if (firstUnread !== undefined)
    texts[firstUnread] =
      `[Content truncated: ${waiting.length} scanned pages, from page ${firstUnread + 1} on, were not read in time]`;
  return texts;
}

/** Null for a blank page. */
async function drawPage(document: PDFDocumentProxy, number: number): Promise<Buffer | null> {
  const page = await document.getPage(number);
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: Math.min(SCALE, MAX_EDGE_PIXELS / Math.max(width, height)) });
  const { canvas } = (document.canvasFactory as CanvasFactory).create(viewport.width, viewport.height);
  await page.render({ canvas: canvas as never, viewport }).promise;
  page.cleanup();
  return canvas.data().every((channel) => channel === 0xff) ? null : await canvas.encode("png");
}
