import type { Bbox } from "tesseract.js";
import type { GreyPicture } from "./ruling-lines.ts";
import type { TextLine } from "./second-reading.ts";
import { thresholdOf } from "./separate-papers.ts";
import { around } from "./sign-places.ts";

// In pixels. The grain of a photo breaks the fine strokes of Chinese, and letters are still large enough without it.
const COARSE_EDGE = 1200;
const GRAIN = 1.5;
/** Of a picture that is read back at once. Packing it would take as long as all else that is done to it. */
export const UNPACKED = { compressionLevel: 0 } as const;
/** In pixels, with a rim. */
const PIECE_HEIGHT = 80;

export async function withoutGrain(picture: Buffer): Promise<Buffer> {
  const { default: sharp } = await import("sharp");
  const limits = {
    width: COARSE_EDGE,
    height: COARSE_EDGE,
    fit: "inside",
    withoutEnlargement: true,
  } as const;
  return await sharp(picture).resize(limits).blur(GRAIN).png(UNPACKED).toBuffer();
}

export async function turned(picture: Buffer, turn: number, edge?: number): Promise<Buffer> {
  const { default: sharp } = await import("sharp");
  const limits = { width: edge, height: edge, fit: "inside", withoutEnlargement: true } as const;
  return await sharp(picture).rotate(turn).resize(limits).png(UNPACKED).toBuffer();
}

/** Words that stand near each other are one: their edges are not exact, and the rest of a letter reads as another. */
export function piecesOfLine({ words }: TextLine): Bbox[] {
  const pieces: Bbox[] = [];
  for (const { bbox } of words.toSorted((one, other) => one.bbox.x0 - other.bbox.x0)) {
    const last = pieces.at(-1);
    if (!last || bbox.x0 - last.x1 > bbox.y1 - bbox.y0) pieces.push(bbox);
    else pieces[pieces.length - 1] = around(last, bbox);
  }
  return pieces;
}

/** A portable greymap, which needs no time to pack. */
export const greymap = ({ data, width, height }: GreyPicture): Buffer =>
  Buffer.concat([Buffer.from(`P5\n${width} ${height}\n255\n`), data]);

/** In the same size. */
export async function rotated({ data, width, height }: GreyPicture, radians: number): Promise<GreyPicture> {
  if (radians === 0) return { data, width, height };
  const { default: sharp } = await import("sharp");
  const drawn = sharp(data, { raw: { width, height, channels: 1 } });
  const turned = drawn.rotate((radians * 180) / Math.PI, { background: "#ffffff" }).greyscale();
  const { data: larger, info } = await turned.raw().toBuffer({ resolveWithObject: true });
  const left = Math.round((info.width - width) / 2);
  const top = Math.round((info.height - height) / 2);
  // No line lies so askew in a strip that gets smaller by it: specks were taken for one.
  if (left < 0 || top < 0) return { data, width, height };
  const same = sharp(larger, { raw: info }).extract({ left, top, width, height });
  return { data: await same.greyscale().raw().toBuffer(), width, height };
}

/** In the size in which a line is read best. */
export async function pieceOf(
  { data, width, height }: GreyPicture,
  { x0, y0, x1, y1 }: Bbox,
): Promise<GreyPicture> {
  const { default: sharp } = await import("sharp");
  const rim = Math.round((y1 - y0) / 4);
  // Some boxes end before they begin, or outside.
  const spanOf = (from: number, to: number, length: number) => {
    const start = Math.min(Math.max(0, from - rim), length - 1);
    return [start, Math.max(1, Math.min(length, to + rim) - start)] as const;
  };
  const [left, partWidth] = spanOf(x0, x1, width);
  const [top, partHeight] = spanOf(y0, y1, height);
  const part = { left, top, width: partWidth, height: partHeight };
  const drawn = sharp(data, { raw: { width, height, channels: 1 } }).extract(part);
  const sized = drawn.resize({ height: PIECE_HEIGHT }).greyscale().raw();
  const { data: piece, info } = await sized.toBuffer({ resolveWithObject: true });
  return { data: piece, width: info.width, height: info.height };
}

/** Nothing else within its rim: a stroke of the sign before it would be read too. */
export async function pieceAlone({ data, width }: GreyPicture, { x0, y0, x1, y1 }: Bbox) {
  const rim = Math.round((y1 - y0) / 4);
  const alone = { width: x1 - x0 + 2 * rim, height: y1 - y0 + 2 * rim };
  const rows = Array.from({ length: y1 - y0 }, (_, row) =>
    data.subarray((y0 + row) * width + x0, (y0 + row) * width + x1),
  );
  const drawn = new Uint8Array(alone.width * alone.height).fill(
    Math.max(...rows.map((row) => Math.max(...row))),
  );
  for (const [row, shades] of rows.entries()) drawn.set(shades, (row + rim) * alone.width + rim);
  const inner = { x0: rim, y0: rim, x1: alone.width - rim, y1: alone.height - rim };
  const piece = await pieceOf({ data: drawn, ...alone }, inner);
  const scale = alone.height / PIECE_HEIGHT;
  const placeOf = (bbox: Bbox): Bbox => ({
    x0: Math.round(x0 - rim + scale * bbox.x0),
    y0: Math.round(y0 - rim + scale * bbox.y0),
    x1: Math.round(x0 - rim + scale * bbox.x1),
    y1: Math.round(y0 - rim + scale * bbox.y1),
  });
  return { piece, placeOf };
}

/** With the paper's shade where the pieces stand. */
export function withoutText(page: GreyPicture, pieces: readonly Bbox[], isInShade: boolean): GreyPicture {
  const { width, height } = page;
  const data = Uint8Array.from(page.data);
  // Without its text, the grain of the paper would be read as letters.
  const limit = isInShade ? 255 : thresholdOf(data);
  for (let at = 0; at < data.length; at++) if ((data[at] ?? 0) > limit) data[at] = 255;
  for (const { x0, y0, x1, y1 } of pieces) {
    // A column that was taken for one line is high, and other lines stand near it.
    const rim = Math.round(Math.min((y1 - y0) / 5, (x1 - x0) / 2));
    const [left, right] = [Math.max(0, x0 - rim), Math.min(width, x1 + rim)];
    for (let y = Math.max(0, y0 - rim); y < Math.min(height, y1 + rim); y++)
      data.fill(data[y * width + left] ?? 0, y * width + left, y * width + right);
  }
  return { data, width, height };
}
