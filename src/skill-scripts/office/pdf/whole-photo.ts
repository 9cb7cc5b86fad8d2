/* A JPEG stands in a PDF as it is: with all its pixels, and in its own colours, which a printer may need. */
import { readFile } from "node:fs/promises";
import {
  concatTransformationMatrix,
  drawObject,
  type PDFPage,
  popGraphicsState,
  pushGraphicsState,
} from "pdf-lib";
import { sharp } from "../picture.ts";

export interface WholePhoto {
  /** Without what stands beside the picture, such as where it was taken. */
  readonly jpeg: Buffer;
  /** Of its rows and columns, which may lie on their side. */
  readonly stored: { readonly width: number; readonly height: number };
  /** As it is shown. */
  readonly width: number;
  readonly height: number;
  readonly orientation: number;
  readonly channels: 1 | 3 | 4;
  readonly profile: Buffer | undefined;
  readonly isInverted: boolean;
}

const [SCAN, END, JFIF, ADOBE, COMMENT] = [0xda, 0xd9, 0xe0, 0xee, 0xfe];
/** Plain, and in several steps. Not every program shows the others in a PDF. */
const FRAMES = [0xc0, 0xc2];
const SPACES = { 1: "DeviceGray", 3: "DeviceRGB", 4: "DeviceCMYK" } as const;
/** As a profile names them. */
const PROFILED: Readonly<Record<number, string>> = { 1: "GRAY", 3: "RGB " };

/** Null for any other picture, and for a damaged one. */
export async function wholePhoto(file: string): Promise<WholePhoto | null> {
  if (!/\.jpe?g$/i.test(file)) return null;
  const content = await readFile(file);
  const parts = partsOf(content);
  const about = await sharp()(content)
    .metadata()
    .catch(() => null);
  const channels = about?.channels;
  const jpeg = withoutNotes(content);
  if (!jpeg || !parts?.some(({ marker }) => FRAMES.includes(marker)) || !about) return null;
  if (channels !== 1 && channels !== 3 && channels !== 4) return null;
  const isProfiled = about.icc?.toString("latin1", 16, 20) === PROFILED[channels];
  return {
    jpeg,
    stored: { width: about.width, height: about.height },
    ...about.autoOrient,
    orientation: about.orientation ?? 1,
    channels,
    // Inks are printed as they are given.
    profile: isProfiled ? about.icc : undefined,
    isInverted: channels === 4 && parts.some(({ marker }) => marker === ADOBE),
  };
}

const isNote = (marker: number) =>
  marker === COMMENT || (marker >> 4 === JFIF >> 4 && marker !== JFIF && marker !== ADOBE);

/**
 * A JPEG without what stands beside its picture, such as where it was taken. Null for a damaged one. With `orientation` it still tells how
 * it was held and which colours are meant, for programs that show it by that.
 */
export function withoutNotes(content: Buffer, orientation = 0): Buffer | null {
  const parts = partsOf(content)?.flatMap(({ marker, part }) => {
    if (!isNote(marker)) return part;
    const kind = part.toString("latin1", 4, 15);
    if (orientation > 0 && kind === "ICC_PROFILE") return part;
    return orientation > 1 && kind.startsWith("Exif") ? heldAs(orientation) : [];
  });
  return parts ? Buffer.concat([content.subarray(0, 2), ...parts]) : null;
}

/** As a camera notes it, and nothing else. */
const heldAs = (orientation: number) =>
  Buffer.from(`ffe100224578696600004d4d002a0000000800010112000300000001000${orientation}000000000000`, "hex");

/** Up to the end of the picture, behind which a phone may put a film. Null without an end. */
function partsOf(content: Buffer): { readonly marker: number; readonly part: Buffer }[] | null {
  const parts: { marker: number; part: Buffer }[] = [];
  let start = 2;
  while (start + 1 < content.length && content[start] === 0xff) {
    const marker = content[start + 1] ?? 0;
    if (marker === END) return [...parts, { marker, part: content.subarray(start, start + 2) }];
    if (start + 4 > content.length) return null;
    let end = start + 2 + content.readUInt16BE(start + 2);
    if (marker === SCAN) end = endOfScan(content, end);
    parts.push({ marker, part: content.subarray(start, end) });
    start = end;
  }
  return null;
}

/** Within a scan, a zero stands behind each 255 that begins no part, and marks from 208 to 215 only count its rows. */
function endOfScan(content: Buffer, start: number): number {
  let end = content.indexOf(0xff, start);
  const goesOn = (next = 0) => next === 0 || next === 0xff || (next >= 0xd0 && next <= 0xd7);
  while (end >= 0 && goesOn(content[end + 1])) end = content.indexOf(0xff, end + 1);
  return end < 0 ? content.length : end;
}

interface Box {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export function drawWhole(page: PDFPage, photo: WholePhoto, box: Box): void {
  const { context } = page.doc;
  const { jpeg, stored, channels, profile, isInverted } = photo;
  const space = SPACES[channels];
  const picture = context.stream(jpeg, {
    ...{ Type: "XObject", Subtype: "Image", Filter: "DCTDecode", BitsPerComponent: 8 },
    ...{ Width: stored.width, Height: stored.height },
    ColorSpace: profile
      ? ["ICCBased", context.register(context.flateStream(profile, { N: channels, Alternate: space }))]
      : space,
    ...(isInverted && { Decode: [1, 0, 1, 0, 1, 0, 1, 0] }),
  });
  const name = page.node.newXObject("Photo", context.register(picture));
  page.pushOperators(
    pushGraphicsState(),
    concatTransformationMatrix(...upright(photo.orientation, box)),
    drawObject(name),
    popGraphicsState(),
  );
}

type Matrix = [a: number, b: number, c: number, d: number, e: number, f: number];

/** A camera notes how it was held, and a PDF knows nothing of that. */
function upright(orientation: number, { x, y, width, height }: Box): Matrix {
  const [right, top] = [x + width, y + height];
  const turned: Readonly<Record<number, Matrix>> = {
    2: [-width, 0, 0, height, right, y],
    3: [-width, 0, 0, -height, right, top],
    4: [width, 0, 0, -height, x, top],
    5: [0, -height, -width, 0, right, top],
    6: [0, -height, width, 0, x, top],
    7: [0, height, width, 0, x, y],
    8: [0, height, -width, 0, right, y],
  };
  return turned[orientation] ?? [width, 0, 0, height, x, y];
}
