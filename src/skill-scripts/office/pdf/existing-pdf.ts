import { readFile } from "node:fs/promises";
import { degrees, PDFDocument, type PDFEmbeddedPage, type PDFPage } from "pdf-lib";
import { PASSWORD_TEXT_VARIABLE } from "../../../shared/locked-files/index.ts";
import { copyWithoutLock } from "../../../shared/pdf-objects/index.ts";
import { type Environment, errorText } from "../../base/index.ts";
import { refusal } from "../office-call.ts";
import { type Drawing, finishDrawing, startDrawing } from "./drawing.ts";
import { openPdf } from "./shown-pages.ts";

/** Of a locked file, a copy without its lock, since the library that edits knows none. */
export async function readPdf(file: string, env: Environment): Promise<Buffer> {
  const content = await readFile(file);
  if (!content.includes("/Encrypt")) return content;
  const { document } = await openPdf(content, file, env[PASSWORD_TEXT_VARIABLE]);
  try {
    const copy = await copyWithoutLock(document);
    if (!copy) throw refusal("DAMAGED", `${file} cannot be copied without its lock.`);
    return Buffer.from(copy);
  } finally {
    await document.destroy();
  }
}

export async function loadPdf(
  file: string,
  env: Environment,
): Promise<{ pdf: PDFDocument; content: Buffer }> {
  const content = await readPdf(file, env);
  const pdf = await PDFDocument.load(content, { updateMetadata: false }).catch((error) => {
    throw refusal("DAMAGED", `${file} cannot be read as a PDF: ${errorText(error)}`);
  });
  return { pdf, content };
}

export interface Overlay {
  readonly width: number;
  readonly height: number;
  /** All that `draw` writes, so that a font is chosen for it. */
  readonly text: string;
  draw(drawing: Drawing): void;
}

/** The library that edits cannot embed a Chinese font collection, so the one that draws makes the new text. */
export async function embedOverlays(
  pdf: PDFDocument,
  overlays: readonly Overlay[],
  env: Environment,
): Promise<PDFEmbeddedPage[]> {
  if (!overlays.length) return [];
  const drawing = startDrawing(overlays.map(({ text }) => text).join(""), env);
  for (const { width, height, draw } of overlays)
    draw(drawing.addPage({ size: [width, height], margin: 0 }).font("regular"));
  const embedded = await pdf.embedPdf(await finishDrawing(drawing), [...overlays.keys()]);
  // Until then their references lead nowhere.
  await pdf.flush();
  return embedded;
}

export interface PageOverlay extends Pick<Overlay, "text" | "draw"> {
  readonly page: PDFPage;
}

/** Draws over pages as they are shown. */
export async function drawOver(
  pdf: PDFDocument,
  overlays: readonly PageOverlay[],
  env: Environment,
): Promise<void> {
  const framed = overlays.map((overlay) => ({ ...overlay, ...shownFrameOf(overlay.page) }));
  for (const [index, embedded] of (await embedOverlays(pdf, framed, env)).entries())
    framed[index]?.page.drawPage(embedded, framed[index].placing);
}

/** A scan is often stored on its side and turned for showing. The overlay is turned with it. */
function shownFrameOf(page: PDFPage) {
  const { x, y, width, height } = page.getCropBox();
  const angle = ((page.getRotation().angle % 360) + 360) % 360;
  return {
    ...(angle % 180 ? { width: height, height: width } : { width, height }),
    placing: {
      x: x + (angle === 90 || angle === 180 ? width : 0),
      y: y + (angle >= 180 ? height : 0),
      rotate: degrees(angle),
    },
  };
}
