/** Which encoding a file has is told from so much of it. */
const SAMPLE_LENGTH = 64 * 1024;
const NO_ASCII = /[\x80-\xff]/;

/**
 * The text of a file, or of a piece whose last character may be cut: by its byte order mark, else as UTF-8 where it is
 * that, else as Windows writes it. Spreadsheets save Chinese and Arabic tables that way to this day.
 */
export function decodeText(bytes: Buffer): string {
  const decode = (encoding: string, options?: { fatal: boolean }) =>
    new TextDecoder(encoding, options).decode(bytes, { stream: true });
  const mark = bytes.toString("latin1", 0, 3);
  if (mark.startsWith("\xff\xfe")) return decode("utf-16le");
  if (mark.startsWith("\xfe\xff")) return decode("utf-16be");
  try {
    return decode("utf-8", { fatal: mark !== "\xef\xbb\xbf" });
  } catch {
    return decode(encodingOf(bytes));
  }
}

/** Of what is no clean UTF-8. */
function encodingOf(bytes: Buffer): string {
  const start = bytes.findIndex((byte) => byte > 0x7f);
  const sample = bytes.subarray(start, start + SAMPLE_LENGTH);
  const brokenIn = (text: string) => text.split("\ufffd").length - 1;
  const decoded = (encoding: string) => new TextDecoder(encoding).decode(sample, { stream: true });

  // A log with a few damaged bytes is still UTF-8.
  const asUtf8 = decoded("utf-8");
  const intact = asUtf8.match(/[^\0-\x7f\ufffd]/g)?.length ?? 0;
  if (brokenIn(asUtf8) * 4 < intact) return "utf-8";

  // Chinese takes two bytes a character and Arabic one, so Arabic words of odd length break as Chinese. Accents stand alone.
  const runs = sample
    .toString("latin1")
    .split(/[^\x80-\xff]+/)
    .filter((run) => NO_ASCII.test(run));
  if (runs.filter(({ length }) => length === 1).length > runs.length / 2) return "windows-1252";
  return brokenIn(decoded("gb18030")) > runs.length / 5 ? "windows-1256" : "gb18030";
}
