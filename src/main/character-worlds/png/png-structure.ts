/*
 * Walks a PNG once, chunk by chunk, and refuses it at the first broken rule or passed limit. The
 * first chunk builds the Image, on which the Animation is built; every later chunk goes to both,
 * then to the text collector, then to the check for unknown critical types. IEND ends the walk and
 * yields the result, so totals cover the whole file. The writer of cards shares the keyword test,
 * so what it replaces is what an inspection reports.
 */
import {
  cardError,
  type ImportLimitOverrides,
  type ImportLimits,
  resolveImportLimits,
} from "../limits/index.ts";
import { asBuffer } from "../plain-data/index.ts";
import { Animation, type AnimationControl } from "./animation.ts";
import { type Chunk, isPngSignature, readChunks, requireAtMost } from "./chunks.ts";
import { Image } from "./image.ts";

/**
 * The card writer adds one chunk for each entry, in this order, and multiplies the payload size by
 * their number.
 */
export const CARD_KEYWORDS = ["ccv3", "chara"] as const;
export type CardKeyword = (typeof CARD_KEYWORDS)[number];

const TEXT_TYPES = ["tEXt", "zTXt", "iTXt"] as const;
/**
 * IHDR is left out: the first chunk goes to Image, and a second one is refused as a duplicate
 * before this list is asked.
 */
const KNOWN_CRITICAL_TYPES = ["PLTE", "IDAT", "IEND"];

export interface PngCardChunk {
  readonly type: (typeof TEXT_TYPES)[number];
  readonly keyword: CardKeyword;
  /** With the keyword and its separator. A view into the file. */
  readonly data: Buffer;
}

export interface PngInspection {
  readonly container: "png" | "apng";
  readonly width: number;
  readonly height: number;
  /**
   * Counts IHDR and IEND too.
   */
  readonly chunkCount: number;
  /** Of all text chunks, whether they carry a card or not. */
  readonly metadataBytes: number;
  /**
   * In file order, repeats included.
   */
  readonly cardChunks: readonly PngCardChunk[];
  readonly animation: AnimationControl | null;
}

/** One pass that holds a file to the PNG and APNG formats and to the limits. Nothing is inflated or copied. */
export function inspectPng(bytes: Uint8Array, overrides?: ImportLimitOverrides): PngInspection {
  const limits = resolveImportLimits(overrides);
  if (!isPngSignature(bytes)) throw cardError("PNG_SIGNATURE_INVALID", "PNG signature is invalid");
  requireAtMost(
    bytes.length,
    limits.maxContainerBytes,
    "PNG_CONTAINER_LIMIT_EXCEEDED",
    "PNG container exceeds its limit",
  );

  const chunks = readChunks(asBuffer(bytes), limits);
  // Taking the header from the iterator by hand means that the loop below starts at the second
  // chunk, hence the count of 1.
  const header = chunks.next();
  if (header.done) throw missingEnd();
  const image = new Image(header.value, limits.maxPngPixels);
  const frames = new Animation(image);
  const texts = new TextChunks(limits);
  let chunkCount = 1;

  for (const chunk of chunks) {
    chunkCount++;
    image.accept(chunk);
    frames.accept(chunk);
    texts.accept(chunk);
    refuseUnknownCritical(chunk);
    if (chunk.type !== "IEND") continue;

    // These checks come before the animation is finished, so a file without image data is refused
    // for that and not for its frames.
    checkEnd(chunk, image);
    const animation = frames.finish();
    const { width, height } = image;
    const { metadataBytes, cardChunks } = texts;
    return {
      container: animation ? "apng" : "png",
      width,
      height,
      chunkCount,
      metadataBytes,
      cardChunks,
      animation,
    };
  }
  throw missingEnd();
}

/** A type that begins in upper case is one that a reader must understand. */
function refuseUnknownCritical({ type }: Chunk): void {
  // An unknown prVt passes, while an unknown PRVT would be refused.
  if (/^[A-Z]/.test(type) && !KNOWN_CRITICAL_TYPES.includes(type))
    throw cardError("PNG_CRITICAL_CHUNK_UNSUPPORTED", "PNG critical chunk is unsupported", {
      chunkType: type,
    });
}

function checkEnd(end: Chunk, image: Image): void {
  if (end.data.length > 0) throw cardError("PNG_IEND_INVALID", "PNG IEND is invalid");
  if (!image.hasData) throw cardError("PNG_IMAGE_DATA_INVALID", "PNG image data is missing");
  if (!end.endsFile) throw cardError("PNG_TRAILING_DATA", "PNG contains data after IEND");
}

function missingEnd(): Error {
  return cardError("PNG_IEND_INVALID", "PNG IEND is missing");
}

class TextChunks {
  readonly cardChunks: PngCardChunk[] = [];
  metadataBytes = 0;
  readonly #limits: ImportLimits;
  #cardBytes = 0;

  constructor(limits: ImportLimits) {
    this.#limits = limits;
  }

  accept(chunk: Chunk): void {
    const type = TEXT_TYPES.find((name) => name === chunk.type);
    if (!type) return;
    const { data } = chunk;
    const { maxPngMetadataBytes, maxPngCardChunks, maxPngCardMetadataBytes } = this.#limits;
    // Card chunks count here and again in the card total, so each can meet either limit. Totals
    // are raised before the check, so the chunk that crosses a limit is itself refused.
    this.metadataBytes += data.length;
    requireAtMost(
      this.metadataBytes,
      maxPngMetadataBytes,
      "PNG_METADATA_LIMIT_EXCEEDED",
      "PNG metadata exceeds its limit",
    );

    const keyword = CARD_KEYWORDS.find((word) => hasKeyword(data, word));
    if (!keyword) return;
    this.cardChunks.push({ type, keyword, data });
    this.#cardBytes += data.length;
    requireAtMost(
      this.cardChunks.length,
      maxPngCardChunks,
      "PNG_CARD_CHUNK_COUNT_EXCEEDED",
      "PNG has too many card chunks",
    );
    requireAtMost(
      this.#cardBytes,
      maxPngCardMetadataBytes,
      "PNG_CARD_METADATA_LIMIT_EXCEEDED",
      "PNG card metadata is too large",
    );
  }
}

export const isCardChunk = ({ type, data }: Pick<Chunk, "type" | "data">): boolean =>
  TEXT_TYPES.some((name) => name === type) && CARD_KEYWORDS.some((word) => hasKeyword(data, word));

/** A chunk that is the bare keyword counts too: it is a broken card, not some other text. */
function hasKeyword(data: Buffer, keyword: string): boolean {
  // A shorter chunk gives a shorter string and fails the comparison. The next byte must be zero or
  // absent: charade matches chara for five bytes, but its sixth is a letter.
  return data.toString("latin1", 0, keyword.length) === keyword && !data[keyword.length];
}
