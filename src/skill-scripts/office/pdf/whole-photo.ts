/* A JPEG stands in a PDF as it is: with all its pixels, and in its own colours, which a printer may need. So does a page of a scan. */
import { readFile } from "node:fs/promises";
import { deflateSync } from "node:zlib";
import {
  concatTransformationMatrix,
  drawObject,
  type PDFPage,
  popGraphicsState,
  pushGraphicsState,
} from "pdf-lib";
import type { ScanPage } from "../../../shared/scan-pages/index.ts";
import { sharp } from "../picture.ts";

export interface WholePhoto {
  /** A JPEG without what stands beside the picture, such as where it was taken. Where a dot has one bit, those are deflated. */
  readonly packed: Buffer;
  readonly bits: 1 | 8;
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
/** Of scans. All others become those of a screen. */
const OWN_COLOURS: Readonly<Record<string, string>> = { cmyk: "cmyk", "b-w": "b-w", grey16: "b-w" };
/** Its small letters stay clear. */
const SCAN_QUALITY = 90;
/** As a profile names them. */
const PROFILED: Readonly<Record<number, string>> = { 1: "GRAY", 3: "RGB " };

/** Null for any other picture, and for a damaged one. */
export async function wholePhoto(file: string): Promise<WholePhoto | null> {
  return /\.jpe?g$/i.test(file) ? await wholeJpeg(await readFile(file)) : null;
}

async function wholeJpeg(content: Buffer): Promise<WholePhoto | null> {
  const parts = partsOf(content);
  const about = await sharp()(content)
    .metadata()
    .catch(() => null);
  const channels = about?.channels;
  const packed = withoutNotes(content);
  if (!packed || !parts?.some(({ marker }) => FRAMES.includes(marker)) || !about) return null;
  if (channels !== 1 && channels !== 3 && channels !== 4) return null;
  const isProfiled = about.icc?.toString("latin1", 16, 20) === PROFILED[channels];
  return {
    ...{ packed, bits: 8 },
    stored: { width: about.width, height: about.height },
    ...about.autoOrient,
    orientation: about.orientation ?? 1,
    channels,
    // Inks are printed as they are given.
    profile: isProfiled ? about.icc : undefined,
    isInverted: channels === 4 && parts.some(({ marker }) => marker === ADOBE),
  };
}

/** Null for one that can't be read. Of a long scan, only this page is unpacked. */
export async function wholePageOfScan(file: string, scanned: ScanPage): Promise<WholePhoto | null> {
  const { page, stored, width, height, orientation, isBlackAndWhite } = scanned;
  const shown = { stored, width, height, orientation };
  const image = sharp()(file, { page, unlimited: true });
  try {
    if (isBlackAndWhite) {
      const dots = await image.toColourspace("b-w").raw().toBuffer();
      const packed = deflateSync(bitsOf(dots, stored.width));
      return { ...{ packed, bits: 1 }, ...shown, channels: 1, profile: undefined, isInverted: false };
    }
    const { space = "srgb", hasAlpha } = await image.metadata();
    const own = OWN_COLOURS[space];
    const inOwn = own ? image.pipelineColourspace(own).toColourspace(own) : image;
    const onPaper = hasAlpha ? inOwn.flatten({ background: "white" }) : inOwn;
    const photo = await wholeJpeg(await onPaper.keepIccProfile().jpeg({ quality: SCAN_QUALITY }).toBuffer());
    return photo && { ...photo, ...shown };
  } catch {
    return null;
  }
}

/** Each row begins with a new byte. */
function bitsOf(dots: Uint8Array, width: number): Uint8Array {
  const rowBytes = Math.ceil(width / 8);
  const bits = new Uint8Array(rowBytes * (dots.length / width));
  for (let place = 0; place < dots.length; place += 1) {
    if (!dots[place]) continue;
    const column = place % width;
    const byte = rowBytes * Math.floor(place / width) + (column >> 3);
    bits[byte] = (bits[byte] ?? 0) | (128 >> (column & 7));
  }
  return bits;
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
  const { packed, bits, stored, channels, profile, isInverted } = photo;
  const space = SPACES[channels];
  const picture = context.stream(packed, {
    ...{ Type: "XObject", Subtype: "Image", BitsPerComponent: bits },
    Filter: bits === 1 ? "FlateDecode" : "DCTDecode",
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
