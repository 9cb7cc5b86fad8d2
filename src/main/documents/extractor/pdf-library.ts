import { createRequire } from "node:module";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { loadPdfLibrary } from "../../../shared/pdf-glyphs/index.ts";

export const PDF_LIBRARY_FOLDER = path.dirname(
  createRequire(import.meta.url).resolve("pdfjs-dist/package.json"),
);

export const { AnnotationMode, getDocument, normalizeUnicode, OPS, Util, VerbosityLevel } =
  await loadPdfLibrary(pathToFileURL(PDF_LIBRARY_FOLDER).href);
