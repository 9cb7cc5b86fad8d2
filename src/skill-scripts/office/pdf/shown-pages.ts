import { createHash } from "node:crypto";
import { createRequire } from "node:module";
import path from "node:path";
import { pathToFileURL } from "node:url";
import type { PDFPageProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { picturesFolder } from "../../../shared/blackened-files/index.ts";
import { lockedMessage, triesOf } from "../../../shared/locked-files/index.ts";
import {
  type CanvasLibrary,
  drawSoftMasks,
  FONT_NAMES,
  lendFonts,
  loadPdfLibrary,
} from "../../../shared/pdf-glyphs/index.ts";
import { errorText, setting, workFolderFor } from "../../base/index.ts";
import { refusal } from "../office-call.ts";
import type { Box } from "./signs-in-ink.ts";

/** Of a page that is drawn to be looked at. */
const MAX_EDGE_PIXELS = 2400;
/** About half a gigabyte of memory. */
const MAX_PIXELS = 100_000_000;

export interface Painting {
  readonly canvas: {
    encode(format: "png"): Promise<Buffer>;
    encode(format: "jpeg", quality: number): Promise<Buffer>;
  };
  readonly context: {
    fillStyle: string;
    globalCompositeOperation: string;
    setTransform(a: number, b: number, c: number, d: number, e: number, f: number): void;
    fillRect(x: number, y: number, width: number, height: number): void;
    getImageData(x: number, y: number, width: number, height: number): { data: Uint8ClampedArray };
  };
}

/**
 * Where a document's pages are drawn for the agent. Named by the content, so that a picture of an earlier version is never
 * taken for the present one.
 */
export function folderOfPictures(content: Uint8Array, cwd: string): string {
  return path.join(workFolderFor(cwd), picturesFolder(createHash("sha256").update(content).digest("hex")));
}

/** `name` and `passwordText` are for one that may be locked. */
export async function openPdf(content: Buffer, name = "", passwordText?: string) {
  // The library is an ES module, and only `require` looks in `NODE_PATH`.
  const packageFile = createRequire(import.meta.url).resolve("pdfjs-dist/package.json");
  const folder = path.dirname(packageFile);
  const library = await loadPdfLibrary(pathToFileURL(folder).href);
  const [cMapUrl, standardFontDataUrl, wasmUrl] = ["cmaps", "standard_fonts", "wasm"].map(
    (name) => `${path.join(folder, name)}/`,
  );
  const settings = {
    cMapUrl,
    standardFontDataUrl,
    wasmUrl,
    isEvalSupported: false,
    verbosity: 0,
    ...FONT_NAMES,
  };
  const data = new Uint8Array(content);
  const task = library.getDocument({ data, ...settings });
  task.onPassword = triesOf(passwordText);
  const document = await task.promise.catch((error) => {
    throw error?.name === "PasswordException"
      ? refusal("LOCKED", `${name}: ${lockedMessage(passwordText)}`)
      : refusal("DAMAGED", errorText(error));
  });
  const { canvasFactory } = document;
  drawSoftMasks(document);
  const canvasLibrary: CanvasLibrary = createRequire(packageFile)("@napi-rs/canvas");
  return {
    document,
    library,
    /** Signs in whose place the pages that were painted show an empty box. */
    missingSigns: lendFonts(canvasFactory, canvasLibrary, setting(process.env, "TOVIX_CJK_FONT_PATH")),
    /** `isMeasured` where somebody asked for this very size, as for a picture to send. `part` is in points from the top left. */
    async paint(page: PDFPageProxy, pixelsPerPoint: number, isMeasured = false, part?: Box) {
      const { x, y, width, height } = part ?? { x: 0, y: 0, ...sizeOf(page) };
      const most = isMeasured
        ? Math.sqrt(MAX_PIXELS / (width * height))
        : MAX_EDGE_PIXELS / Math.max(width, height);
      const scale = Math.min(pixelsPerPoint, most);
      const viewport = page.getViewport({ scale, offsetX: -x * scale, offsetY: -y * scale });
      const factory = canvasFactory as { create(width: number, height: number): Painting };
      // Else a last row of dots would be missing that is all but whole.
      const [across, down] = [width, height].map((side) => Math.floor(side * scale + 0.1));
      const painting = factory.create(across ?? 0, down ?? 0);
      await page.render({ canvas: painting.canvas as never, viewport }).promise;
      return { ...painting, width, height, scale };
    },
  };
}

function sizeOf(page: PDFPageProxy) {
  const { width, height } = page.getViewport({ scale: 1 });
  return { width, height };
}

export interface PlaceOnPage {
  /** Counted from 0. */
  readonly page: number;
  /** In points, from the left and the lower edge of the page. */
  readonly x: number;
  readonly y: number;
}

/** By the names of its places, counted from 0. */
export const pagesOfPlaces = async (pdf: Buffer): Promise<Map<string, number>> =>
  new Map([...(await placesIn(pdf))].map(([name, { page }]) => [name, page]));

/** By their names. */
export async function placesIn(pdf: Buffer): Promise<Map<string, PlaceOnPage>> {
  const { document } = await openPdf(pdf);
  try {
    const numbers = new Map<string, number>();
    for (let number = 0; number < document.numPages; number += 1) {
      const { ref } = await document.getPage(number + 1);
      if (ref) numbers.set(`${ref.num} ${ref.gen}`, number);
    }
    const places = Object.entries(await document.getDestinations());
    return new Map(
      places.flatMap(([name, place]) => {
        const page = Array.isArray(place) && numbers.get(`${place[0]?.num} ${place[0]?.gen}`);
        return typeof page === "number" ? [[name, { page, x: Number(place[2]), y: Number(place[3]) }]] : [];
      }),
    );
  } finally {
    await document.destroy();
  }
}
