import { open, stat } from "node:fs/promises";
import type { IpcResult } from "../../shared/channels/index.ts";
import { clamp } from "../../shared/values/index.ts";
import { decodeText, errorMessage } from "../base/index.ts";
import { extensionOf } from "../files/index.ts";
import { localPathOf } from "./files-local-path.ts";

export const DEFAULT_TEXT_PREVIEW_BYTES = 1024 * 1024;
export const MAX_TEXT_PREVIEW_BYTES = 4 * DEFAULT_TEXT_PREVIEW_BYTES;

/** The page shows the same ones as text. */
const TEXT_PREVIEW_EXTENSIONS: ReadonlySet<string> = new Set([
  ...[".md", ".markdown", ".txt", ".csv", ".json", ".yaml", ".yml", ".toml", ".xml", ".js", ".ts", ".jsx"],
  ...[".tsx", ".py", ".java", ".go", ".rs", ".c", ".cpp", ".h", ".hpp", ".html", ".htm", ".css", ".scss"],
  ...[".less", ".sql", ".sh", ".bash", ".swift", ".kt", ".scala", ".lua", ".r", ".m", ".rb", ".php", ".vue"],
  ".svelte",
]);

/** The beginning of a text file. `bytes` is the size of the whole file. */
export async function readTextPreview(
  address: string,
  maxBytes?: number | null,
): Promise<IpcResult<{ text: string; bytes: number; truncated: boolean }>> {
  const filePath = localPathOf(address);
  if (!filePath) return { ok: false, error: "INVALID_PATH" };
  if (!TEXT_PREVIEW_EXTENSIONS.has(extensionOf(filePath))) return { ok: false, error: "UNSUPPORTED_TYPE" };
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
    return { text, bytes: stats.size, truncated: stats.size > bytesRead };
  } finally {
    await file.close();
  }
}

function budgetOf(maxBytes: number | null | undefined): number {
  const wanted =
    maxBytes && Number.isFinite(maxBytes) && maxBytes > 0 ? Math.floor(maxBytes) : DEFAULT_TEXT_PREVIEW_BYTES;
  return clamp(wanted, 1, MAX_TEXT_PREVIEW_BYTES);
}
