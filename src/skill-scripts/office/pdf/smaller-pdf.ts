import { createRequire } from "node:module";
import {
  decodePDFRawStream,
  PDFArray,
  type PDFDict,
  PDFName,
  PDFNumber,
  type PDFPage,
  PDFRawStream,
  type PDFRef,
} from "pdf-lib";
import { type OfficeCall, refusal } from "../office-call.ts";
import { loadPdf } from "./existing-pdf.ts";

/** More than any picture has. */
const ALL_PIXELS = 65_000;
/** For a mail. An A4 page has 150 dots an inch then. */
const USUAL_EDGE = 1754;
/**
 * The longer side of each picture in pixels, and how well a JPEG keeps it. 3508 are an A4 page at 300 dots an inch, and below the
 * last nobody could read its letters.
 */
const SIZES = [
  [ALL_PIXELS, 92],
  [ALL_PIXELS, 85],
  [ALL_PIXELS, 75],
  [8400, 75],
  [7016, 75],
  [5900, 75],
  [4961, 75],
  [4200, 75],
  [3508, 75],
  [3508, 65],
  [2900, 70],
  [2480, 70],
  [2100, 70],
  [USUAL_EDGE, 70],
  [1400, 60],
  [1150, 50],
  [950, 40],
] as const;
const USUAL = SIZES.findIndex(([edge]) => edge === USUAL_EDGE);
const LEAST_BYTES = 30_000;
/** By them the size of a large scan is estimated. */
const MOST_TRIED = 8;
/** As many as the library works on side by side. */
const AT_ONCE = 4;
const UNITS: Readonly<Record<string, number>> = { K: 1e3, M: 1e6 };

const ALL_KEPT = "All pictures keep their pixels.";

const COARSER =
  "To get that small, its pictures have become coarser than a screen shows them. Look whether small letters can still be read.";
const STILL_LARGER =
  "It is larger than that, since smaller pictures could not be read any more. Tell the user, who may send it in parts or without some pages.";

type PictureInPdf = readonly [reference: PDFRef, object: PDFRawStream];

/**
 * Pictures take up most of a large file. They become as fine as a screen or an office printer shows them, or as fine as the wanted
 * size allows.
 */
export async function shrink(call: OfficeCall) {
  const { pdf } = await loadPdf(call.input(".pdf"), call.env);
  const most = bytesIn(call.options.below);
  const bytesNow = async () => (await pdf.save({ updateFieldAppearances: false })).length;
  const pictures = pdf.context
    .enumerateIndirectObjects()
    .flatMap(([reference, object]): PictureInPdf[] =>
      object instanceof PDFRawStream && isLargePicture(object) ? [[reference, object]] : [],
    );
  const tooMany = most ? (await bytesNow()) - most : 0;
  let told = { picturesReduced: 0, resolution: ALL_KEPT };
  if (most && tooMany <= 0) return { pdf, ...told };
  for (const [edge, quality] of SIZES.slice(most ? await finestThatSaves(tooMany, pictures) : USUAL)) {
    const reduced = await smallerOnes(pictures, edge, quality);
    for (const { reference, object, data, info } of reduced) {
      const dict = object.dict.clone(pdf.context);
      dict.set(PDFName.of("Filter"), PDFName.of("DCTDecode"));
      dict.set(PDFName.of("Width"), PDFNumber.of(info.width));
      dict.set(PDFName.of("Height"), PDFNumber.of(info.height));
      pdf.context.assign(reference, PDFRawStream.of(dict, data));
    }
    const hasLostPixels = reduced.some(({ object, info }) => info.width < pixelsOf(object).width);
    told = {
      picturesReduced: reduced.length,
      resolution: hasLostPixels ? whatIsLeft(edge, pdf.getPages()) : ALL_KEPT,
    };
    if (!most || (await bytesNow()) <= most)
      return { pdf, ...told, ...(edge < USUAL_EDGE && { note: COARSER }) };
  }
  return { pdf, ...told, note: STILL_LARGER };
}

function whatIsLeft(edge: number, pages: readonly PDFPage[]): string {
  const longest = Math.max(...pages.flatMap((page) => Object.values(page.getSize())));
  const dpi = Math.floor((edge * 72) / longest);
  return `Pictures that lost pixels keep ${edge} on their longer side, at least ${dpi} dpi where they fill a page.`;
}

