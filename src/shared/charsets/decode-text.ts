/** Which encoding a file has is told from so much of it. */
const SAMPLE_LENGTH = 64 * 1024;
/** They stand alone, or in pairs beside a letter as in "Größe". A Chinese character is such a pair, but rarely stands there. */
const ACCENTS =
  /(?<![\x80-\xff])(?:[\x80-\xff]|(?<=[a-z])[\x80-\xff]{2}|[\x80-\xff]{2}(?=[a-z]))(?![\x80-\xff])/g;
/** How Chinese files write "½" and other rare signs. In another text these bytes hardly ever meet. */
const FOUR_BYTE_SIGNS = /[\x81-\xfe]\d[\x81-\xfe]\d/g;

/**
 * The text of a file, or of a piece whose last character may be cut: by its byte order mark, else as UTF-8 where it is
 * that, else as Windows writes it. Spreadsheets save Chinese and Arabic tables that way to this day.
 */
export function decodeText(bytes: Uint8Array): string {
  const decode = (encoding: string, options?: { fatal: boolean }) =>
    new TextDecoder(encoding, options).decode(bytes, { stream: true });
  const mark = latinOf(bytes.subarray(0, 3));
  if (mark.startsWith("\xff\xfe")) return decode("utf-16le");
  if (mark.startsWith("\xfe\xff")) return decode("utf-16be");
  try {
    return decode("utf-8", { fatal: mark !== "\xef\xbb\xbf" });
  } catch {
    return decode(encodingOf(bytes));
  }
}

/** A sign for each byte. */
export const latinOf = (bytes: Uint8Array): string =>
  Array.from(bytes, (byte) => String.fromCharCode(byte)).join("");

/** Whether a decoded file is a text at all. Some programs pad one at its end. */
export const isPlainText = (text: string): boolean => !/\0[^\0]/.test(text.slice(0, SAMPLE_LENGTH));

/** Of a file that no name calls a text. Compressed bytes may hold no zero, but signs that texts don't have. */
export function looksLikeText(text: string): boolean {
  const sample = text.slice(0, SAMPLE_LENGTH);
  const areRare = (signs: RegExp, share: number) =>
    (sample.match(signs)?.length ?? 0) <= sample.length * share;
  return !sample.includes("\0") && areRare(/(?![\t\n\r])\p{Cc}/gu, 0.05) && areRare(/\ufffd/g, 0.01);
}

/** Of what is no clean UTF-8. */
function encodingOf(bytes: Uint8Array): string {
  const start = bytes.findIndex((byte) => byte > 0x7f);
  const sample = bytes.subarray(start, start + SAMPLE_LENGTH);
  const brokenIn = (text: string) => text.split("\ufffd").length - 1;
  const decoded = (encoding: string) => new TextDecoder(encoding).decode(sample, { stream: true });

  // A log with a few damaged bytes is still UTF-8.
  const asUtf8 = decoded("utf-8");
  const intact = asUtf8.match(/[^\0-\x7f\ufffd]/g)?.length ?? 0;
  if (brokenIn(asUtf8) * 4 < intact) return "utf-8";

  // Chinese takes two bytes a character and Arabic one, so Arabic words of odd length break as Chinese.
  const latin = latinOf(sample).replace(FOUR_BYTE_SIGNS, "");
  const runs = latin.match(/[\x80-\xff]+/g) ?? [];
  const accents = latin.match(ACCENTS) ?? [];
  if (accents.length > runs.length / 2) return "windows-1252";
  return brokenIn(decoded("gb18030")) > runs.length / 5 ? "windows-1256" : "gb18030";
}
