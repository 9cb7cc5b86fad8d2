/** The text's first `length` UTF-16 units, one fewer where the cut would split a character. */
export function firstUnits(text: string, length: number): string {
  if (length >= text.length) return text;
  const splitsPair =
    /[\ud800-\udbff]/.test(text.charAt(length - 1)) && /[\udc00-\udfff]/.test(text.charAt(length));
  return text.slice(0, Math.max(0, splitsPair ? length - 1 : length));
}

export function oneLine(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** At most `limit` UTF-16 units, the last of which is "…" when something was left out. */
export function cutWithMark(text: string, limit: number): string {
  return text.length > limit ? `${firstUnits(text, limit - 1)}…` : text;
}

/** The text on one line of at most `limit` UTF-16 units. */
export function shorten(text: string, limit: number): string {
  return cutWithMark(oneLine(text), limit);
}

/** Any value as one line of at most `limit` characters, cut without a mark. Doing it again changes nothing. */
export function cleanText(value: unknown, limit: number): string {
  return firstUnits(oneLine(String(value ?? "")), limit).trimEnd();
}

/** The source of a regular expression that matches just this text, with or without the flag "u". */
export function escapeRegExp(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
}

/** The text as it stands where its percent signs are no valid escapes. */
export function decodePercents(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/**
 * What was typed for a machine, such as a number or an address. An Arabic keyboard and a Chinese input method give digits
 * of their own, and text copied from a page may bring invisible marks along.
 */
export const withPlainDigits = (text: string): string =>
  text
    .normalize("NFKC")
    .replace(/\p{Cf}/gu, "")
    .replace(/[\u0660-\u0669\u06f0-\u06f9]/g, (digit) => String(digit.charCodeAt(0) % 16))
    .trim();