/** The place in `SIZES`, by a few of the pictures: a large scan has hundreds. */
async function finestThatSaves(wanted: number, pictures: readonly PictureInPdf[]): Promise<number> {
  const bySize = pictures.toSorted(([, one], [, other]) => other.contents.length - one.contents.length);
  const step = Math.ceil(pictures.length / MOST_TRIED);
  const tried = bySize.filter((_, index) => index % step === 0);
  const bytesOf = (some: readonly PictureInPdf[]) =>
    some.reduce((sum, [, { contents }]) => sum + contents.length, 0);
  const wantedOfThese = (wanted * bytesOf(tried)) / bytesOf(pictures);
  let [from, to] = [0, SIZES.length - 1];
  while (from < to) {
    const middle = Math.floor((from + to) / 2);
    const [edge, quality] = SIZES[middle] ?? SIZES[0];
    const smaller = await smallerOnes(tried, edge, quality);
    const saved = smaller.reduce((sum, { object, data }) => sum + object.contents.length - data.length, 0);
    if (saved >= wantedOfThese) to = middle;
    else from = middle + 1;
  }
  return from;
}

/** Without those that would not get smaller. */
async function smallerOnes(pictures: readonly PictureInPdf[], edge: number, quality: number) {
  const smaller = [];
  for (let index = 0; index < pictures.length; index += AT_ONCE)
    smaller.push(
      ...(await Promise.all(
        pictures.slice(index, index + AT_ONCE).map(async ([reference, object]) => {
          const made = await smallerPicture(object, edge, quality);
          return made && made.data.length < object.contents.length ? [{ reference, object, ...made }] : [];
        }),
      )),
    );
  return smaller.flat();
}

/** Of "500K" or "2MB". Offices count a thousand bytes or a few more. */
function bytesIn(size: string | undefined): number | undefined {
  if (size === undefined) return undefined;
  const [, figure, unit = ""] = /^(\d+(?:\.\d+)?)([KM]?)B?$/i.exec(size) ?? [];
  if (!Number(figure)) throw refusal("USAGE", "--below takes a size, such as 500K or 2M.");
  return Number(figure) * (UNITS[unit.toUpperCase()] ?? 1);
}

const isLargePicture = ({ dict, contents }: PDFRawStream): boolean =>
  contents.length >= LEAST_BYTES && dict.lookup(PDFName.of("Subtype")) === PDFName.of("Image");

function pixelsOf({ dict }: Pick<PDFRawStream, "dict">) {
  const count = (side: string) => Number(String(dict.lookup(PDFName.of(side))));
  return { width: count("Width"), height: count("Height") };
}

/** By the name of its colour space, or by the profile that stands for it. */
function channelsOf(dict: PDFDict): 1 | 3 | null {
  const space = dict.lookup(PDFName.of("ColorSpace"));
  const profile = space instanceof PDFArray && String(space.get(0)) === "/ICCBased" && space.lookup(1);
  const count = profile instanceof PDFRawStream ? String(profile.dict.get(PDFName.of("N"))) : String(space);
  if (["3", "/DeviceRGB"].includes(count)) return 3;
  return ["1", "/DeviceGray"].includes(count) ? 1 : null;
}

/** Null for a picture whose colours another form could change, such as one for print or a mask. */
async function smallerPicture({ dict, contents }: PDFRawStream, edge: number, quality: number) {
  const entry = (name: string) => String(dict.lookup(PDFName.of(name)) ?? "");
  if (entry("ImageMask") === "true" || entry("Decode") || entry("Mask")) return null;
  // Loaded by `require`, which alone looks in `NODE_PATH`.
  const sharp: typeof import("sharp").default = createRequire(import.meta.url)("sharp");
  const channels = channelsOf(dict);
  const filter = entry("Filter").replace(/^\[ (\S+) \]$/, "$1");
  if (!channels || entry("BitsPerComponent") !== "8") return null;
  const { width, height } = pixelsOf({ dict });
  const isPlain = filter === "/FlateDecode" && !entry("DecodeParms");
  if (filter !== "/DCTDecode" && !isPlain) return null;
  const source = isPlain
    ? sharp(decodePDFRawStream(PDFRawStream.of(dict, contents)).decode(), {
        raw: { width, height, channels },
      })
    : sharp(contents);
  if ((await source.metadata()).channels !== channels) return null;
  const limits = { fit: "inside", withoutEnlargement: true } as const;
  return source
    .resize(edge, edge, limits)
    .toColourspace(channels === 1 ? "b-w" : "srgb")
    .jpeg({ quality })
    .toBuffer({ resolveWithObject: true });
}
