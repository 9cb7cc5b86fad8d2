/* A signature or a seal that was photographed or scanned, as ink on nothing. */
import { refusal } from "./office-call.ts";
import { type Picture, sharp } from "./picture.ts";

/** A photo is darker in one corner, so that each of as many parts of its longer side says how bright the paper is there. */
const PARTS = 24;
/** Ink covers less of such a part. */
const BRIGHTEST = 0.75;
const DARKEST_PAPER = 70;
/** Of the parts, as many are darker than one that surely shows paper. */
const SURE_PAPER = 0.9;
/** In shares of that one's light. A part in a shadow still has as much, and as much of each colour. */
const DEEPEST_SHADOW = 0.5;
const SAME_COLOUR = 0.7;
/** Ink is darker than paper in any colour, or covers less of the picture. */
const DARKEST_SHEET = 0.4;
const LEAST_SHEET = 0.3;
const LEAST_DARKNESS = 0.15;
/** Of all pixels, as few may be darker than the ink. */
const DARKEST = 0.001;
/** In shares of the darkest ink. What is lighter is a shadow or the grain of the paper, and what is darker lets nothing through. */
const [LIGHTEST, FULL] = [0.35, 0.75];
/** More than that is no writing on paper. */
const MOST_INK = 0.7;
/** Of the longer side. Strokes that are nearer to each other are one group. */
const GAP = 0.02;
/** A group with less ink than this share of the largest is a speck, but for a dot above a letter, which stands near to others. */
const SPECK = 0.02;
const NEAR = 0.5;
/** A finger takes up more of the rim than a pen that leaves the picture, and more of its own room than the ring of a seal. */
const MOST_AT_RIM = 0.04;
const MOST_OF_ROOM = 0.4;
const MAX_EDGE = 1600;

