/*
 * Finds the folder of the installed pdfjs-dist, loads the canvas module as that package resolves
 * it, and hands on the parts of the library once its loading has finished.
 */
import { createRequire } from "node:module";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { type CanvasLibrary, loadPdfLibrary } from "../../../shared/pdf-glyphs/index.ts";

const packageFile = createRequire(import.meta.url).resolve("pdfjs-dist/package.json");
export const PDF_LIBRARY_FOLDER = path.dirname(packageFile);
/** The one that the PDF library draws with. */
export const canvasLibrary: CanvasLibrary = createRequire(packageFile)("@napi-rs/canvas");

export const { AnnotationMode, getDocument, normalizeUnicode, OPS, Util, VerbosityLevel } =
  await loadPdfLibrary(pathToFileURL(PDF_LIBRARY_FOLDER).href);
