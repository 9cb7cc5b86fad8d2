/*
 * Judges from raw bytes, without parsing them, whether they open a JSON object and whether they
 * look like a character card. A single forward scan tracks the nesting depth and, for the first
 * two levels, the key whose value comes next. A name key in the root or in `data`, a known `spec`,
 * or `data` together with `spec_version` in the root marks the bytes as a card.
 */
import { MAX_CHARACTER_SOURCE_BYTES } from "../limits/index.ts";
import { asBuffer, withoutByteOrderMark } from "../plain-data/index.ts";
import { NAME_KEYS } from "./character-fields.ts";

export interface CandidateVerdict {
  /** The bytes open a JSON object. */
  readonly container: boolean;
  /** They carry a sign of being a card, so a failed parse is a broken card and not some other file. */
  readonly marked: boolean;
}

const MAX_TOKEN_BYTES = 4096;

/**
 * `undefined` is allowed in lookups so that reading past the end of the buffer simply finds no
 * member. This also ends `skipWhitespace`.
 */
const bytesOf = (characters: string): ReadonlySet<number | undefined> => new Set(Buffer.from(characters));
const WHITESPACE = bytesOf(" \t\n\r");
const SHORT_ESCAPES = bytesOf('"\\/bfnrt');
const HEX_DIGITS = bytesOf("0123456789abcdefABCDEF");
const [QUOTE, BACKSLASH, LETTER_U, COLON, COMMA] = Buffer.from('"\\u:,');
const [OPEN_OBJECT, CLOSE_OBJECT, OPEN_ARRAY, CLOSE_ARRAY] = Buffer.from("{}[]");

interface Frame {
  readonly isObject: boolean;
  readonly scope: "root" | "data" | "other";
  /** The key whose value comes next. */
  pendingKey: string | null;
}

/** One pass over the first two levels of what may be broken JSON. It validates nothing and never fails. */
export function jsonCardCandidate(bytes: Uint8Array): CandidateVerdict {
  const examined = asBuffer(withoutByteOrderMark(bytes.subarray(0, MAX_CHARACTER_SOURCE_BYTES)));
  const start = skipWhitespace(examined, 0);
  if (examined[start] !== OPEN_OBJECT) return { container: false, marked: false };
  return { container: true, marked: holdsCardSign(examined, start) };
}

function holdsCardSign(bytes: Buffer, start: number): boolean {
  /** By depth; only 1 and 2 are ever filled. */
  const frames: (Frame | undefined)[] = [undefined, undefined, undefined];
  const rootMarkers = new Set<string>();
  let depth = 0;

  for (let position = start; position < bytes.length; ) {
    const byte = bytes[position];
    const frame = frames[depth];
    if (byte === QUOTE) {
      const token = scanString(bytes, position);
      position = token.end;
      // The string is skipped as a whole even where it does not matter, so braces inside it never
      // change the depth.
      if (!frame || frame.scope === "other") continue;
      if (frame.isObject && bytes[skipWhitespace(bytes, position)] === COLON) {
        const key = textOfToken(bytes, token);
        if (key !== null && NAME_KEYS.includes(key)) return true;
        if (frame.scope === "root" && (key === "data" || key === "spec_version")) rootMarkers.add(key);
        frame.pendingKey = key;
      } else if (takePendingKey(frame) === "spec" && frame.scope === "root") {
        // Case is ignored here, while `detectFormat` wants the exact spelling. `CHARA_CARD_V2`
        // thus counts as a broken card, not as some other file.
        if (/^chara_card_v[23]$/i.test(textOfToken(bytes, token) ?? "")) return true;
      }
      continue;
    }

    position++;
    if (byte === OPEN_OBJECT || byte === OPEN_ARRAY) {
      // Must run before `depth` changes, because the key belongs to the enclosing frame.
      const key = takePendingKey(frame);
      depth++;
      const scope = depth === 1 ? "root" : key === "data" ? "data" : "other";
      if (depth <= 2) frames[depth] = { isObject: byte === OPEN_OBJECT, scope, pendingKey: null };
    } else if (byte === CLOSE_OBJECT || byte === CLOSE_ARRAY) depth = Math.max(0, depth - 1);
    else if (frame && byte !== COMMA && byte !== COLON && !WHITESPACE.has(byte)) takePendingKey(frame);
  }
  return rootMarkers.size === 2;
}

/**
 * Clears the key as it is read, so it serves one value only. In `{"spec":1,"chara_card_v2"` the
 * number uses up `spec`, and the string after it proves nothing.
 */
function takePendingKey(frame: Frame | undefined): string | null {
  if (!frame) return null;
  const key = frame.pendingKey;
  frame.pendingKey = null;
  return key;
}

interface StringToken {
  readonly start: number;
  readonly end: number;
  readonly valid: boolean;
}

/** A control byte or a broken `\u` escape ends the token, so that one unclosed string does not hide the rest. */
function scanString(bytes: Buffer, start: number): StringToken {
  let position = start + 1;
  let valid = true;
  const broken = () => ({ start, end: position, valid: false });
  for (;;) {
    // The end of the input reads as a control byte, which is what stops the loop on an unclosed
    // string.
    const byte = bytes[position++] ?? 0;
    if (byte === QUOTE) return { start, end: position, valid };
    if (byte < 0x20) return broken();
    if (byte !== BACKSLASH) continue;
    const escaped = bytes[position++] ?? 0;
    if (escaped < 0x20) return broken();
    // An unknown short escape spoils the token but not the search for its closing quote.
    if (escaped !== LETTER_U) valid &&= SHORT_ESCAPES.has(escaped);
    else for (let digit = 0; digit < 4; digit++) if (!HEX_DIGITS.has(bytes[position++])) return broken();
  }
}

function textOfToken(bytes: Buffer, { start, end, valid }: StringToken): string | null {
  return valid && end - start <= MAX_TOKEN_BYTES ? JSON.parse(bytes.toString("utf8", start, end)) : null;
}

function skipWhitespace(bytes: Buffer, start: number): number {
  let position = start;
  while (WHITESPACE.has(bytes[position])) position++;
  return position;
}
