/*
 * Follows the animation chunks of a PNG as a small state machine and throws at the first one out
 * of place. Chunks go to `accept` in file order, and `finish` must come after the last one, since
 * the frame count and the last frame's data can be judged only then. The state depends on the
 * shared `Image`, which tells the canvas size and whether image data has begun, so that object has
 * to be fed the same chunks.
 */
import { cardError } from "../limits/index.ts";
import type { Chunk } from "./chunks.ts";
import type { Image } from "./image.ts";

export interface AnimationControl {
  readonly frames: number;
  readonly plays: number;
}

/** The order and the numbering of the chunks of an APNG. A still image passes with none of them. */
export class Animation {
  readonly #image: Image;
  #control: AnimationControl | null = null;
  #framesOpened = 0;
  /** Frame controls and frame data are numbered together. */
  #nextSequence = 0;
  /** A frame opened before the image data is the default image; later ones bring their data in `fdAT`. */
  #frame: { readonly dataChunk: "IDAT" | "fdAT"; hasData: boolean } | null = null;

  constructor(image: Image) {
    this.#image = image;
  }

  accept({ type, data }: Chunk): void {
    if (type === "acTL") this.#acceptControl(data);
    else if (type === "fcTL") this.#openFrame(data);
    else if (type === "fdAT") this.#acceptFrameData(data);
    // Runs after the dispatch, so an `fdAT` has already passed its checks. An `IDAT` with no frame
    // open belongs to no frame and changes nothing here.
    if (this.#frame?.dataChunk === type) this.#frame.hasData = true;
  }

  /** Null for a still image. */
  finish(): AnimationControl | null {
    // Earlier frames are checked for data when the next one opens, so just the last is left to
    // check here.
    if (this.#control && (this.#framesOpened !== this.#control.frames || !this.#frame?.hasData))
      throw invalid("APNG frame count or data is invalid");
    return this.#control;
  }

  #acceptControl(data: Buffer): void {
    if (data.length !== 8 || this.#control || this.#image.hasData)
      throw invalid("APNG animation control is invalid");
    this.#control = { frames: data.readUInt32BE(0), plays: data.readUInt32BE(4) };
    if (this.#control.frames === 0) throw invalid("APNG frame count is invalid");
  }

  #openFrame(data: Buffer): void {
    if (data.length !== 26 || !this.#control) throw invalid("APNG frame control is invalid");
    if (this.#frame && !this.#frame.hasData) throw invalid("APNG frame data is missing");
    // Byte 24 tells how the frame is disposed of (0 to 2) and byte 25 how it is blended (0 or 1).
    const knownOperations = data.readUInt8(24) <= 2 && data.readUInt8(25) <= 1;
    if (!this.#takeSequence(data) || !this.#fitsImage(data) || !knownOperations)
      throw invalid("APNG frame control is invalid");
    this.#framesOpened++;
    this.#frame = { dataChunk: this.#image.hasData ? "fdAT" : "IDAT", hasData: false };
  }

  #fitsImage(frameControl: Buffer): boolean {
    const image = this.#image;
    const width = frameControl.readUInt32BE(4);
    const height = frameControl.readUInt32BE(8);
    // The sums are doubles and do not wrap at 32 bits: offset 4294967295 plus width 1 gives
    // 4294967296, which is beyond the image.
    const right = frameControl.readUInt32BE(12) + width;
    const bottom = frameControl.readUInt32BE(16) + height;
    if (width === 0 || height === 0 || right > image.width || bottom > image.height) return false;
    // A frame that uses the image data must cover the whole canvas. Together with the bounds
    // above, this forces both of its offsets to zero.
    return image.hasData || (width === image.width && height === image.height);
  }

  #acceptFrameData(data: Buffer): void {
    if (data.length < 4 || this.#frame?.dataChunk !== "fdAT" || !this.#takeSequence(data))
      throw invalid("APNG frame data is invalid");
  }

  #takeSequence(data: Buffer): boolean {
    // Numbers start at 0 without gaps: `fcTL` 0, `IDAT`, `fcTL` 1, `fdAT` 2, `fcTL` 3. The counter
    // moves on a mismatch too, but both callers then throw.
    return data.readUInt32BE(0) === this.#nextSequence++;
  }
}

function invalid(message: string): Error {
  return cardError("PNG_APNG_INVALID", message);
}
