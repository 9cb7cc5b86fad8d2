/* Makes the cards of tests: sound ones by default, and one switch for each kind of damage. */

import { deflateSync } from "node:zlib";
import { PNG_SIGNATURE } from "../png/chunks.ts";
import { crc32 } from "../png/crc32.ts";

/**
 * Works on the serialized text, since an object could not hold a key twice. Only the first
 * `"name":` is matched: `{"name":"Ann"` becomes `{"name":"Twin","name":"Ann"`.
 */
const inData = (member: string) => (json: string) => json.replace('"name":', `${member},"name":`);

/** Each keeps the signs of a card, so that an import reports a broken card and not an ordinary file. */
const JSON_DAMAGES = {
  truncated: (json: string) => json.slice(0, -1),
  trailingText: (json: string) => `${json}x`,
  duplicateKey: inData('"name":"Twin"'),
  dangerousKey: inData('"__proto__":{"polluted":true}'),
  loneSurrogate: inData('"note":"\\ud83d"'),
  // The byte 0xff occurs nowhere in valid UTF-8, so the text before it stays intact and only
  // decoding can fail.
  invalidUtf8: (json: string) => Buffer.concat([Buffer.from(json), Buffer.of(0xff)]),
  tooDeep: inData(`"deep":${"[".repeat(64)}${"]".repeat(64)}`),
  // One character over 1 MiB. The wrapping function builds the string only when this damage is
  // asked for.
  longString: (json: string) => inData(`"note":"${"x".repeat(1024 * 1024 + 1)}"`)(json),
  // Trailing spaces are valid JSON, so nothing but the size is wrong: the padding alone is 8 MiB,
  // and the card comes on top.
  tooLarge: (json: string) => json + " ".repeat(8 * 1024 * 1024),
  conflictingMarkers: (json: string) =>
    JSON.stringify({ ...JSON.parse(json), spec: "chara_card_v3", spec_version: "2.0" }),
  blankName: (json: string) => json.replace(/"name":"[^"]*"/, '"name":"  "'),
};
export type JsonDamage = keyof typeof JSON_DAMAGES;

export interface CardOptions {
  readonly version?: 1 | 2 | 3;
  readonly name?: string;
  /** Further members of the card's `data`, or of the root of a V1 card. */
  readonly data?: Record<string, unknown>;
  /** The card's `character_book`. */
  readonly book?: unknown;
  readonly damage?: JsonDamage;
}

/**
 * Later members win: `data` can replace the default texts and the name, while `book` replaces a
 * `character_book` given in `data`. Without `book` that member is undefined, and `JSON.stringify`
 * leaves it out.
 */
export function cardJson({ version = 3, name = "Ann", data, book, damage }: CardOptions = {}): Buffer {
  const fields = {
    name,
    description: "Keeps the lighthouse.",
    personality: "Dry and patient.",
    scenario: "A storm is coming.",
    first_mes: "You are late, {{user}}.",
    ...data,
    character_book: book,
  };
  // A V1 card has its fields at the root and no markers; version 3 gives "chara_card_v3" and "3.0"
  // around `data`.
  const card =
    version === 1 ? fields : { spec: `chara_card_v${version}`, spec_version: `${version}.0`, data: fields };
  const json = JSON.stringify(card);
  return Buffer.from(damage ? JSON_DAMAGES[damage](json) : json);
}

/** A lorebook entry as community editors write it: `use_regex` over plain words, and the settings in `extensions`. */
export function communityEntry(
  id: number,
  keys: string[],
  content: string,
  extensions: Record<string, unknown> = {},
): Record<string, unknown> {
  return {
    id,
    keys,
    secondary_keys: [],
    comment: `Entry ${id}`,
    content,
    constant: false,
    selective: true,
    insertion_order: 100,
    enabled: true,
    position: "after_char",
    use_regex: true,
    extensions: {
      position: 1,
      exclude_recursion: false,
      display_index: id,
      probability: 100,
      useProbability: true,
      depth: 4,
      selectiveLogic: 0,
      group: "",
      group_override: false,
      group_weight: 100,
      prevent_recursion: false,
      delay_until_recursion: false,
      match_whole_words: null,
      case_sensitive: null,
      role: 0,
      sticky: 0,
      cooldown: 0,
      delay: 0,
      ...extensions,
    },
  };
}

/**
 * Length and CRC are absent here, because `pngOf` derives them from the final data.
 */
export type TestChunk = readonly [type: string, data: Buffer];

/**
 * PNG stores its integers with the high byte first: 258 becomes 0, 0, 1, 2.
 */
export function uint32s(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4);
  for (const [index, value] of values.entries()) bytes.writeUInt32BE(value, index * 4);
  return bytes;
}

/** `rest` is bit depth, colour type, and the methods of compression, filter and interlace. */
export function headerChunk(width = 1, height = 1, rest = [8, 6, 0, 0, 0]): TestChunk {
  return ["IHDR", Buffer.concat([uint32s(width, height), Buffer.from(rest)])];
}

export function frameChunk(sequence: number, { width = 1, x = 0, dispose = 0 } = {}): TestChunk {
  // After sequence, width, height, x and y come two 16-bit numbers, 1 and 10, for a delay of a
  // tenth of a second, then the disposal and a blend mode of 0.
  return ["fcTL", Buffer.concat([uint32s(sequence, width, 1, x, 0), Buffer.of(0, 1, 0, 10, dispose, 0)])];
}

/**
 * One row: filter type 0, then red, green, blue and alpha of its single pixel, as the default
 * header declares.
 */
