/*
 * Checks a PNG header and then the placement of the palette and image data, without decoding any
 * pixels. The constructor takes the first chunk, and `accept` takes those that follow in file
 * order. The state it keeps is what later chunks are judged by, and `hasData` and the size are
 * open to other code that needs to know how far the image has come.
 */
import { cardError } from "../limits/index.ts";
import type { Chunk } from "./chunks.ts";

const INDEXED = 3;
const GREYSCALE_TYPES = [0, 4];
const MAX_PALETTE_ENTRIES = 256;

/** The bit depths that each colour type allows. */
const VALID_COLOR_DEPTHS: Readonly<Record<number, readonly number[]>> = {
  0: [1, 2, 4, 8, 16],
  2: [8, 16],
  3: [1, 2, 4, 8],
  4: [8, 16],
  6: [8, 16],
};

/** The header of a PNG, and where its palette and its image data stand. The pixels are never looked at. */
export class Image {
  readonly width: number;
  readonly height: number;
  readonly #bitDepth: number;
  readonly #colorType: number;
  #hasPalette = false;
  /**
   * Moves forward only: the first `IDAT` makes it "running", and the next chunk that is neither
   * `IDAT` nor `PLTE` makes it "ended". An `IDAT` after that is refused.
   */
  #imageData: "ahead" | "running" | "ended" = "ahead";

  constructor({ type, data }: Chunk, maxPixels: number) {
    if (type !== "IHDR") throw cardError("PNG_IHDR_INVALID", "PNG IHDR must be first");
    if (data.length !== 13) throw invalidHeader();
    this.width = data.readUInt32BE(0);
    this.height = data.readUInt32BE(4);
    this.#bitDepth = data.readUInt8(8);
    this.#colorType = data.readUInt8(9);
    const knownMethods = data.readUInt8(10) === 0 && data.readUInt8(11) === 0 && data.readUInt8(12) <= 1;
    // An unknown colour type has no row in the table and gives undefined, which is refused like a
    // wrong depth.
    const knownColors = VALID_COLOR_DEPTHS[this.#colorType]?.includes(this.#bitDepth);
    if (this.width === 0 || this.height === 0 || !knownColors || !knownMethods) throw invalidHeader();
    // Dividing gives the same answer as comparing the product, without forming a very large
    // number. With a maximum of 100 and height 30 the quotient is 3, so width 3 passes (90 pixels)
    // and width 4 fails (120).
    if (this.width > Math.floor(maxPixels / this.height))
      throw cardError("PNG_PIXEL_LIMIT_EXCEEDED", "PNG pixel count exceeds its limit", {
        maximum: maxPixels,
      });
  }

  get hasData(): boolean {
    return this.#imageData !== "ahead";
  }

  /** Is given every chunk after the header. */
  accept({ type, data }: Chunk): void {
    if (type === "IHDR") throw cardError("PNG_IHDR_INVALID", "PNG IHDR is duplicated");
    if (type === "PLTE") this.#acceptPalette(data.length / 3);
    else if (type === "IDAT") this.#acceptImageData();
    else if (this.hasData) this.#imageData = "ended";
  }

  #acceptPalette(entries: number): void {
    // An indexed image can address no more entries than its depth allows: 2 bits give 4 entries,
    // or 12 bytes. Data of 10 bytes would be 3.33 entries and fails the integer test.
    const most = this.#colorType === INDEXED ? 2 ** this.#bitDepth : MAX_PALETTE_ENTRIES;
    const inPlace = !this.#hasPalette && !this.hasData && !GREYSCALE_TYPES.includes(this.#colorType);
    if (!inPlace || !Number.isInteger(entries) || entries === 0 || entries > most)
      throw cardError("PNG_IMAGE_DATA_INVALID", "PNG palette is invalid");
    this.#hasPalette = true;
  }

  #acceptImageData(): void {
    // Indexed pixels mean nothing without a palette, so it must have come first.
    if (this.#imageData === "ended" || (this.#colorType === INDEXED && !this.#hasPalette))
      throw cardError("PNG_IMAGE_DATA_INVALID", "PNG image data is not consecutive");
    this.#imageData = "running";
  }
}

function invalidHeader(): Error {
  return cardError("PNG_IHDR_INVALID", "PNG IHDR is invalid");
}
