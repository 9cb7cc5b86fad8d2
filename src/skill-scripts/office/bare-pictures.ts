/* A picture or film without what cameras and programs have noted in it, such as who took it and where. */
import type { Metadata, Sharp } from "sharp";
import { isFilm, readFilmNotes, readPhotoNotes } from "../../shared/file-makers/index.ts";
import { withoutNotes } from "./pdf/whole-photo.ts";
import { sharp } from "./picture.ts";

const PNG = "\x89PNG\r\n\x1a\n";
/** Texts, what a camera has noted, and when it was saved. */
const NOTES_IN_PNG = ["tEXt", "zTXt", "iTXt", "eXIf", "tIME"];
/** With the place where a drawing was saved. */
const NOTES_IN_SVG =
  /<metadata\b.*?<\/metadata>|\s(?:sodipodi:(?:docname|absref)|inkscape:export-filename)="[^"]*"/gs;
/** Of those that are packed anew, as good as they were. */
const PACKED = {
  jpeg: { quality: 95, chromaSubsampling: "4:4:4" },
  png: {},
  tiff: { compression: "lzw" },
  webp: { lossless: true },
} as const;

const BOXES_WITH_BOXES = ["moov", "trak"];
const NOTES_IN_FILM = ["udta", "meta", "uuid"];

export interface Bare {
  readonly content: Buffer;
  /** Whom it named. */
  readonly makers: readonly string[];
}

/** It looks as before. Null for what nobody here can read, such as a drawing of Windows. */
export async function withoutMakers(content: Buffer): Promise<Bare | null> {
  if (isFilm(content)) return bareFilm(content);
  const about = await sharp()(content)
    .metadata()
    .catch(() => null);
  const bare = about && (await barePicture(content, about).catch(() => null));
  if (!bare) return null;
  const { makers } = readPhotoNotes(about.format === "svg" ? { xmp: content } : about);
  return { content: bare, makers };
}

async function barePicture(content: Buffer, { format, orientation = 1, ...notes }: Metadata) {
  if (format === "jpeg") return withoutNotes(content, orientation);
  if (format === "png") return barePng(content);
  if (format === "svg") return Buffer.from(content.toString().replace(NOTES_IN_SVG, ""));
  return (notes.exif ?? notes.xmp ?? notes.iptc) ? await bareCopy(content) : content;
}

/** Packed anew, in the same format, and changed on the way. Throws for a format that can't be written. */
export async function bareCopy(
  content: Uint8Array,
  change: (image: Sharp) => Sharp = (image) => image,
): Promise<Buffer> {
  const { format, orientation = 1, pages = 1 } = await sharp()(content).metadata();
  const known = Object.entries(PACKED).find(([name]) => name === format);
  if (!known) throw new Error(`No picture can be written as ${format}.`);
  // A scan may have several, and a film of pictures has one for each.
  const image = change(sharp()(content, { pages })).keepIccProfile();
  // Whoever shows it turns it by that.
  const turned = orientation > 1 ? image.withExif({ IFD0: { Orientation: `${orientation}` } }) : image;
  return await turned.toFormat(known[0] as keyof typeof PACKED, known[1]).toBuffer();
}

/** Each part has its length and its name before it, and a checksum behind it. */
function barePng(content: Buffer): Buffer {
  const kept: Buffer[] = [Buffer.from(PNG, "latin1")];
  for (let place = PNG.length; place + 12 <= content.length; ) {
    const end = place + 12 + content.readUInt32BE(place);
    const name = content.toString("latin1", place + 4, place + 8);
    if (!NOTES_IN_PNG.includes(name)) kept.push(content.subarray(place, end));
    if (name === "IEND") break;
    place = end;
  }
  return Buffer.concat(kept);
}

/** A film says at which byte each of its pictures begins, so what is noted becomes empty room of the same length. */
function bareFilm(content: Buffer): Bare {
  const bare = Buffer.from(content);
  const notes: Buffer[] = [];
  const clearIn = (start: number, end: number) => {
    for (let place = start; place + 8 <= end; ) {
      const short = bare.readUInt32BE(place);
      const isLong = short === 1 && place + 16 <= end;
      const size = isLong ? Number(bare.readBigUInt64BE(place + 8)) : short || end - place;
      if (size < 8 || place + size > end) return;
      const name = bare.toString("latin1", place + 4, place + 8);
      const inside = place + (isLong ? 16 : 8);
      if (BOXES_WITH_BOXES.includes(name)) clearIn(inside, place + size);
      if (NOTES_IN_FILM.includes(name)) {
        notes.push(content.subarray(place, place + size));
        bare.write("free", place + 4, "latin1");
        bare.fill(0, inside, place + size);
      }
      place += size;
    }
  };
  clearIn(0, bare.length);
  return { content: bare, makers: readFilmNotes(Buffer.concat(notes)).makers };
}