interface Area {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** Red, green and blue. */
type Colour = readonly number[];

interface Cell {
  readonly row: number;
  readonly column: number;
}

/** Cut to its ink. One without a ground of its own stays as it is. */
export async function inkAlone(picture: Picture, name: string): Promise<Picture> {
  if (!(await sharp()(picture.data).stats()).isOpaque) return picture;
  const { data, info } = await sharp()(picture.data)
    .resize(MAX_EDGE, MAX_EDGE, { fit: "inside", withoutEnlargement: true })
    .toColourspace("srgb")
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const { width, height } = info;
  const paper = await paperBelow(data, width, height);
  const lightAt = (place: number, channel: number) =>
    Math.min(1, (data[3 * place + channel] ?? 0) / Math.max(1, paper[3 * place + channel] ?? 0));
  // Red ink is as bright as its paper, but for the other colours.
  const darkness = Float32Array.from(
    { length: width * height },
    (_, place) => 1 - Math.min(lightAt(place, 0), lightAt(place, 1), lightAt(place, 2)),
  );
  const darkest = darkness.toSorted()[Math.floor((1 - DARKEST) * darkness.length)] ?? 0;
  const cover = darkness.map((one) =>
    Math.min(1, Math.max(0, (one / darkest - LIGHTEST) / (FULL - LIGHTEST))),
  );
  const area = darkest > LEAST_DARKNESS && writingIn(cover, width, height);
  if (!area)
    throw refusal(
      "NO_INK",
      `Nothing was written. ${name} shows no ink on light paper. Cut out the signature first, or leave "ink" out: the picture then stands there as it is.`,
    );
  const pixels = Buffer.alloc(4 * area.width * area.height);
  for (let at = 0; at < pixels.length / 4; at += 1) {
    const place = (area.top + Math.floor(at / area.width)) * width + area.left + (at % area.width);
    const own = cover[place] ?? 0;
    if (!own) continue;
    // On white it looks as it did on its paper.
    for (const channel of [0, 1, 2])
      pixels[4 * at + channel] = Math.round(255 * Math.max(0, 1 - (1 - lightAt(place, channel)) / own));
    pixels[4 * at + 3] = Math.round(255 * own);
  }
  const ink = sharp()(pixels, { raw: { width: area.width, height: area.height, channels: 4 } });
  return {
    type: "png",
    data: await ink.png().toBuffer(),
    width: (picture.width * area.width) / width,
    height: (picture.height * area.height) / height,
    isInk: true,
  };
}

/** The colours that the paper would have at each place without the ink. */
async function paperBelow(data: Buffer, width: number, height: number): Promise<Buffer> {
  const side = Math.ceil(Math.max(width, height) / PARTS);
  const [columns, rows] = [Math.ceil(width / side), Math.ceil(height / side)];
  const shadeOf = (column: number, row: number, channel: number) => {
    const shades: number[] = [];
    for (let y = row * side; y < Math.min(height, (row + 1) * side); y += 2)
      for (let x = column * side; x < Math.min(width, (column + 1) * side); x += 2)
        shades.push(data[3 * (y * width + x) + channel] ?? 0);
    const shade = shades.sort((one, other) => one - other)[Math.floor(BRIGHTEST * shades.length)] ?? 0;
    return Math.max(DARKEST_PAPER, shade);
  };
  const parts = Array.from({ length: columns * rows }, (_, part) =>
    [0, 1, 2].map((channel) => shadeOf(part % columns, Math.floor(part / columns), channel)),
  );
  const paper = Uint8Array.from(withoutSolidInk(parts, columns).flat());
  return await sharp()(paper, { raw: { width: columns, height: rows, channels: 3 } })
    .resize(width, height, { fit: "fill", kernel: "cubic" })
    .raw()
    .toBuffer();
}

/** Ink fills whole parts in the star of a seal or below a broad pen. They get the colours of the paper around them. */
function withoutSolidInk(parts: readonly Colour[], columns: number): readonly Colour[] {
  const ink = new Set(solidInk(new Map(parts.entries()), columns, parts.length));
  const paper = [...parts.entries()].filter(([part]) => !ink.has(part));
  return parts.map((own, part) => {
    if (!ink.has(part)) return own;
    // The nearest count for most, since the light changes across a photo.
    const weights = paper.map(([other]) => {
      const across = (other % columns) - (part % columns);
      const down = Math.floor(other / columns) - Math.floor(part / columns);
      return (across ** 2 + down ** 2) ** -2;
    });
    const all = weights.reduce((sum, weight) => sum + weight, 0);
    return own.map((_, channel) =>
      paper.reduce((sum, [, colour], at) => sum + ((weights[at] ?? 0) / all) * (colour[channel] ?? 0), 0),
    );
  });
}

/** Parts that look unlike the light ones. They may also be another ground, as a deep shadow is, with ink of its own. */
function solidInk(parts: ReadonlyMap<number, Colour>, columns: number, count: number): number[] {
  const paper = lightOneOf(parts);
  const others = new Map(
    [...parts].filter(([, colour]) => {
      const [least, most] = sharesOf(colour, paper);
      return least < DEEPEST_SHADOW || least < SAME_COLOUR * Math.min(1, most);
    }),
  );
  const corners = [0, columns - 1, count - columns, count - 1];
  return groupsOf(others, columns).flatMap((group) => {
    const own = new Map([...others].filter(([part]) => group.includes(part)));
    const [least, most] = sharesOf(lightOneOf(own), paper);
    const isLight = least > DARKEST_SHEET;
    // A deep shadow reaches into a corner of the picture. So does a table, which is no writing for that.
    const isGround = corners.some((corner) => own.has(corner))
      ? isLight || least > SAME_COLOUR * most
      : isLight && group.length > LEAST_SHEET * count;
    return isGround ? solidInk(own, columns, count) : group;
  });
}

function lightOneOf(parts: ReadonlyMap<number, Colour>): Colour {
  const lightOf = (colour: Colour) => colour.reduce((sum, shade) => sum + shade, 0);
  const sorted = [...parts.values()].sort((one, other) => lightOf(one) - lightOf(other));
  return sorted[Math.floor(SURE_PAPER * sorted.length)] ?? [];
}

/** Of the channel in which it has the least of the paper's light, and of that with the most. */
function sharesOf(colour: Colour, paper: Colour): [least: number, most: number] {
  const shares = colour.map((shade, channel) => shade / (paper[channel] ?? 1));
  return [Math.min(...shares), Math.max(...shares)];
}

/** Where the writing stands, if there is some. Takes away specks, and what reaches into the picture beside it. */
function writingIn(cover: Float32Array, width: number, height: number): Area | null {
  const side = Math.max(2, Math.round(GAP * Math.max(width, height)));
  const columns = Math.ceil(width / side);
  const cellOf = (place: number) =>
    Math.floor(Math.floor(place / width) / side) * columns + Math.floor((place % width) / side);
  const cells = new Map<number, number>();
  const atRim = new Map<number, number>();
  for (const [place, own] of cover.entries()) {
    if (own < 0.5) continue;
    const [x, y, cell] = [place % width, Math.floor(place / width), cellOf(place)];
    cells.set(cell, (cells.get(cell) ?? 0) + own);
    if (x === 0 || y === 0 || x === width - 1 || y === height - 1)
      atRim.set(cell, (atRim.get(cell) ?? 0) + 1);
  }
  const inkOf = (group: readonly number[], ink = cells) =>
    group.reduce((sum, cell) => sum + (ink.get(cell) ?? 0), 0);
  const isSolid = (group: readonly number[]) => {
    const [from, to] = boundsOf(group, columns);
    const room = (to.row - from.row + 1) * (to.column - from.column + 1) * side ** 2;
    return inkOf(group) > MOST_OF_ROOM * room;
  };
  // Wherever the edge of the paper runs, the table beside it fills one.
  const corners = [0, width - 1, width * (height - 1), width * height - 1].map(cellOf);
  const writing = groupsOf(cells, columns).filter(
    (group) =>
      !corners.some((corner) => group.includes(corner)) &&
      (inkOf(group, atRim) < MOST_AT_RIM * 2 * (width + height) || !isSolid(group)),
  );
  const most = Math.max(...writing.map((group) => inkOf(group)));
  const large = writing.filter((group) => inkOf(group) > SPECK * most).flat();
  const [from, to] = boundsOf(large, columns);
  const near = NEAR * (to.row - from.row + 1);
  const kept = new Set(
    writing.flat().filter((cell) => {
      const [row, column] = [Math.floor(cell / columns), cell % columns];
      const isBeside = column >= from.column - near && column <= to.column + near;
      return isBeside && row >= from.row - near && row <= to.row + near;
    }),
  );
  if (!kept.size || inkOf([...kept]) > MOST_INK * cover.length) return null;
  let [left, top, right, bottom] = [width, height, 0, 0];
  for (const [place, own] of cover.entries()) {
    if (!own) continue;
    if (!kept.has(cellOf(place))) {
      cover[place] = 0;
      continue;
    }
    const [x, y] = [place % width, Math.floor(place / width)];
    [left, top] = [Math.min(left, x), Math.min(top, y)];
    [right, bottom] = [Math.max(right, x + 1), Math.max(bottom, y + 1)];
  }
  return { left, top, width: right - left, height: bottom - top };
}

function boundsOf(cells: readonly number[], columns: number) {
  const rows = cells.map((cell) => Math.floor(cell / columns));
  const places = cells.map((cell) => cell % columns);
  return [Math.min, Math.max].map((end) => ({ row: end(...rows), column: end(...places) })) as [Cell, Cell];
}

/** Those that touch each other. */
function groupsOf(cells: ReadonlyMap<number, unknown>, columns: number): number[][] {
  const left = new Set(cells.keys());
  const groups: number[][] = [];
  for (const first of left) {
    const group = [first];
    left.delete(first);
    for (const cell of group)
      for (const row of [-columns, 0, columns])
        for (const column of [-1, 0, 1]) {
          const next = cell + row + column;
          const isBeside = Math.abs((next % columns) - (cell % columns)) < 2;
          if (isBeside && left.delete(next)) group.push(next);
        }
    groups.push(group);
  }
  return groups;
}
