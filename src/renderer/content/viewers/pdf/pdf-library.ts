import { FONT_NAMES } from "../../../../shared/pdf-glyphs/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import "./exact-sum.ts";
import { client, localMediaUrlFromPath } from "../../../base/index.ts";
import { firstText } from "../block-fields.ts";

export type PdfLibrary = typeof import("pdfjs-dist");
export type { PDFDocumentLoadingTask, PDFDocumentProxy, PDFPageProxy, RenderTask } from "pdfjs-dist";

let loading: Promise<PdfLibrary> | null = null;

/** Loads the library once; a load that failed stays failed. */
export function loadPdfLibrary(): Promise<PdfLibrary> {
  loading ??= Promise.all([
    import("pdfjs-dist/legacy/build/pdf.mjs"),
    import("./pdf-worker-shim.ts?worker&url"),
  ]).then(([library, worker]) => {
    library.GlobalWorkerOptions.workerSrc = worker.default;
    return library;
  });
  return loading;
}

/** Where the build puts what some documents need: East Asian characters, standard fonts, scanned pictures. */
export function pdfResourceOptions() {
  const folder = (name: string) => new URL(`/pdf-library/${name}/`, location.origin).href;
  return {
    cMapUrl: folder("cmaps"),
    cMapPacked: true,
    standardFontDataUrl: folder("standard_fonts"),
    wasmUrl: folder("wasm"),
    iccUrl: folder("iccs"),
  };
}

/**
 * Many documents leave Helvetica to the machine. Where no face has its widths, the library would squeeze the letters of
 * another one into them, ahead of the face that it brings along.
 */
const hasHelvetica = (): Promise<boolean> =>
  new FontFace(
    "Helvetica of this machine",
    ["Helvetica", "Arial", "Liberation Sans", "Arimo", "Nimbus Sans"]
      .map((name) => `local("${name}")`)
      .join(),
  )
    .load()
    .then(
      () => true,
      () => false,
    );

export type PdfSource = { data: Uint8Array } | { url: string };

/** The bytes that a block carries, else where they are; null when it has neither. */
export function pdfSourceFromBlock(block: LooseRecord): PdfSource | null {
  const data = firstText(block, "data");
  if (data) return { data: base64ToBytes(data) };
  const location = localMediaUrlFromPath(firstText(block, "path", "url"));
  return location ? { url: client.loopbackAddress(location) } : null;
}

function base64ToBytes(text: string): Uint8Array {
  return Uint8Array.from(atob(text), (char) => char.charCodeAt(0));
}

/** Opens a block's document. Whoever gets the task destroys it, which also ends a document that is open. */
export async function openPdfDocument(block: LooseRecord, isWanted: () => boolean) {
  const [library, useSystemFonts] = await Promise.all([loadPdfLibrary(), hasHelvetica()]);
  if (!isWanted()) return null;
  const source = pdfSourceFromBlock(block);
  if (!source) throw new Error("no PDF source (missing path/data)");
  return library.getDocument({ ...source, ...pdfResourceOptions(), ...FONT_NAMES, useSystemFonts });
}
