/** Which encoding a file has is told from so much of it. */
const SAMPLE_LENGTH = 64 * 1024;
/** They stand alone, or in pairs beside a letter as in "Größe". A Chinese character is such a pair, but rarely stands there. */
const ACCENTS =
  /(?<![\x80-\xff])(?:[\x80-\xff]|(?<=[a-z])[\x80-\xff]{2}|[\x80-\xff]{2}(?=[a-z]))(?![\x80-\xff])/g;
/** How Chinese files write "½" and other rare signs. In another text these bytes hardly ever meet. */
const FOUR_BYTE_SIGNS = /[\x81-\xfe]\d[\x81-\xfe]\d/g;

/**
 * Reads whole texts in that encoding, and throws for one that no decoder knows. All older encodings go through here: in one
 * go, Node.js loses the quotation marks, dashes and € signs of windows-1252.
 */
export function decoderOf(encoding: string): (bytes: Uint8Array) => string {
  const decoder = new TextDecoder(encoding);
  return (bytes) => decoder.decode(bytes, { stream: true }) + decoder.decode(new Uint8Array());
}

const CONTROLS = /[\x80-\x9f]+/g;

/**
 * A text that a script may have read in the way that loses signs: it then has a control character for each of them, which
 * nobody sees. No text for people has such characters of its own, but for U+0085, which ends the lines of some old ones. None
 * of our readers takes it for that, so it becomes "…" like the others.
 */
export const withLostSigns = (text: string): string =>
  text.replace(CONTROLS, (run) => decoderOf("windows-1252")(bytesOf(run)));

/** Whether signs of a finished text are lost. One without any other line end may end its lines with U+0085. */
export const lacksSigns = (text: string): boolean =>
  /[\x80-\x84\x86-\x9f]/.test(text) || (text.includes("\x85") && text.includes("\n"));

/**
 * The text of a file, or of a piece whose last character may be cut: by its byte order mark, else as UTF-8 where it is
 * that, else as Windows writes it. Spreadsheets save Chinese and Arabic tables that way to this day.
 */
export function decodeText(bytes: Uint8Array): string {
  const known = knownEncoding(bytes);
  return new TextDecoder(known ?? encodingOf(bytes)).decode(bytes, { stream: true });
}

/** Undefined where the encoding can only be guessed from what the text would say. */
export function knownEncoding(bytes: Uint8Array): string | undefined {
  const mark = latinOf(bytes.subarray(0, 3));
  if (mark.startsWith("\xff\xfe")) return "utf-16le";
  if (mark.startsWith("\xfe\xff")) return "utf-16be";
  try {
    new TextDecoder("utf-8", { fatal: mark !== "\xef\xbb\xbf" }).decode(bytes, { stream: true });
    return "utf-8";
  } catch {
    return undefined;
  }
}

/** So many arguments every engine takes. */
const SIGNS_AT_ONCE = 8192;

/** A sign for each byte. One by one they would take a hundred times as long. */
export function latinOf(bytes: Uint8Array): string {
  let text = "";
  for (let start = 0; start < bytes.length; start += SIGNS_AT_ONCE)
    text += String.fromCharCode(...bytes.subarray(start, start + SIGNS_AT_ONCE));
  return text;
}

const bytesOf = (latin: string): Uint8Array => Uint8Array.from(latin, (sign) => sign.charCodeAt(0));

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
export function encodingOf(bytes: Uint8Array): string {
  const start = bytes.findIndex((byte) => byte > 0x7f);
  const sample = bytes.subarray(start, start + SAMPLE_LENGTH);
  const brokenIn = (text: string) => text.split("\ufffd").length - 1;
  const decoded = (encoding: string) => new TextDecoder(encoding).decode(sample, { stream: true });

  // A log with a few damaged bytes is still UTF-8.
  const asUtf8 = decoded("utf-8");
  const intact = asUtf8.match(/[^\0-\x7f\ufffd]/g)?.length ?? 0;
  if (brokenIn(asUtf8) * 4 < intact) return "utf-8";

  const latin = latinOf(sample).replace(FOUR_BYTE_SIGNS, "");
  const runs = latin.match(/[\x80-\xff]+/g) ?? [];
  const accents = latin.match(ACCENTS) ?? [];
  if (accents.length > runs.length / 2) return "windows-1252";
  // Chinese takes two bytes a character and Arabic one, so Arabic words of odd length break as Chinese.
  const isBroken = brokenIn(decoded("gb18030")) > runs.length / 5;
  return isBroken || isArabic(runs.join("")) ? "windows-1256" : "gb18030";
}

/**
 * Of a text that is too short to break as Chinese. All its bytes must be Arabic letters, and Chinese texts mostly
 * have common characters, which come first in their table. Where it could be either, the system's language decides.
 */
function isArabic(bytes: string): boolean {
  const letters = decoderOf("windows-1256")(bytesOf(bytes));
  if (!/^[\p{sc=Arabic}،؛؟ـ\u064b-\u0652]+$/u.test(letters)) return false;
  const { locale } = Intl.DateTimeFormat().resolvedOptions();
  const hasRare = /^(?:..)*?[\xd8-\xff]/s.test(bytes);
  // Many Chinese names have a rare one.
  return locale.startsWith("ar") || (hasRare && !locale.startsWith("zh"));
}
