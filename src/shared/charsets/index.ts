import { decoderOf, decodeText, latinOf } from "./decode-text.ts";

export {
  decoderOf,
  decodeText,
  encodingOf,
  isPlainText,
  knownEncoding,
  lacksSigns,
  latinOf,
  looksLikeText,
  withLostSigns,
} from "./decode-text.ts";

/** So much of a mail tells whether it has the charset that it declares. */
const SAMPLE_LENGTH = 16 * 1024;
const HEAD_LENGTH = 4 * 1024;

/** Those that the declarations name, in their order. A declaration is a Content-Type, or a meta tag. */
function knownCharsets(declarations: readonly string[]): string[] {
  return declarations.flatMap((declaration) => {
    // Programs declare ASCII whatever they write, and in a real one the charset makes no difference.
    const charset = /charset\s*=\s*["']?(?!(?:us-)?ascii)([\w-]+)/i.exec(declaration)?.[1];
    try {
      // Texts that say "gb2312" or "gbk" use characters of the larger set, as browsers allow.
      return charset ? new TextDecoder(/^gb/i.test(charset) ? "gb18030" : charset).encoding : [];
    } catch {
      // No decoder has that name: the next declaration counts.
      return [];
    }
  });
}

export const declaredCharset = (declarations: readonly string[]): string =>
  knownCharsets(declarations)[0] ?? "utf-8";

const decodeAs = (charset: string, bytes: Uint8Array): string => decoderOf(charset)(bytes);

/** Where nothing is declared, the bytes tell. */
export function decodeAsDeclared(bytes: Uint8Array, declarations: readonly string[]): string {
  const [charset] = knownCharsets(declarations);
  return charset ? decodeAs(charset, bytes) : decodeText(bytes);
}

/**
 * The text of a mail's part or header. Many programs declare no charset, or that of their own country whatever they
 * write, so a declaration counts only where the bytes bear it out.
 */
export function decodeMail(written: Uint8Array, declarations: readonly string[]): string {
  // With a line end behind it, the last letter can't be taken for the beginning of a longer one.
  const bytes = new Uint8Array(written.length + 1);
  bytes.set(written);
  bytes[written.length] = 0x0a;
  return decodeLines(bytes, declarations).replace(/\n$/, "");
}

function decodeLines(bytes: Uint8Array, declarations: readonly string[]): string {
  const head = latinOf(bytes.subarray(0, HEAD_LENGTH));
  if (head.includes("\x1b$B")) return decodeAs("iso-2022-jp", bytes);
  // Before the words there may be a long style sheet.
  const start = Math.max(
    0,
    bytes.findIndex((byte) => byte > 0x7f),
  );
  const sample = bytes.subarray(start, start + SAMPLE_LENGTH);
  const charsets = knownCharsets([...declarations, ...(head.match(/<meta\s[^<>]*>/gi) ?? [])]);
  const charset = charsets.find((one) => isBorneOut(one, sample));
  if (charset) return decodeAs(charset, bytes);
  const text = decodeText(bytes);
  // A few Chinese characters may pass for signs that hardly any language has.
  const isChance =
    /[\u0180-\u02ff\u0500-\u058f]/.test(text.slice(start, start + SAMPLE_LENGTH / 2)) &&
    !/[\x80-\xff]/.test(latinOf(sample).replace(/[\xb0-\xf7][\xa1-\xfe]/g, ""));
  return isChance ? decodeAs("gb18030", bytes) : text;
}

function isBorneOut(charset: string, bytes: Uint8Array): boolean {
  const text = decodeAs(charset, bytes);
  const faults = text.match(/\ufffd/g)?.length ?? 0;
  if (faults * 10 > (text.match(/[^\0-\x7f]/g)?.length ?? 0)) return false;
  const runs = latinOf(bytes).match(/[\x80-\xff]+/g) ?? [];
  if (charset === "utf-8" || runs.length === 0) return true;
  // Two or three characters of two bytes each may pass for the shorter signs of UTF-8.
  if (!decodeAs("utf-8", bytes).includes("\ufffd"))
    return /^(?:gb|big5|euc|shift)/.test(charset) && /^[\x80-\xdf]{2,6}$/.test(runs.join(""));
  // Any bytes are a text in this one. Its own letters rarely stand side by side, and those of other scripts always do.
  const words = runs.filter((run) => run.length > 3 && new Set(run).size > 2);
  return charset !== "windows-1252" || words.join("").length <= runs.join("").length / 2;
}
