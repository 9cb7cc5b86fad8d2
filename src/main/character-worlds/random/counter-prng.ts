/*
 * Turns a seed and an occurrence number into a repeatable stream of 32-bit words, and turns such
 * words into an even choice below a bound. Each block of words is a hash of the inputs and a block
 * counter, computed when its first word is read. A choice takes as many words as it needs, so
 * replaying a turn requires the same choices in the same order.
 */
import { createHash } from "node:crypto";
import { DEFAULT_MACRO_LIMITS } from "../limits/index.ts";
import { isWellFormedUtf16 } from "../plain-data/index.ts";

/**
 * Part of every hash: changing a byte of it changes all words, and with them every replayed
 * choice.
 */
const DOMAIN_TAG = "tovix-character-macro-prng:v1\0";
const WORD_RANGE = 2 ** 32;
/**
 * A SHA-256 digest has 32 bytes, which makes eight words of four.
 */
const WORDS_PER_BLOCK = 8;

export interface CounterPrng {
  nextUInt32(): number;
  readonly wordsRead: number;
}

/** SHA-256 in counter mode: the same seed and occurrence give the same words in every process, so a turn can be replayed. */
export function createCounterPrng(seed: string, occurrence: number): CounterPrng {
  if (typeof seed !== "string") throw new TypeError("Invalid deterministic random seed");
  // Encoding would replace each lone surrogate with the same character, so different seeds could
  // give the same words.
  if (!isWellFormedUtf16(seed)) throw new RangeError("Ill-formed deterministic random seed");
  const seedBytes = Buffer.from(seed);
  if (seedBytes.length > DEFAULT_MACRO_LIMITS.maxSeedBytes)
    throw new RangeError("Deterministic random seed exceeds hard limit");
  if (!Number.isInteger(occurrence) || occurrence < 0 || occurrence >= WORD_RANGE) {
    throw new RangeError("Invalid deterministic random occurrence");
  }

  function deriveBlock(counter: number): Buffer {
    // Fixed width and big-endian, so the hashed bytes are the same on every machine and the fields
    // cannot run into each other.
    const header = Buffer.alloc(12);
    header.writeUInt32BE(seedBytes.length, 0);
    header.writeUInt32BE(occurrence, 4);
    header.writeUInt32BE(counter, 8);
    return createHash("sha256").update(DOMAIN_TAG).update(header).update(seedBytes).digest();
  }

  let block: Buffer;
  let wordsRead = 0;
  return {
    nextUInt32() {
      const offset = wordsRead % WORDS_PER_BLOCK;
      // The first call has offset 0, so the block is set before it is read. The ninth call finds
      // wordsRead at 8 and derives block 1.
      if (offset === 0) block = deriveBlock(wordsRead / WORDS_PER_BLOCK);
      wordsRead += 1;
      return block.readUInt32BE(offset * 4);
    },
    get wordsRead() {
      return wordsRead;
    },
  };
}

interface DrawOptions {
  readonly maxDraws?: number;
  /** Asked before each draw; false ends the choice. */
  readonly reserveDraw?: () => boolean;
}

/** Uniform over 0 to `upperExclusive` - 1, by rejection. Null when no draw was allowed or accepted. */
export function uniformInt(
  prng: CounterPrng,
  upperExclusive: number,
  options: DrawOptions = {},
): number | null {
  if (!Number.isInteger(upperExclusive) || upperExclusive < 1 || upperExclusive > WORD_RANGE) {
    throw new RangeError("Invalid deterministic random bound");
  }
  const hardDraws = DEFAULT_MACRO_LIMITS.maxRandomDrawsPerChoice;
  const { maxDraws = hardDraws, reserveDraw } = options;
  // A negative or fractional maximum falls back to the hard limit, and a larger one is cut to it.
  // Zero is kept and gives null.
  const allowed = Number.isSafeInteger(maxDraws) && maxDraws >= 0 ? Math.min(maxDraws, hardDraws) : hardDraws;
  // The largest multiple of the bound within the word range. For 3 it is 4294967295, so one word
  // is rejected; without that, 0 would come up slightly more often than 1 or 2.
  const acceptedRange = Math.floor(WORD_RANGE / upperExclusive) * upperExclusive;
  for (let draw = 0; draw < allowed; draw += 1) {
    // Asked before the word is read, so a refusal leaves the generator where it was.
    if (reserveDraw && !reserveDraw()) return null;
    const word = prng.nextUInt32();
    if (word < acceptedRange) return word % upperExclusive;
  }
  return null;
}
