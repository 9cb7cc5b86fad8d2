import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import path from "node:path";
import { promisify } from "node:util";
import type { OutputInfo } from "sharp";
import { pagesOfScan, type ScanPage, sizeWithin } from "../../shared/scan-pages/index.ts";
import { decodePercents } from "../../shared/values/index.ts";
import { errorText } from "../base/index.ts";
import { refusal } from "./office-call.ts";
import { shortList } from "./short-list.ts";
import { drawableSvg } from "./svg-words.ts";
import { turnOf } from "./upright.ts";

/** Enough to print one across a page. A light one, as a chart in a few colours is, keeps all that it has. */
const MAX_EDGE_PIXELS = 2400;
const LIGHT_BYTES = 1024 * 1024;
const MAX_EDGE_OF_LIGHT = 10_000;
const MAX_JPEG_BYTES = 64 * 1024 * 1024;
/** Drawn larger than it is shown, so that its lines stay sharp on paper. */
const SVG_SCALE = 192 / 72;
const SCREEN_DPI = 96;
/** One of this size says how large the picture is to be, as a story for a phone does. */
const PICTURE_EDGE_PIXELS = 1000;
/** Of a drawing that says how large it is on paper. */
const PRINT_DPI = 300;
const MEASURED = /<svg\b[^>]*\swidth\s*=\s*["'][\d.]+\s*(?:mm|cm|in|pt)["']/;
const TEXT_DPI = 288;
// Of a picture that is looked at for its paper.
const SMALL_EDGE = 100;
const TILES = 10;
const DARKEST_PAPER = 128;
const GRAIN = 1.03;
const LIGHT_INK = 0.75;
const FORMATS = "It must be a PNG, JPEG, SVG, WebP, GIF, TIFF, AVIF or HEIC.";
const MOST_TOLD = 20;
/** Of a signature or a seal. A portrait leaves less of its ground. */
const LEAST_PAPER = 2 / 3;

/** Loaded for the first picture, and by `require`, which alone looks in `NODE_PATH`. */
export const sharp = (): typeof import("sharp").default => createRequire(import.meta.url)("sharp");

export const COLOURS_OF_SCREEN = "colours of a screen (RGB), of those for a printer (CMYK)";

const FIRST_PAGE_ALONE = (pages: number) =>
  `only the first of its ${pages} pages; render_document.cjs makes a picture of each`;

const TURNED_UPRIGHT = "turned, so that its words stand upright";

export interface Picture {
  readonly type: "png" | "jpg";
  readonly data: Buffer;
  /** As it is shown at its own size. */
  readonly width: number;
  readonly height: number;
  /** Where it lost pixels or colours, what it has and had, and whether it was turned. */
  readonly changed?: string;
  /** Of a scan or fax with so many pages, it is the first alone. */
  readonly isFirstOf?: number;
  /** The text gives its width. */
  readonly isSized?: boolean;
  /** Ink on paper: what it is laid on shows through. */
  readonly isInk?: boolean;
}

/** It lies beside `source`, or in `cwd`. */
export function fileOfPicture(name: string, source: string, cwd: string): string {
  const file = [name, decodePercents(name)]
    .flatMap((each) => [path.dirname(source), cwd].map((folder) => path.resolve(folder, each)))
    .find(existsSync);
  if (!file) throw refusal("NOT_FOUND", `There is no picture ${name}. It must be a file on this machine.`);
  return file;
}

/**
 * Any picture, an SVG too, in a format that all office programs show. One that is to fill a page gets `inches` of its longer side: a
 * drawing has sharp letters there, and a photo keeps its pixels.
 */
export async function loadPicture(name: string, source: string, cwd: string, inches = 0): Promise<Picture> {
  const file = fileOfPicture(name, source, cwd);
  const isFromPhone = /\.hei[cf]$/i.test(file);
  const type = isFromPhone || /\.jpe?g$/i.test(file) ? "jpg" : "png";
  const isSvg = /\.svg$/i.test(file);
  const unreadable = () => {
    throw refusal("WRONG_FORMAT", `${file} cannot be read as a picture. ${FORMATS}`);
  };
  if (isSvg) {
    const isMeasured = await saysItsSizeOnPaper(file);
    if (inches) {
      const { width, height } = await sharp()(drawableSvg(file), { unlimited: true })
        .metadata()
        .catch(unreadable);
      const edge = Math.min(MAX_EDGE_OF_LIGHT, Math.round(inches * PRINT_DPI));
      const growth = edge / Math.max(width, height);
      const density = 72 * (isMeasured ? Math.sqrt(growth) : growth);
      const { data, info } = await packed(drawableSvg(file), type, edge, density).catch(unreadable);
      return { type, data, width: info.width, height: info.height };
    }
    const density = isMeasured ? densityForPaper(PRINT_DPI) : undefined;
    const { data, info } = await packed(drawableSvg(file), type, MAX_EDGE_PIXELS, density).catch(unreadable);
    const scale = isMeasured ? PRINT_DPI / SCREEN_DPI : SVG_SCALE;
    return { type, data, width: info.width / scale, height: info.height / scale };
  }
  // The page that it fills is turned itself. What is no photo may have such words by intention, as a chart does.
  const turning = type === "jpg" && !inches ? turnOf(file) : 0;
  const stored = isFromPhone ? await jpegOfPhonePhoto(file) : await readFile(file);
  const scanned = pagesOfScan(stored);
  const content = scanned[0] ? await firstPageOf(stored, scanned[0]).catch(unreadable) : stored;
  const { autoOrient, density = 0, space } = await sharp()(content).metadata().catch(unreadable);
  const turn = await turning;
  const { width, height } = turn % 180 ? { width: autoOrient.height, height: autoOrient.width } : autoOrient;
  const most = inches ? MAX_EDGE_OF_LIGHT : undefined;
  const { data, info } = await packed(content, type, most, undefined, turn).catch(unreadable);
  const changes = [
    ...(scanned.length > 1 ? [FIRST_PAGE_ALONE(scanned.length)] : []),
    ...(Math.max(width, height) > Math.max(info.width, info.height)
      ? [`${info.width} × ${info.height} pixels, of ${width} × ${height}`]
      : []),
    ...(space === "cmyk" ? [COLOURS_OF_SCREEN] : []),
    ...(turn ? [TURNED_UPRIGHT] : []),
  ];
  // A figure for print says how large it is. What has no more than a screen was seldom measured.
  const shown = density > SCREEN_DPI ? SCREEN_DPI / density : info.width / width;
  return {
    type,
    data,
    width: width * shown,
    height: height * shown,
    ...(changes.length > 0 && { changed: changes.join("; ") }),
    ...(scanned.length > 1 && { isFirstOf: scanned.length }),
  };
}

/** By itself, and with square dots. */
async function firstPageOf(scan: Buffer, first: ScanPage): Promise<Buffer> {
  const { page, stored, width, height, dotsPerInch } = first;
  const hasSquareDots = width * height === stored.width * stored.height;
  if (page === 0 && hasSquareDots) return scan;
  return await sharp()(scan, { page, unlimited: true })
    .autoOrient()
    .resize(sizeWithin(first, MAX_EDGE_OF_LIGHT))
    .withMetadata(dotsPerInch > 0 ? { density: dotsPerInch } : {})
    .png()
    .toBuffer();
}

/** What the agent must know of those that lost pixels or colours, or were turned. */
export function toldChanges(
  pictures: readonly (readonly [name: string, picture: Pick<Picture, "changed">])[],
) {
  const told = pictures.flatMap(([name, { changed }]) => (changed ? `${name}: ${changed}` : []));
  return told.length > 0 && { picturesChanged: shortList([...new Set(told)], MOST_TOLD) };
}

function packed(
  readable: string | Uint8Array,
  type: Picture["type"],
  most = readable.length > LIGHT_BYTES ? MAX_EDGE_PIXELS : MAX_EDGE_OF_LIGHT,
  density = 72 * SVG_SCALE,
  turn = 0,
) {
  // A drawing may hold a whole photo.
  return sharp()(readable, { density, unlimited: true })
    .autoOrient()
    .rotate(turn)
    .resize(most, most, { fit: "inside", withoutEnlargement: true })
    .toFormat(type === "jpg" ? "jpeg" : "png")
    .toBuffer({ resolveWithObject: true });
}

const saysItsSizeOnPaper = async (file: string) => MEASURED.test(await readFile(file, "utf8"));

/** In points, of a drawing that says it. */
export async function sizeOnPaper(file: string): Promise<[short: number, long: number] | null> {
  if (!/\.svg$/i.test(file) || !(await saysItsSizeOnPaper(file))) return null;
  const { width, height } = await sharp()(drawableSvg(file), { unlimited: true }).metadata();
  return [Math.min(width, height), Math.max(width, height)];
}

/** The library counts it twice where a drawing is measured in millimetres. */
const densityForPaper = (dpi: number) => Math.sqrt(72 * dpi);

/** An SVG as a PNG of its own. */
export async function pngOfSvg(file: string, dpi?: number): Promise<{ data: Buffer; info: OutputInfo }> {
  const readable = drawableSvg(file);
  const isMeasured = await saysItsSizeOnPaper(file);
  if (dpi && !isMeasured)
    throw refusal("USAGE", `For --dpi, ${file} must say how wide it is on paper, as in width="85mm".`);
  try {
    const { width, height } = await sharp()(readable, { unlimited: true }).metadata();
    if (isMeasured) {
      const onPaper = dpi ?? PRINT_DPI;
      return await sharp()(readable, { density: densityForPaper(onPaper), unlimited: true })
        .withMetadata({ density: onPaper })
        .png()
        .toBuffer({ resolveWithObject: true });
    }
    const isSmall = Math.max(width, height) < PICTURE_EDGE_PIXELS;
    const density = isSmall ? 72 * SVG_SCALE : 72;
    return await sharp()(readable, { density, unlimited: true }).png().toBuffer({ resolveWithObject: true });
  } catch (error) {
    throw refusal("WRONG_FORMAT", `${file} cannot be drawn: ${errorText(error)}`);
  }
}

/** Whether the new one was made of the old one, which is packed anew on its way. */
export async function isSamePicture(old: Uint8Array, fresh: Uint8Array): Promise<boolean> {
  if (Buffer.compare(old, fresh) === 0) return true;
  const isJpeg = fresh[0] === 0xff;
  const again = await packed(old, isJpeg ? "jpg" : "png").catch(() => null);
  return again !== null && Buffer.compare(again.data, fresh) === 0;
}

/** Such as a white logo without a ground of its own, which paper would hide. */
export async function isForDarkGround({ data }: Picture): Promise<boolean> {
  if ((await sharp()(data).stats()).isOpaque) return false;
  const [onBlack = 0, onWhite = 0] = await Promise.all(
    ["black", "white"].map(async (background) => {
      const laid = await sharp()(data).flatten({ background }).toColourspace("b-w").png().toBuffer();
      return (await sharp()(laid).stats()).channels[0]?.mean ?? 0;
    }),
  );
  const covered = 255 - (onWhite - onBlack);
  return onBlack > LIGHT_INK * covered;
}

/** A scanned signature or seal with its paper as white as can be. Any other picture stays as it is. */
export async function withWhitePaper(picture: Picture): Promise<Picture> {
  const { data, type } = picture;
  if (!(await sharp()(data).stats()).isOpaque) return picture;
  const small = await sharp()(data)
    .toColourspace("srgb")
    .removeAlpha()
    .resize(SMALL_EDGE, SMALL_EDGE, { fit: "fill" })
    .raw()
    .toBuffer();
  const tileOf = (place: number) =>
    TILES * Math.floor((place / SMALL_EDGE ** 2) * TILES) +
    Math.floor(((place % SMALL_EDGE) / SMALL_EDGE) * TILES);
  const isAtRim = (tile: number) =>
    [tile % TILES, Math.floor(tile / TILES)].some((at) => at === 0 || at === TILES - 1);
  const rim = [...Array(TILES ** 2).keys()].filter(isAtRim);
  const papers = [0, 1, 2].map((channel) => {
    const all = [...small].filter((_, index) => index % 3 === channel);
    // Neither a pen that leaves the picture nor the ring of a seal fills half a tile. A photo is darker in one corner.
    const shades = rim.map((tile) => {
      const own = all.filter((_, place) => tileOf(place) === tile).sort((one, other) => one - other);
      return own[own.length / 2] ?? 0;
    });
    const paper = Math.min(...shades);
    return all.filter((shade) => GRAIN * shade >= paper).length > LEAST_PAPER * all.length ? paper : 0;
  });
  if (Math.min(...papers) < DARKEST_PAPER) return picture;
  const white = sharp()(data)
    .toColourspace("srgb")
    .removeAlpha()
    .linear(
      papers.map((paper) => (GRAIN * 255) / paper),
      [0, 0, 0],
    );
  return { ...picture, data: await white.toFormat(type === "jpg" ? "jpeg" : "png").toBuffer(), isInk: true };
}

/** The library that reads all other pictures does not know it. */
async function jpegOfPhonePhoto(file: string): Promise<Buffer> {
  const { TOVIX_EXTRACT_SCRIPT: script = "" } = process.env;
  const options = { encoding: "buffer", maxBuffer: MAX_JPEG_BYTES, windowsHide: true } as const;
  const converted = await promisify(execFile)(process.execPath, [script, "--jpeg", file], options).catch(
    () => {
      throw refusal("DAMAGED", `${file} cannot be read as a photo.`);
    },
  );
  return converted.stdout;
}

/** What the agent is told where such pictures are all that a PDF has of them. */
export const TEXT_AS_PICTURE =
  "Arabic texts stand in this PDF as pictures. Whoever reads its text finds nothing in their places, which are not empty: look at the page itself.";

/**
 * A text in any script, also one whose letters join. `size` is in points, and the colour is as in `B5524B`. Lines end only where
 * they would be wider than `width`.
 */
export async function pictureOfText(
  text: string,
  size: number,
  colour: string,
  width?: number,
): Promise<Picture> {
  const escaped = text.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`);
  const { data, info } = await sharp()({
    text: {
      text: `<span foreground="#${colour}">${escaped}</span>`,
      font: `Sans ${size}`,
      dpi: TEXT_DPI,
      rgba: true,
      ...(width && { width: Math.floor((width * TEXT_DPI) / 72) }),
    },
  })
    .png()
    .toBuffer({ resolveWithObject: true });
  const scale = TEXT_DPI / 72;
  return { type: "png", data, width: info.width / scale, height: info.height / scale };
}

/** The largest size inside a box that keeps the picture's proportions. */
export function fitInto(
  { width, height }: Pick<Picture, "width" | "height">,
  boxWidth: number,
  boxHeight: number,
) {
  const scale = Math.min(boxWidth / width, boxHeight / height);
  return { width: width * scale, height: height * scale };
}
