/*
 * Turns the bytes of one card into a frozen JSON value together with the spelling of its numbers.
 * The entry function settles limits and budget, checks sizes and encoding, then hands the text to
 * a recursive descent reader that serves this one document. The reader moves a single position
 * forward through the text, while a meter keeps the pointer to the present value and the running
 * counts, and a budget is charged for the work and the time. The first breach throws, so a caller
 * gets a whole document or none.
 */
import { compareCodeUnits } from "../../../shared/values/index.ts";
import {
  cardError,
  type ImportLimitOverrides,
  type ImportLimits,
  resolveImportLimits,
} from "../limits/index.ts";
import { DocumentMeter, TEXT_LIMITS, type TextKind } from "./document-meter.ts";
import { exactInteger } from "./json-number.ts";
import { DANGEROUS_KEYS, deepFreeze, type JsonValue } from "./json-value.ts";
import { CLOCK_INTERVAL, ParseBudget } from "./parse-budget.ts";
import { decodeStrictUtf8, withoutByteOrderMark } from "./text.ts";

/** A number as the card spelled it. */
export interface NumberLexeme {
  /**
   * Empty when the whole document is one number.
   */
  readonly pointer: string;
  readonly lexeme: string;
}

export interface PreservedJsonDocument {
  readonly schemaVersion: 1;
  /** A number that is not exactly a safe integer stands here as null; only its lexeme tells it from a null. */
  readonly data: JsonValue;
  /** One for each number of the document, sorted by pointer. */
  readonly numberLexemes: readonly NumberLexeme[];
}

/**
 * Reads a stranger's JSON: strict UTF-8 and RFC 8259, no repeated or dangerous key, every size and count bounded.
 * The result is frozen. A caller that has more to do with the card passes the budget that covers all of it.
 */
export function decodeJsonDocument(
  bytes: Uint8Array,
  overrides?: ImportLimitOverrides,
  sharedBudget?: ParseBudget,
): PreservedJsonDocument {
  const limits = resolveImportLimits(overrides);
  // A shared budget keeps its own limits and a clock that is already running, so `overrides` then
  // govern sizes and counts here, but not operations or time.
  const budget = sharedBudget ?? new ParseBudget(limits);
  budget.consume();
  if (!(bytes instanceof Uint8Array)) throw new TypeError("Character card input must be bytes");
  // Measured on the bytes as given, before any decoding, so oversized input costs almost nothing.
  requireSize(bytes, limits, "maxContainerBytes", "Character card container is too large");
  const json = withoutByteOrderMark(bytes);
  requireSize(json, limits, "maxJsonBytes", "Character card JSON is too large");
  const text = decodeStrictUtf8(json);
  if (text === null) throw cardError("CARD_UTF8_INVALID", "Character card is not valid UTF-8");
  // One operation for each byte, on top of what the reader charges later. The three bytes `[1]`
  // cost ten in all: one at entry, three here, one in `readDocument`, two for the values, one for
  // the digit and two before freezing.
  budget.consume(json.length);
  return new JsonReader(text, limits, budget).readDocument();
}

function requireSize(
  bytes: Uint8Array,
  limits: ImportLimits,
  limit: "maxContainerBytes" | "maxJsonBytes",
  message: string,
): void {
  if (bytes.length > limits[limit])
    throw cardError("CARD_TOO_LARGE", message, { limit, maximum: limits[limit], actual: bytes.length });
}

const QUOTE = 0x22;
const BACKSLASH = 0x5c;
/**
 * "u" is absent because its escape has four more digits and goes through `#readUnicodeEscape`.
 */
const SHORT_ESCAPES = new Set('"\\/bfnrt');
/**
 * Just the four characters that JSON allows; `\s` would let through others, such as a no-break
 * space.
 */
const WHITESPACE = new Set(" \t\n\r");
const FOUR_HEX_DIGITS = /^[0-9a-fA-F]{4}$/;
const LITERALS = [
  ["true", true],
  ["false", false],
  ["null", null],
] as const;

function utf8Length(codePoint: number): number {
  return codePoint < 0x80 ? 1 : codePoint < 0x800 ? 2 : codePoint < 0x10000 ? 3 : 4;
}

class JsonReader {
  readonly #text: string;
  readonly #meter: DocumentMeter;
  readonly #budget: ParseBudget;
  readonly #lexemes: NumberLexeme[] = [];
  /**
   * Counted in UTF-16 code units, not in bytes or code points.
   */
  #position = 0;
  /** Inside a string or a number: the text before this position has been paid for. */
  #paidUpTo = 0;
  #nodes = 0;

