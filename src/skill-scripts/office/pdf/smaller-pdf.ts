import { createRequire } from "node:module";
import { decodePDFRawStream, PDFArray, type PDFDict, PDFName, PDFNumber, PDFRawStream } from "pdf-lib";
import { type OfficeCall, refusal } from "../office-call.ts";
import { loadPdf } from "./existing-pdf.ts";

/**
 * The longer side of each picture in pixels, and how well a JPEG keeps it. The first is an A4 page at 150 dots an inch, and below
 * the last nobody could read its letters.
 */
const SIZES = [
  [1754, 70],
  [1400, 60],
  [1150, 50],
  [950, 40],
] as const;
const LEAST_BYTES = 30_000;
const UNITS: Readonly<Record<string, number>> = { K: 1e3, M: 1e6 };

const COARSER =
  "To get that small, its pictures have become coarser than a screen shows them. Look whether small letters can still be read.";
const STILL_LARGER =
  "It is larger than that, since smaller pictures could not be read any more. Tell the user, who may send it in parts or without some pages.";

/**
 * Pictures take up most of a large file. They become as fine as a screen or an office printer shows them, or as coarse as it takes
 * for the wanted size.
 */
export async function shrink(call: OfficeCall) {
  const { pdf } = await loadPdf(call.input(".pdf"), call.env);
  const most = bytesIn(call.options.below);
  const pictures = pdf.context
    .enumerateIndirectObjects()
    .flatMap(([reference, object]) =>
      object instanceof PDFRawStream && object.contents.length >= LEAST_BYTES
        ? [[reference, object] as const]
        : [],
    );
  let [picturesReduced, note] = [0, ""];
  for (const [edge, quality] of SIZES) {
    picturesReduced = 0;
    for (const [reference, object] of pictures) {
      const smaller = await smallerPicture(object, edge, quality);
      if (!smaller || smaller.data.length >= object.contents.length) continue;
      const dict = object.dict.clone(pdf.context);
      dict.set(PDFName.of("Filter"), PDFName.of("DCTDecode"));
      dict.set(PDFName.of("Width"), PDFNumber.of(smaller.info.width));
      dict.set(PDFName.of("Height"), PDFNumber.of(smaller.info.height));
      pdf.context.assign(reference, PDFRawStream.of(dict, smaller.data));
      picturesReduced += 1;
    }
    if (!most || (await pdf.save({ updateFieldAppearances: false })).length <= most)
      return { pdf, picturesReduced, ...(note && { note }) };
    note = COARSER;
  }
  return { pdf, picturesReduced, note: STILL_LARGER };
}

/** Of "500K" or "2MB". Offices count a thousand bytes or a few more. */
function bytesIn(size: string | undefined): number | undefined {
  if (size === undefined) return undefined;
  const [, figure, unit = ""] = /^(\d+(?:\.\d+)?)([KM]?)B?$/i.exec(size) ?? [];
  if (!Number(figure)) throw refusal("USAGE", "--below takes a size, such as 500K or 2M.");
  return Number(figure) * (UNITS[unit.toUpperCase()] ?? 1);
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
  if (entry("Subtype") !== "/Image" || entry("ImageMask") === "true" || entry("Decode") || entry("Mask"))
    return null;
  // Loaded by `require`, which alone looks in `NODE_PATH`.
  const sharp: typeof import("sharp").default = createRequire(import.meta.url)("sharp");
  const channels = channelsOf(dict);
  const filter = entry("Filter").replace(/^\[ (\S+) \]$/, "$1");
  if (!channels || entry("BitsPerComponent") !== "8") return null;
  const [width, height] = [Number(entry("Width")), Number(entry("Height"))];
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
