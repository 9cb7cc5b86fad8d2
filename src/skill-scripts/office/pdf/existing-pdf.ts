import { readFile } from "node:fs/promises";
import { PDFDocument, type PDFEmbeddedPage } from "pdf-lib";
import { type Environment, errorText } from "../../base/index.ts";
import { refusal } from "../office-call.ts";
import { type Drawing, finishDrawing, startDrawing } from "./drawing.ts";

export async function loadPdf(file: string): Promise<PDFDocument> {
  const options = { ignoreEncryption: true, updateMetadata: false };
  const pdf = await PDFDocument.load(await readFile(file), options).catch((error) => {
    throw refusal("DAMAGED", `${file} cannot be read as a PDF: ${errorText(error)}`);
  });
  if (pdf.isEncrypted) throw refusal("LOCKED", `${file} is protected. Ask the user for an unprotected copy.`);
  return pdf;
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