  constructor(text: string, limits: ImportLimits, budget: ParseBudget) {
    this.#text = text;
    this.#meter = new DocumentMeter(limits);
    this.#budget = budget;
  }

  readDocument(): PreservedJsonDocument {
    this.#budget.consume();
    const data = this.#readValue(1);
    this.#skipWhitespace();
    // Anything but white space after the root value is refused, so `1 2` and `truex` fail here.
    if (this.#position < this.#text.length) throw this.#invalid();

    // Sorting and freezing charge nothing as they go, so one operation for each value is paid
    // beforehand.
    this.#budget.consume(this.#nodes);
    const numberLexemes = this.#lexemes.sort((left, right) => compareCodeUnits(left.pointer, right.pointer));
    const document = deepFreeze<PreservedJsonDocument>({ schemaVersion: 1, data, numberLexemes });
    // Forced, since the last reading of the clock may lie thousands of operations back.
    this.#budget.check(true);
    return document;
  }

  #readValue(depth: number): JsonValue {
    this.#skipWhitespace();
    this.#budget.consume();
    this.#nodes++;
    const first = this.#next;
    if (first === "{") return this.#readObject(depth);
    if (first === "[") return this.#readArray(depth);
    if (first === '"') return this.#readText("string");
    // At the end of the text `#next` is empty and `#atDigit` false, so a missing value ends as a
    // refusal in `#readLiteral`.
    return first === "-" || this.#atDigit ? this.#readNumber() : this.#readLiteral();
  }

