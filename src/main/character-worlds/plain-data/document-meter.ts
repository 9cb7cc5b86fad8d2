import { cardError, type ImportLimitName, type ImportLimits, limitError } from "../limits/index.ts";
import { JsonPointerStack } from "./json-pointer.ts";
import { codePointLength } from "./text.ts";

/** The limits of one key or one string value, and of all of them together. */
export const TEXT_LIMITS = {
  key: {
    bytes: "maxKeyBytes",
    chars: "maxKeyChars",
    count: "maxKeys",
    totalChars: "maxTotalKeyChars",
    totalBytes: "maxTotalKeyBytes",
  },
  string: {
    bytes: "maxStringBytes",
    chars: "maxStringChars",
    count: "maxStrings",
    totalChars: "maxTotalStringChars",
    totalBytes: "maxTotalStringBytes",
  },
} as const;

export type TextKind = keyof typeof TEXT_LIMITS;

export interface TextSize {
  readonly chars: number;
  readonly bytes: number;
}

/** Where a walk through one document stands and what it has met, held against the import limits. */
export class DocumentMeter {
  readonly limits: ImportLimits;
  readonly pointer = new JsonPointerStack();
  readonly #totals: Partial<Record<ImportLimitName, number>> = {};

  constructor(limits: ImportLimits) {
    this.limits = limits;
  }

  /** A card error at the present position. */
  error(code: string, message: string, details: Record<string, unknown> = {}): Error {
    return cardError(code, message, { ...details, path: this.pointer.toString() });
  }

  require(limit: ImportLimitName, actual: number): void {
    if (actual > this.limits[limit])
      throw limitError(limit, this.limits[limit], actual, this.pointer.toString());
  }

  requireDepth(depth: number, message: string): void {
    const maximum = this.limits.maxDepth;
    if (depth > maximum)
      throw this.error("CARD_DEPTH_EXCEEDED", message, { limit: "maxDepth", maximum, actual: depth });
  }

  count(limit: ImportLimitName, amount = 1): void {
    const total = (this.#totals[limit] ?? 0) + amount;
    this.require(limit, total);
    this.#totals[limit] = total;
  }

  /** Holds one text against its own limits; the totals are left to `countSize`. */
  measure(kind: TextKind, text: string): TextSize {
    const bytes = Buffer.byteLength(text);
    this.require(TEXT_LIMITS[kind].bytes, bytes);
    const chars = codePointLength(text);
    this.require(TEXT_LIMITS[kind].chars, chars);
    return { chars, bytes };
  }

  countSize(kind: TextKind, size: TextSize): void {
    this.count(TEXT_LIMITS[kind].totalChars, size.chars);
    this.count(TEXT_LIMITS[kind].totalBytes, size.bytes);
  }
}
