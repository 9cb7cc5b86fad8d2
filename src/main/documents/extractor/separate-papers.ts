/*
 * Several receipts are often photographed at once. Read together, the figures of one stand beside the words of another. On
 * one that lies askew, they stand beside the words of the next line.
 */

import type { Sharp } from "sharp";

interface Paper {
  /** From its top: where each of its rows begins and ends. */
  readonly rows: readonly (readonly [left: number, right: number])[];
  readonly top: number;
}

/** In pixels. Enough to tell papers from the table that they lie on. */
const SMALL_EDGE = 400;
/** Of the picture. */
const MIN_SHARE = 0.02;
/** In degrees. The recogniser straightens less. The panels of a screen, or the halves of a page, lie alike. */
const MIN_TURN = 3;
/** Of the rectangle around it. Other bright things have other shapes. */
const MIN_FILLED_SHARE = 0.85;

/**
 * Straightened, and each paper by itself where some lie at different angles on something darker. Null for one of which a
 * shadow may hide a part.
 */
export async function separatePapers(picture: Buffer): Promise<(Buffer | null)[]> {
  const { default: sharp } = await import("sharp");
  const whole = sharp(picture).flatten({ background: "#ffffff" });
  const limits = { width: SMALL_EDGE, height: SMALL_EDGE, fit: "inside" } as const;
  const small = await whole.clone().greyscale().resize(limits).raw().toBuffer({ resolveWithObject: true });
  const papers = papersOn(small.data, small.info.width, small.info.height);
  const turns = papers.map(turnOf);
  const known = turns.filter((turn) => turn !== null);
  const straightened = (part: Sharp, turn: number) =>
    part.rotate(-turn, { background: "#ffffff" }).png().toBuffer();
  if (Math.max(...known) - Math.min(...known) < MIN_TURN) {
    const [turn = 0] = known;
    return [Math.abs(turn) < MIN_TURN ? picture : await straightened(whole, turn)];
  }
  const { width = 0 } = await sharp(picture).metadata();
  return await Promise.all(
    papers.map(async (paper, index) => {
      const turn = turns[index] ?? null;
      if (turn === null) return null;
      return straightened(sharp(await cutOut(whole.clone(), paper, width / small.info.width)), turn);
    }),
  );
}

/** From the top. */
function papersOn(grey: Uint8Array, width: number, height: number): Paper[] {
  const limit = thresholdOf(grey);
  const isSeen = new Uint8Array(grey.length);
  const papers: Paper[] = [];
  for (let first = 0; first < grey.length; first++) {
    const rows: [number, number][] = [];
    const open = [first];
    let size = 0;
    for (let at = open.pop(); at !== undefined; at = open.pop()) {
      if (isSeen[at] || (grey[at] ?? 0) <= limit) continue;
      isSeen[at] = 1;
      size += 1;
      const [x, y] = [at % width, Math.floor(at / width)];
      const row = rows[y];
      rows[y] = row ? [Math.min(row[0], x), Math.max(row[1], x)] : [x, x];
      if (x > 0) open.push(at - 1);
      if (x < width - 1) open.push(at + 1);
      if (y > 0) open.push(at - width);
      if (y < height - 1) open.push(at + width);
    }
    const top = Math.floor(first / width);
    if (size >= MIN_SHARE * grey.length) papers.push({ top, rows: rows.slice(top) });
  }
  return papers;
}

/** The brightness that parts the picture into two kinds of pixels which differ most (Otsu). */
export function thresholdOf(grey: Uint8Array): number {
  const counts = new Array<number>(256).fill(0);
  for (const shade of grey) counts[shade] = (counts[shade] ?? 0) + 1;
  const total = grey.reduce((sum, shade) => sum + shade, 0);
  let [best, greatest, count, sum] = [0, 0, 0, 0];
  for (const [shade, own] of counts.entries()) {
    count += own;
    sum += own * shade;
    const others = grey.length - count;
    if (count === 0 || others === 0) continue;
    const difference = count * others * (sum / count - (total - sum) / others) ** 2;
    if (difference > greatest) [best, greatest] = [shade, difference];
  }
  return best;
}

/** In degrees: how the smallest rectangle around it lies. Null for what is none. */
function turnOf({ rows }: Paper): number | null {
  const points = rows.flatMap(([left, right], y) => [[left, y] as const, [right, y] as const]);
  let [best, smallest] = [0, Number.POSITIVE_INFINITY];
  for (let degrees = -45; degrees < 45; degrees++) {
    const [sine, cosine] = [Math.sin((degrees * Math.PI) / 180), Math.cos((degrees * Math.PI) / 180)];
    const reach = (places: readonly number[]) => Math.max(...places) - Math.min(...places);
    const area =
      reach(points.map(([x, y]) => x * cosine + y * sine)) *
      reach(points.map(([x, y]) => y * cosine - x * sine));
    if (area < smallest) [best, smallest] = [degrees, area];
  }
  const size = rows.reduce((sum, [left, right]) => sum + right - left, 0);
  return size < MIN_FILLED_SHARE * smallest ? null : best;
}

/** With white around it, where the table and other papers are. */
async function cutOut(whole: Sharp, { rows, top }: Paper, scale: number): Promise<Buffer> {
  const { default: sharp } = await import("sharp");
  const left = Math.min(...rows.map(([from]) => from));
  const width = Math.max(...rows.map(([, to]) => to)) + 1 - left;
  const cover = Buffer.alloc(2 * width * rows.length, 0xff);
  const isWithin = (x: number, y: number) => x >= (rows[y]?.[0] ?? x + 1) && x <= (rows[y]?.[1] ?? 0);
  for (const [y, [from, to]] of rows.entries())
    for (let x = from + 1; x < to; x++)
      // Its rim, with the shadow below it, would be read as a line or a letter.
      if (isWithin(x, y - 1) && isWithin(x, y + 1)) cover[2 * (y * width + x - left) + 1] = 0;
  const area = {
    left: Math.floor(left * scale),
    top: Math.floor(top * scale),
    width: Math.floor(width * scale),
    height: Math.floor(rows.length * scale),
  };
  const raw = { width, height: rows.length, channels: 2 } as const;
  const fitted = await sharp(cover, { raw })
    .resize({ width: area.width, height: area.height, fit: "fill" })
    .png()
    .toBuffer();
  return await whole
    .extract(area)
    .composite([{ input: fitted }])
    .png()
    .toBuffer();
}
