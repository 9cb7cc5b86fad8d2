import type { BlobRef } from "../../../shared/records/index.ts";
import { isBlobRef } from "./blob-reference.ts";
import type { BlobStore } from "./blob-store.ts";

/** Characters from which a value moves out: a smaller one isn't worth a file and a catalogue row. */
export const INLINE_THRESHOLD = 8192;

const MAX_WRAPPED_LINE = 76;

/** What somebody said is shown as text and read by the model, so it stays text even where it is a data address. */
const WORDS: ReadonlySet<string> = new Set(["content", "text", "assistantText"]);

export interface StoredBlob {
  readonly hash: string;
  readonly bytes: number;
  readonly mime: string;
}

/**
 * Moves the large inline data of a message into the blob tree. The message itself is left as it was; the
 * answer is a copy with references, and the distinct blobs that were written for it.
 */
export function externalize<Message>(
  message: Message,
  blobs: Pick<BlobStore, "write">,
): { envelope: Message; refs: StoredBlob[] } {
  const stored = new Map<string, StoredBlob>();

  const store = (base64: string, mime: string): BlobRef => {
    const { hash, bytes } = blobs.write(Buffer.from(base64, "base64"));
    if (!stored.has(hash)) stored.set(hash, { hash, bytes, mime });
    return { __blobRef: hash, mime, bytes };
  };

  const moveText = (text: string): unknown => {
    const data = text.length >= INLINE_THRESHOLD ? parseDataUrl(text) : null;
    return data ? store(data.base64, data.mime) : text;
  };

  const walk = (value: unknown): unknown => {
    if (typeof value === "string") return moveText(value);
    if (Array.isArray(value)) return value.map(walk);
    // Dates, buffers and the like say themselves what they are in JSON.
    if (!isRecord(value) || typeof value.toJSON === "function" || isBlobRef(value)) return value;
    const imageType = contentImageType(value);
    // `fromEntries` keeps a field named "__proto__" a plain field.
    return Object.fromEntries(
      Object.entries(value).map(([key, child]) => {
        if (key === "data" && imageType !== null) return [key, store(String(child), imageType)];
        return [key, typeof child === "string" && WORDS.has(key) ? child : walk(child)];
      }),
    );
  };

  return { envelope: walk(message) as Message, refs: [...stored.values()] };
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}

function parseDataUrl(text: string): { mime: string; base64: string } | null {
  if (!text.startsWith("data:")) return null;
  const comma = text.indexOf(",");
  const header = text.slice("data:".length, comma);
  if (comma < 0 || !header.toLowerCase().endsWith(";base64")) return null;
  const base64 = text.slice(comma + 1);
  if (!isBase64(base64)) return null;
  return { mime: header.slice(0, header.indexOf(";")) || "application/octet-stream", base64 };
}

/** The media type of a record that carries an image as bare base64 in `data`, or null. */
function contentImageType(record: Record<string, unknown>): string | null {
  const { data } = record;
  const type = record.mediaType || record.mimeType;
  if (typeof type !== "string" || !/^image\//i.test(type)) return null;
  if (typeof data !== "string" || data.length < INLINE_THRESHOLD || data.startsWith("data:")) return null;
  return isBase64(data) ? type : null;
}

/**
 * Decoding drops in silence what isn't base64, such as the question typed behind a pasted image. So white
 * space counts only where it wraps lines of one width.
 */
function isBase64(text: string): boolean {
  const lines = text.trim().split(/\s+/);
  const width = lines[0]?.length ?? 0;
  const last = lines.length - 1;
  const wrapped = lines.every((line, index) => (index < last ? line.length === width : line.length <= width));
  if (last > 0 && (width > MAX_WRAPPED_LINE || !wrapped)) return false;
  const digits = lines.join("");
  const padding = digits.indexOf("=");
  return !/[^\w+/=-]/.test(digits) && (padding < 0 || padding >= digits.length - 2);
}