const PIXEL = deflateSync(Buffer.of(0, 40, 90, 160, 255));
export const IMAGE_CHUNK: TestChunk = ["IDAT", PIXEL];
export const END_CHUNK: TestChunk = ["IEND", Buffer.alloc(0)];

export type TextForm = "tEXt" | "zTXt" | "iTXt" | "compressed iTXt";

/** Bytes are written as base64; a text stands as it is. */
export function textChunk(keyword: string, content: Buffer | string, form: TextForm = "tEXt"): TestChunk {
  const text = Buffer.from(typeof content === "string" ? content : content.toString("base64"));
  // Functions, so that only the chosen form is built. The leading bytes are what each form has
  // between keyword and text: a compression method for zTXt; flag, method, language and an empty
  // translated keyword for iTXt.
  const body = {
    tEXt: () => [text],
    zTXt: () => [Buffer.of(0), deflateSync(text)],
    iTXt: () => [Buffer.from("\0\0en\0\0"), text],
    "compressed iTXt": () => [Buffer.from("\x01\0en\0\0"), deflateSync(text)],
  }[form]();
  // The last four letters are the chunk type: "compressed iTXt" gives "iTXt", and the other forms
  // are unchanged.
  return [form.slice(-4), Buffer.concat([Buffer.from(`${keyword}\0`), ...body])];
}

/** A file of exactly these chunks, each with its true CRC. */
export function pngOf(chunks: readonly TestChunk[]): Buffer {
  const framed = chunks.flatMap(([type, data]) => {
    const body = Buffer.concat([Buffer.from(type, "latin1"), data]);
    // The length counts the data alone, while the CRC covers type and data.
    return [uint32s(data.length), body, uint32s(crc32(body))];
  });
  return Buffer.concat([Buffer.from(PNG_SIGNATURE), ...framed]);
}

/**
 * Takes the last chunk to be the end chunk and puts it back after the added ones.
 */
const beforeEnd = (chunks: TestChunk[], ...added: TestChunk[]) =>
  pngOf([...chunks.slice(0, -1), ...added, END_CHUNK]);
/**
 * Removes the texts already there, so the given ones are the only candidates for a card.
 */
const withTexts = (chunks: TestChunk[], ...texts: TestChunk[]) =>
  beforeEnd(
    chunks.filter(([type]) => !["tEXt", "zTXt", "iTXt"].includes(type)),
    ...texts,
  );

const PNG_DAMAGES = {
  noCard: (chunks: TestChunk[]) => withTexts(chunks),
  // Five bytes reach past the end chunk's CRC into its type.
  truncated: (chunks: TestChunk[]) => pngOf(chunks).subarray(0, -5),
  // The last four bytes are the CRC of the end chunk, which is not zero.
  wrongCrc: (chunks: TestChunk[]) => Buffer.concat([pngOf(chunks).subarray(0, -4), uint32s(0)]),
  trailingData: (chunks: TestChunk[]) => Buffer.concat([pngOf(chunks), Buffer.from("more")]),
  noEnd: (chunks: TestChunk[]) => pngOf(chunks.slice(0, -1)),
  // 8001 × 5000 is 40,005,000 pixels by the header alone; the image data still holds one.
  tooManyPixels: (chunks: TestChunk[]) => pngOf([headerChunk(8001, 5000), ...chunks.slice(1)]),
  // A capital first letter marks a chunk as critical, which a PNG reader may not skip when it does
  // not know it.
  unknownCriticalChunk: (chunks: TestChunk[]) => beforeEnd(chunks, ["EVIL", Buffer.alloc(0)]),
  brokenBase64: (chunks: TestChunk[]) => withTexts(chunks, textChunk("chara", "not base64")),
  // Twelve million equal letters deflate to a tiny chunk, so the size shows only on unpacking.
  compressionBomb: (chunks: TestChunk[]) =>
    withTexts(chunks, textChunk("chara", "A".repeat(12_000_000), "zTXt")),
  // The first card stays, so two sound cards under one keyword disagree about the name.
  conflictingCards: (chunks: TestChunk[]) =>
    beforeEnd(chunks, textChunk("chara", cardJson({ name: "Rival" }))),
};
export type PngDamage = keyof typeof PNG_DAMAGES;

export interface CardPngOptions {
  /** The card's JSON, written under "chara". */
  readonly card?: Buffer;
  /** In place of the one chunk with `card`. */
  readonly texts?: readonly TestChunk[];
  readonly animated?: boolean;
  readonly damage?: PngDamage;
}

export function cardPngChunks({ card = cardJson(), texts, animated }: CardPngOptions = {}): TestChunk[] {
  // Two frames, repeated without end. The frame control before IDAT makes the image itself the
  // first frame. Control and data chunks share one count: 0, 1, then 2 in front of the second
  // frame's pixels.
  const image: TestChunk[] = animated
    ? [
        ["acTL", uint32s(2, 0)],
        frameChunk(0),
        IMAGE_CHUNK,
        frameChunk(1),
        ["fdAT", Buffer.concat([uint32s(2), PIXEL])],
      ]
    : [IMAGE_CHUNK];
  // An empty `texts` still replaces the default chunk and gives an image without a card.
  return [headerChunk(), ...image, ...(texts ?? [textChunk("chara", card)]), END_CHUNK];
}

/** An image of one pixel that carries a card. */
export function cardPng(options: CardPngOptions = {}): Buffer {
  const chunks = cardPngChunks(options);
  // Damages get the chunks, not the file, because some change them before lengths and CRCs are
  // computed.
  return options.damage ? PNG_DAMAGES[options.damage](chunks) : pngOf(chunks);
}
