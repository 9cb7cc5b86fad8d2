import { createRequire } from "node:module";
import { decodePDFRawStream, PDFArray, type PDFDict, PDFName, PDFNumber, PDFRawStream } from "pdf-lib";
import type { OfficeCall } from "../office-call.ts";
import { loadPdf } from "./existing-pdf.ts";

/** Of an A4 page at 150 dots an inch. */
const MAX_EDGE_PIXELS = 1754;
const JPEG_QUALITY = 70;
const LEAST_BYTES = 30_000;

/** Pictures take up most of a large file. They become as fine as a screen or an office printer shows them. */
export async function shrink(call: OfficeCall) {
  const { pdf } = await loadPdf(call.input(".pdf"), call.env);
  let picturesReduced = 0;
  for (const [reference, object] of pdf.context.enumerateIndirectObjects()) {
    if (!(object instanceof PDFRawStream) || object.contents.length < LEAST_BYTES) continue;
    const smaller = await smallerPicture(object);
    if (!smaller || smaller.data.length >= object.contents.length) continue;
    const dict = object.dict.clone(pdf.context);
    dict.set(PDFName.of("Filter"), PDFName.of("DCTDecode"));
    dict.set(PDFName.of("Width"), PDFNumber.of(smaller.info.width));
    dict.set(PDFName.of("Height"), PDFNumber.of(smaller.info.height));
    pdf.context.assign(reference, PDFRawStream.of(dict, smaller.data));
    picturesReduced += 1;
  }
  return { pdf, picturesReduced };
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
async function smallerPicture({ dict, contents }: PDFRawStream) {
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
    .resize(MAX_EDGE_PIXELS, MAX_EDGE_PIXELS, limits)
    .toColourspace(channels === 1 ? "b-w" : "srgb")
    .jpeg({ quality: JPEG_QUALITY })
    .toBuffer({ resolveWithObject: true });
}
