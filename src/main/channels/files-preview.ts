/*
 * Reads the start of a text file for a preview without loading the rest. The address and extension
 * are checked before the disk is touched; then the byte budget is settled, and one read from
 * offset 0 fills a buffer of at most that size. Refusals and read errors come back as `ok: false`,
 * not as exceptions.
 */
import { open, stat } from "node:fs/promises";
import type { IpcResult } from "../../shared/channels/index.ts";
import { TEXT_FILE_EXTENSIONS } from "../../shared/text-files/index.ts";
import { clamp } from "../../shared/values/index.ts";
import { decodeText, errorMessage, localPathOf } from "../base/index.ts";
import { extensionOf } from "../files/index.ts";

export const DEFAULT_TEXT_PREVIEW_BYTES = 1024 * 1024;
export const MAX_TEXT_PREVIEW_BYTES = 4 * DEFAULT_TEXT_PREVIEW_BYTES;

/** The beginning of a text file. `bytes` is the size of the whole file. */
export async function readTextPreview(
  address: string,
  maxBytes?: number | null,
): Promise<IpcResult<{ text: string; bytes: number; truncated: boolean }>> {
  const filePath = localPathOf(address);
  if (!filePath) return { ok: false, error: "INVALID_PATH" };
  if (!TEXT_FILE_EXTENSIONS.has(extensionOf(filePath))) return { ok: false, error: "UNSUPPORTED_TYPE" };
  try {
    return { ok: true, ...(await readStart(filePath, budgetOf(maxBytes))) };
  } catch (error) {
    return { ok: false, error: errorMessage(error) || "READ_FAILED" };
  }
}

async function readStart(filePath: string, maxBytes: number) {
  const stats = await stat(filePath);
  if (!stats.isFile()) throw new Error("NOT_FILE");
  const file = await open(filePath);
  try {
    const length = Math.min(stats.size, maxBytes);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, 0);
    const text = decodeText(buffer.subarray(0, bytesRead));
    // Compared with the bytes read, not with the budget: 5 MiB read up to 4 MiB is truncated, an
    // empty file is not.
    return { text, bytes: stats.size, truncated: stats.size > bytesRead };
  } finally {
    await file.close();
  }
}

function budgetOf(maxBytes: number | null | undefined): number {
  // Null, 0, negative and non-finite values mean the default. A fraction such as 0.5 floors to 0,
  // which the clamp raises to 1.
  const wanted =
    maxBytes && Number.isFinite(maxBytes) && maxBytes > 0 ? Math.floor(maxBytes) : DEFAULT_TEXT_PREVIEW_BYTES;
  return clamp(wanted, 1, MAX_TEXT_PREVIEW_BYTES);
}
