import { createHash, randomInt, randomUUID } from "node:crypto";
import { once } from "node:events";
import { createWriteStream } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { setTimeout as pause } from "node:timers/promises";
import { errorCode } from "./records.ts";

const DEFAULT_TIMEOUT_MS = 120_000;
const DEFAULT_MAX_BYTES = 50 * 1024 * 1024;
const DEFAULT_ATTEMPTS = 3;
const TRANSIENT_CODES = ["ECONNRESET", "ETIMEDOUT", "EAI_AGAIN", "UND_ERR_SOCKET", "UND_ERR_CONNECT_TIMEOUT"];

export const ARTIFACT_TOO_LARGE = "ARTIFACT_TOO_LARGE";

export interface DownloadOptions {
  fetch(url: string, options: { headers: Record<string, string>; signal: AbortSignal }): Promise<Response>;
  readonly headers?: Readonly<Record<string, string>>;
  /** For each attempt, from connecting to the last byte. */
  readonly timeoutMs?: number;
  /** An attempt ends when no byte has come for so long. */
  readonly stallMs?: number;
  /** Infinity for no limit. */
  readonly maxBytes?: number;
  readonly attempts?: number;
  onProgress?(writtenBytes: number, totalBytes: number): void;
}

/**
 * The body at an address. Time-outs and broken connections are tried again. Throws "HTTP <status>",
 * `ARTIFACT_TOO_LARGE` or the network's last error. The caller checks the digest.
 */
export function fetchArtifactBuffer(url: string, options: DownloadOptions): Promise<Buffer> {
  return withAttempts(options, () => buffer(bodyPieces(url, options)));
}

/** The same into a file, which is replaced only by a complete download. */
export async function downloadArtifactToFile(
  url: string,
  destination: string,
  options: DownloadOptions,
): Promise<{ bytes: number; sha256: string }> {
  const part = `${destination}.${randomUUID()}.part`;
  await mkdir(path.dirname(destination), { recursive: true });
  try {
    return await withAttempts(options, async () => {
      const hash = createHash("sha256");
      const file = createWriteStream(part);
      const digesting = async function* () {
        for await (const piece of bodyPieces(url, options)) {
          hash.update(piece);
          yield piece;
        }
      };
      // Else a quick failure could remove the file before it is made.
      await once(file, "ready");
      await pipeline(digesting, file);
      await rename(part, destination);
      return { bytes: file.bytesWritten, sha256: hash.digest("hex") };
    });
  } finally {
    await rm(part, { force: true });
  }
}

async function* bodyPieces(url: string, options: DownloadOptions): AsyncGenerator<Uint8Array> {
  const { timeoutMs = DEFAULT_TIMEOUT_MS, stallMs = timeoutMs, maxBytes = DEFAULT_MAX_BYTES } = options;
  const attempt = new AbortController();
  const timeOut = () =>
    attempt.abort(Object.assign(new Error("The download timed out."), { code: "ETIMEDOUT" }));
  const deadline = setTimeout(timeOut, timeoutMs);
  const stall = setTimeout(timeOut, stallMs);
  const checkSize = (bytes: number) => {
    if (maxBytes > 0 && bytes > maxBytes) throw new Error(ARTIFACT_TOO_LARGE);
  };
  try {
    // The digest covers the bytes as they are stored, so the transport must not compress them.
    const headers = { ...options.headers, "Accept-Encoding": "identity" };
    const response = await options.fetch(url, { headers, signal: attempt.signal });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const totalBytes = Number(response.headers.get("content-length"));
    checkSize(totalBytes);
    let writtenBytes = 0;
    for await (const piece of response.body ?? []) {
      writtenBytes += piece.length;
      checkSize(writtenBytes);
      stall.refresh();
      yield piece;
      options.onProgress?.(writtenBytes, totalBytes);
    }
  } finally {
    clearTimeout(deadline);
    clearTimeout(stall);
    // Frees the connection of a body that was not read to its end.
    attempt.abort();
  }
}

async function withAttempts<Result>(
  { attempts = DEFAULT_ATTEMPTS }: DownloadOptions,
  work: () => Promise<Result>,
): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work();
    } catch (error) {
      const codes = [error, error instanceof Error && error.cause].map(errorCode);
      if (attempt >= attempts || !codes.some((code) => TRANSIENT_CODES.includes(code))) throw error;
      await pause(Math.min(8000, 500 * 2 ** (attempt - 1)) + randomInt(250));
    }
  }
}
