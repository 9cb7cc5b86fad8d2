import { existsSync } from "node:fs";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import PDFDocument from "pdfkit";
import { type Environment, setting } from "../../base/index.ts";
import { refusal } from "../office-call.ts";
import { shortList } from "../short-list.ts";
import FONT_FACES from "./font-faces.json";

export type Drawing = PDFKit.PDFDocument;

/** A collection holds several typefaces, of which one has to be named. */
const FACES: Readonly<Record<string, { regular: string; bold?: string; boldFile?: string }>> = FONT_FACES;

/** What the typefaces of every PDF reader can show. */
const WESTERN_TEXT = /^[\t\n -~\u00a0-\u00ff€…†‡‰ŠšŒœŽžŸ‘’“”„•–—™]*$/;

const STANDARD_FONTS = {
  regular: "Helvetica",
  bold: "Helvetica-Bold",
  italic: "Helvetica-Oblique",
  code: "Courier",
};

export type FontName = keyof typeof STANDARD_FONTS;

/** A document without pages whose fonts have the names of `FontName`. Refuses a `text` that would show as boxes. */
export function startDrawing(
  text: string,
  env: Environment,
  options: PDFKit.PDFDocumentOptions = {},
): Drawing {
  const { drawing, missing, hasFile } = openFonts(text, env, options);
  if (!missing.length) return drawing;
  if (!hasFile)
    throw refusal(
      "FONT_MISSING",
      "This machine has no font for the text. Install Noto Sans CJK, or make a Word file and convert that to PDF.",
    );
  throw refusal(
    "UNSUPPORTED_CHARACTERS",
    `The font lacks ${shortList(missing, 20).join(" ")}. Leave them out, or make a Word file and convert that to PDF.`,
  );
}

/** The signs of the text that no font here has. */
export const missingSigns = (text: string, env: Environment): ReadonlySet<string> =>
  new Set(openFonts(text, env).missing);

function openFonts(text: string, env: Environment, options: PDFKit.PDFDocumentOptions = {}) {
  const drawing = new PDFDocument({ ...options, autoFirstPage: false });
  if (WESTERN_TEXT.test(text)) {
    for (const [name, font] of Object.entries(STANDARD_FONTS)) drawing.registerFont(name, font);
    return { drawing, missing: [], hasFile: true };
  }
  const file = setting(env, "TOVIX_CJK_FONT_PATH");
  if (!existsSync(file)) {
    const missing = [...new Set(text)].filter((character) => !WESTERN_TEXT.test(character));
    return { drawing, missing, hasFile: false };
  }
  const faces = FACES[path.basename(file)];
  for (const name of Object.keys(STANDARD_FONTS)) drawing.registerFont(name, file, faces?.regular);
  const boldFile = path.join(path.dirname(file), faces?.boldFile ?? path.basename(file));
  if (faces?.bold && existsSync(boldFile)) drawing.registerFont("bold", boldFile, faces.bold);

  // The library has no public way to ask for a glyph.
  const { _font } = drawing.font("regular") as unknown as {
    _font: { font: { hasGlyphForCodePoint(code: number): boolean } };
  };
  const missing = [...new Set(text)].filter(
    (character) => /\S/.test(character) && !_font.font.hasGlyphForCodePoint(character.codePointAt(0) ?? 0),
  );
  return { drawing, missing, hasFile: true };
}

/** Of a line in the font that is set, which differs much between typefaces. */
export function heightAboveBaseLine(drawing: Drawing, size: number): number {
  // The library has no public way to ask for it.
  const { _font } = drawing as unknown as { _font: { ascender: number } };
  return (_font.ascender / 1000) * size;
}

export function finishDrawing(drawing: Drawing): Promise<Buffer> {
  const content = buffer(drawing);
  drawing.end();
  return content;
}
