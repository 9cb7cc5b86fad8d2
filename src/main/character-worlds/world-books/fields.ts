import { clamp, listOf } from "../../../shared/values/index.ts";
import { MAX_WORLD_BOOK_SHORT_STRING_CHARS } from "../limits/index.ts";
import { codePointLength } from "../plain-data/index.ts";
import { assertAtMost } from "./errors.ts";

/* Readers for the fields of a book. A value of the wrong kind gives the default; only a size can refuse a book. */

export function boundedText(
  text: string,
  limitKind: string,
  limit = MAX_WORLD_BOOK_SHORT_STRING_CHARS,
): string {
  if (text.length > limit) assertAtMost(limitKind, limit, codePointLength(text));
  return text;
}

export function readBoolean(value: unknown, fallback = false): boolean {
  return typeof value === "boolean" ? value : fallback;
}

/** The first choice is the default. */
export function readChoice<const Choice extends string>(
  value: unknown,
  choices: readonly [Choice, ...Choice[]],
): Choice {
  return choices.find((choice) => choice === value) ?? choices[0];
}

const isText = (value: unknown): value is string => typeof value === "string";

export function readTexts(value: unknown, limitKind: string, limit: number): string[] {
  const items = listOf(value);
  assertAtMost(limitKind, limit, items.length);
  return items.filter(isText).map((text) => boundedText(text, limitKind));
}

export function readMergedTexts(lists: readonly unknown[], limitKind: string, limit: number): string[] {
  const texts = [...new Set(lists.flatMap(listOf).filter(isText))].map((text) =>
    boundedText(text, limitKind),
  );
  assertAtMost(limitKind, limit, texts.length);
  return texts;
}

/** What `Number` gives, without asking a record for its text: a card may bring a member named "toString". */
function toNumber(value: unknown): number {
  if (!Array.isArray(value)) return typeof value === "object" ? Number.NaN : Number(value);
  const only: unknown = value[0] ?? "";
  return value.length > 1 || typeof only === "boolean" ? Number.NaN : toNumber(only);
}

/** Clamped to 0 to `maximum`. Null when the value is missing or no finite number. */
export function readNumber(value: unknown, maximum: number): number | null {
  const number = toNumber(value);
  return Number.isFinite(number) ? clamp(number, 0, maximum) : null;
}

/** Rounds down and clamps, and never fails: real cards hold negative orders. */
export function readWholeNumber(value: unknown, maximum: number): number | null {
  const number = readNumber(value, maximum);
  return number === null ? null : Math.floor(number);
}

/** The fields that were read, then every other key of the source. `consumed` names keys that were read under another name. */
export function withExtraKeys<Fields extends object>(
  fields: Fields,
  source: Record<string, unknown>,
  consumed: readonly string[] = [],
): Fields {
  const extras = Object.entries(source).filter(
    ([key]) => !Object.hasOwn(fields, key) && !consumed.includes(key),
  );
  return extras.length === 0 ? fields : { ...fields, ...Object.fromEntries(extras) };
}