  #readObject(depth: number): JsonValue {
    const meter = this.#meter;
    const object: Record<string, JsonValue> = {};
    this.#open(depth, "maxObjects");
    if (this.#takeToken("}")) return object;
    do {
      this.#skipWhitespace();
      if (this.#next !== '"') throw this.#invalid();
      const key = this.#readText("key");
      // Pushed before the checks so that their errors name the key. A throw leaves it on the
      // stack, which does no harm as the reader is then abandoned.
      meter.pointer.push(key);
      if (Object.hasOwn(object, key))
        throw meter.error("CARD_DUPLICATE_KEY", "Character card JSON contains a duplicate key");
      // Must come before the assignment below, which for `__proto__` would set the prototype
      // instead of adding a member.
      if (DANGEROUS_KEYS.has(key))
        throw meter.error("CARD_DANGEROUS_KEY", "Character card JSON contains a dangerous key");
      meter.count("maxMembers");
      this.#expectToken(":");
      object[key] = this.#readValue(depth + 1);
      meter.pointer.pop();
    } while (this.#takeToken(","));
    this.#expectToken("}");
    return object;
  }

  #readArray(depth: number): JsonValue {
    const items: JsonValue[] = [];
    this.#open(depth, "maxArrays");
    if (this.#takeToken("]")) return items;
    do {
      // Checked before the element is read: with a limit of 2, the third element is refused
      // unread, at the pointer of the array.
      this.#meter.require("maxArrayLength", items.length + 1);
      this.#meter.pointer.push(items.length);
      items.push(this.#readValue(depth + 1));
      this.#meter.pointer.pop();
    } while (this.#takeToken(","));
    this.#expectToken("]");
    return items;
  }

  #open(depth: number, counter: "maxObjects" | "maxArrays"): void {
    // The root has depth 1, and only containers are checked. This also bounds the recursion of
    // `#readValue`.
    this.#meter.requireDepth(depth, "Character card JSON is too deeply nested");
    this.#meter.count(counter);
    this.#position++;
  }

  #readText(kind: TextKind): string {
    const names = TEXT_LIMITS[kind];
    const maxBytes = this.#meter.limits[names.bytes];
    const maxChars = this.#meter.limits[names.chars];
    const start = this.#position++;
    this.#paidUpTo = start;
    let bytes = 0;
    let chars = 0;
    // An unterminated string also ends: past the last character `charCodeAt` gives NaN, the loop
    // goes on, and `#readCharacter` throws.
    while (this.#text.charCodeAt(this.#position) !== QUOTE) {
      bytes += utf8Length(this.#readCharacter());
      chars++;
      if (bytes > maxBytes) this.#meter.require(names.bytes, bytes);
      if (chars > maxChars) this.#meter.require(names.chars, chars);
      // Paying in portions lets the clock be read inside a very long string, not only after it.
      if (this.#position - this.#paidUpTo >= CLOCK_INTERVAL) this.#pay();
    }
    this.#position++;
    // Covers both quotes, so `"ab"` costs four operations.
    this.#pay();
    this.#meter.count(names.count);
    this.#meter.countSize(kind, { chars, bytes });
    // The token is valid and within its limits; the built-in reader only resolves its escapes, in linear time.
    return JSON.parse(this.#text.slice(start, this.#position));
  }

  /** The code point of one character of a string, written as itself or as an escape. */
  #readCharacter(): number {
    const codePoint = this.#text.codePointAt(this.#position);
    if (codePoint === undefined || codePoint < 0x20) throw this.#invalid();
    if (codePoint !== BACKSLASH) {
      // A code point above 0xffff takes up two code units of the text.
      this.#position += codePoint > 0xffff ? 2 : 1;
      return codePoint;
    }
    if (SHORT_ESCAPES.has(this.#text.charAt(this.#position + 1))) {
      this.#position += 2;
      // Only the size is needed, and every short escape stands for one byte.
      return BACKSLASH;
    }
    const unit = this.#readUnicodeEscape();
    if (unit < 0xd800 || unit > 0xdfff) return unit;
    // A high surrogate needs a low one escaped right after it. A low one that comes first gets 0
    // here and fails the next test.
    const low = unit < 0xdc00 ? this.#readUnicodeEscape() : 0;
    if (low < 0xdc00 || low > 0xdfff) throw this.#invalid();
    return 0x10000 + ((unit - 0xd800) << 10) + (low - 0xdc00);
  }

  #readUnicodeEscape(): number {
    const digits = this.#text.slice(this.#position + 2, this.#position + 6);
    // The pattern is needed because `parseInt` would accept `1g` as 1.
    if (!this.#text.startsWith("\\u", this.#position) || !FOUR_HEX_DIGITS.test(digits)) throw this.#invalid();
    this.#position += 6;
    return Number.parseInt(digits, 16);
  }

  #readNumber(): number | null {
    const start = this.#position;
    this.#paidUpTo = start;
    this.#take("-");
    // A leading zero must stand alone: `0.5` passes, `01` does not.
    if (!this.#take("0")) this.#readDigits();
    else if (this.#atDigit) throw this.#invalid();
    if (this.#take(".")) this.#readDigits();
    if (this.#take("e") || this.#take("E")) {
      if (!this.#take("+")) this.#take("-");
      this.#readDigits();
    }
    this.#pay();

    const { pointer } = this.#meter;
    const lexeme = this.#text.slice(start, this.#position);
    this.#meter.count("maxNumberLexemes");
    // Each lexeme stores its full pointer, so many numbers under a long path would multiply that
    // path; this total bounds it.
    this.#meter.count("maxNumberLexemePathBytes", pointer.pathBytes);
    this.#lexemes.push({ pointer: pointer.toString(), lexeme });
    // `1.0` gives 1 and `1e2` gives 100, while `1.5` gives null and survives only as its lexeme.
    return exactInteger(lexeme);
  }

  #readDigits(): void {
    // At least one digit is required, which refuses `-`, `1.` and `1e`.
    if (!this.#atDigit) throw this.#invalid();
    do {
      this.#position++;
      if (this.#position - this.#paidUpTo >= CLOCK_INTERVAL) this.#pay();
    } while (this.#atDigit);
  }

  #readLiteral(): boolean | null {
    for (const [word, value] of LITERALS) {
      if (!this.#text.startsWith(word, this.#position)) continue;
      this.#position += word.length;
      this.#budget.consume(word.length);
      return value;
    }
    throw this.#invalid();
  }

  get #next(): string {
    return this.#text.charAt(this.#position);
  }

  get #atDigit(): boolean {
    const unit = this.#text.charCodeAt(this.#position);
    return unit >= 0x30 && unit <= 0x39;
  }

  #take(character: string): boolean {
    if (this.#next !== character) return false;
    this.#position++;
    return true;
  }

  #takeToken(character: string): boolean {
    this.#skipWhitespace();
    return this.#take(character);
  }

  #expectToken(character: string): void {
    if (!this.#takeToken(character)) throw this.#invalid();
  }

  #skipWhitespace(): void {
    // Padding is charged like any other text.
    for (; WHITESPACE.has(this.#next); this.#position++) this.#budget.consume();
  }

  #pay(): void {
    this.#budget.consume(this.#position - this.#paidUpTo);
    this.#paidUpTo = this.#position;
  }

  #invalid(): Error {
    return this.#meter.error("CARD_JSON_INVALID", "Character card contains invalid JSON");
  }
}
