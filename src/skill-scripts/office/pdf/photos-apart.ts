/* A photographed letter on a typed page, as in a Word file, is read on a page of its own: it may be small there, and lie on its side. */
import { PDFDocument } from "pdf-lib";
import type { ShownPicture } from "../../../shared/pdf-glyphs/index.ts";
import { pictureKey } from "./kept-readings.ts";
import { LEAST_SCAN_PIXELS } from "./scanned-words.ts";
import type { Box } from "./signs-in-ink.ts";
import { type ShownPdf, showPdf, type Turns } from "./upright-scans.ts";

/** Of its page. What covers more is a scan, and the typed words on it are stamps. */
const MOST_OF_PAGE = 0.85;
/** In points. A scan may be stored in strips. */
const TOUCHING = 1;
/** As a page is painted for the recogniser. */
const PIXELS_PER_POINT = 3;
const LONGEST_EDGE_PIXELS = 2400;
const JPEG_QUALITY = 92;
/** Beside a large picture. Smaller ones have hardly a word. */
const LEAST_PIXELS = 100_000;

interface Size {
  readonly width: number;
  readonly height: number;
}

export interface PhotoApart {
  /** Where it stands. */
  readonly page: number;
  readonly place: Box;
  /** Behind all others. A letterhead has one for all pages on which it stands. */
  readonly ownPage: number;
  readonly size: Size;
}

interface Region extends Box {
  readonly pixels: number;
}

/** Pictures that touch are one. */
function regionsOf(pictures: readonly ShownPicture[], page: Size): Region[] {
  let regions: Region[] = [];
  for (const { left, right, top, bottom, pixels } of pictures) {
    const [x, y] = [Math.max(0, left), Math.max(0, top)];
    const shown = { x, y, width: Math.min(page.width, right) - x, height: Math.min(page.height, bottom) - y };
    if (shown.width <= 0 || shown.height <= 0) continue;
    const beside = regions.filter((one) => areTouching(one, shown));
    regions = regions.filter((one) => !beside.includes(one));
    regions.push(beside.reduce(joined, { ...shown, pixels }));
  }
  return regions;
}

const areTouching = (one: Box, other: Box) =>
  one.x <= other.x + other.width + TOUCHING &&
  other.x <= one.x + one.width + TOUCHING &&
  one.y <= other.y + other.height + TOUCHING &&
  other.y <= one.y + one.height + TOUCHING;

function joined(one: Region, other: Region): Region {
  const [x, y] = [Math.min(one.x, other.x), Math.min(one.y, other.y)];
  return {
    x,
    y,
    width: Math.max(one.x + one.width, other.x + other.width) - x,
    height: Math.max(one.y + one.height, other.y + other.height) - y,
    pixels: one.pixels + other.pixels,
  };
}

/** The same PDF with these photos behind its pages. */
export async function withPhotosApart(
  shown: ShownPdf,
): Promise<{ readonly shown: ShownPdf; readonly photos: readonly PhotoApart[] }> {
  const { content, opened, pages } = shown;
  const photos: PhotoApart[] = [];
  const ownPages = new Map<string, Pick<PhotoApart, "ownPage" | "size">>();
  let pdf: PDFDocument | undefined;
  for (const { number, glyphs, pictures, isScanned } of pages) {
    const isTyped = glyphs.some(({ text, isInvisible }) => text.trim() && !isInvisible);
    if (!isTyped || !pictures.length) continue;
    const page = await opened.document.getPage(number);
    const size = page.getViewport({ scale: 1 });
    const regions = regionsOf(pictures, size);
    if (!regions.some(({ pixels }) => pixels >= LEAST_SCAN_PIXELS)) continue;
    const mostOfPage = MOST_OF_PAGE * size.width * size.height;
    if (isScanned && regions.some(({ width, height }) => width * height > mostOfPage)) continue;
    for (const { pixels, ...place } of regions) {
      if (pixels < LEAST_PIXELS) continue;
      const stored = Math.sqrt(pixels / (place.width * place.height));
      const scale = Math.min(stored, LONGEST_EDGE_PIXELS / Math.max(place.width, place.height));
      const { canvas } = await opened.paint(page, scale, true, place);
      const jpeg = await canvas.encode("jpeg", JPEG_QUALITY);
      const key = pictureKey(jpeg);
      let own = ownPages.get(key);
      if (!own) {
        pdf ??= await PDFDocument.load(content, { updateMetadata: false });
        const photo = await pdf.embedJpg(jpeg);
        const ownSize = photo.scale(1 / PIXELS_PER_POINT);
        pdf.addPage([ownSize.width, ownSize.height]).drawImage(photo, ownSize);
        own = { ownPage: pdf.getPageCount(), size: ownSize };
        ownPages.set(key, own);
      }
      photos.push({ page: number, place, ...own });
    }
  }
  if (!pdf) return { shown, photos };
  await opened.document.destroy();
  const whole = Buffer.from(await pdf.save({ updateFieldAppearances: false }));
  return { shown: await showPdf(whole), photos };
}

/** From its own page, which may have been turned since, to the one where it stands. */
export function boxOnPage(box: Box, { place, ownPage, size }: PhotoApart, turns: Turns): Box {
  const turn = turns.get(ownPage) ?? 0;
  const lying = turnedBox(box, 360 - turn, turn % 180 ? { width: size.height, height: size.width } : size);
  const scale = place.width / size.width;
  return {
    x: place.x + scale * lying.x,
    y: place.y + scale * lying.y,
    width: scale * lying.width,
    height: scale * lying.height,
  };
}

export function boxOnPhoto(box: Box, { place, ownPage, size }: PhotoApart, turns: Turns): Box {
  const scale = size.width / place.width;
  const lying = {
    x: scale * (box.x - place.x),
    y: scale * (box.y - place.y),
    width: scale * box.width,
    height: scale * box.height,
  };
  return turnedBox(lying, turns.get(ownPage) ?? 0, size);
}

/** Where it stands once its page is turned clockwise by so many degrees. */
function turnedBox({ x, y, width, height }: Box, turn: number, page: Size): Box {
  const [right, bottom] = [page.width - x - width, page.height - y - height];
  if (turn === 90) return { x: bottom, y: x, width: height, height: width };
  if (turn === 180) return { x: right, y: bottom, width, height };
  return turn === 270 ? { x: y, y: right, width: height, height: width } : { x, y, width, height };
}
