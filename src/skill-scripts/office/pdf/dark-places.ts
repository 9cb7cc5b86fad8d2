import { openPdf } from "./shown-pages.ts";
import type { Box } from "./signs-in-ink.ts";

/** Enough for the shade of a place as large as a number. */
const PIXELS_PER_POINT = 0.5;
/** Of 255. Dark letters stand out less from a photo's greys than from any paper. */
const DARK = 190;
/** The shell tool ends after two minutes, and large scans take long to draw. */
const MOST_MS = 45_000;

/** `box` is in points from the top left of the page as it is shown. */
export type DarkPlaces = (box: Box) => boolean;

/** Whether dark letters would be hard to read in a place of one of these pages. */
export async function darkPlacesOn(
  content: Buffer,
  pages: readonly number[],
): Promise<(page: number) => DarkPlaces> {
  const shades = new Map<number, DarkPlaces>();
  if (pages.length) {
    const { document, paint } = await openPdf(content);
    const endsAt = Date.now() + MOST_MS;
    try {
      for (const number of pages) {
        if (Date.now() > endsAt) break;
        const painting = await paint(await document.getPage(number), PIXELS_PER_POINT);
        const [across, down] = [painting.width, painting.height].map((side) =>
          Math.floor(side * painting.scale),
        );
        const { data } = painting.context.getImageData(0, 0, across ?? 0, down ?? 0);
        // A fourth of it is enough, and there may be hundreds of pages.
        const greens = data.filter((_, index) => index % 4 === 1);
        shades.set(number, (box) => meanOf(greens, across ?? 0, box, painting.scale) < DARK);
      }
    } finally {
      await document.destroy();
    }
  }
  return (page) => shades.get(page) ?? (() => false);
}

function meanOf(shades: Uint8ClampedArray, across: number, box: Box, scale: number): number {
  const [left, right] = [box.x, box.x + box.width].map((x) =>
    Math.min(across, Math.max(0, Math.round(x * scale))),
  );
  let [sum, count] = [0, 0];
  for (let y = Math.max(0, Math.round(box.y * scale)); y < (box.y + box.height) * scale; y += 1)
    for (const shade of shades.subarray(y * across + (left ?? 0), y * across + (right ?? 0))) {
      sum += shade;
      count += 1;
    }
  return count ? sum / count : 255;
}
