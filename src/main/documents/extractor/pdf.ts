import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import path from "node:path";
import { getDocument, type PDFPageProxy, VerbosityLevel } from "pdfjs-dist/legacy/build/pdf.mjs";
import { convertWithLayoutEngine } from "./layout-engine.ts";
import { joinParts, markdownTable } from "./markdown.ts";
import { findTables } from "./pdf-tables.ts";

export async function readPdf(filePath: string): Promise<string> {
  const converted = await convertWithLayoutEngine(filePath);
  if (converted) return converted;
  const library = path.dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));
  const document = await getDocument({
    data: new Uint8Array(await readFile(filePath)),
    // Without the character maps, Chinese in a font that is not embedded reads as empty.
    cMapUrl: `${path.join(library, "cmaps")}/`,
    standardFontDataUrl: `${path.join(library, "standard_fonts")}/`,
    wasmUrl: `${path.join(library, "wasm")}/`,
    isEvalSupported: false,
    verbosity: VerbosityLevel.ERRORS,
  }).promise;
  const pages: string[] = [];
  for (let number = 1; number <= document.numPages; number++)
    pages.push(await pageText(await document.getPage(number)));
  if (pages.every(Boolean)) return joinParts(pages);
  const { withScannedPages } = await import("./scanned-pages.ts");
  return joinParts(await withScannedPages(document, pages));
}

async function pageText(page: PDFPageProxy): Promise<string> {
  const items = (await page.getTextContent()).items.filter((item) => "str" in item);
  const viewport = page.getViewport({ scale: 1 });
  const placed = items.map(({ str, transform, width, height }) => {
    const [left = 0, y = 0] = viewport.convertToViewportPoint(transform[4], transform[5]);
    return { text: str, left, right: left + width, y, fontSize: height || 1 };
  });
  const text = items.map(({ str, hasEOL }) => (hasEOL ? `${str}\n` : str)).join("");
  page.cleanup();
  return joinParts([text.trim(), ...findTables(placed).map(markdownTable)]);
}
