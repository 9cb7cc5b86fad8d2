import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import { parseRange } from "./byte-range.ts";

/** Headers of every answer: nothing is guessed, nothing is shared with other origins. */
export const COMMON_HEADERS = {
  "X-Content-Type-Options": "nosniff",
  "Cross-Origin-Resource-Policy": "same-origin",
  "Referrer-Policy": "no-referrer",
};

export function sendStatus(response: ServerResponse, status: number, reason = ""): void {
  response.writeHead(status, { ...COMMON_HEADERS, "Content-Type": "text/plain; charset=utf-8" });
  response.end(reason);
}

/** Streams a file, or the range of it that was asked for; a known version is answered with 304. */
export async function sendFile(
  request: IncomingMessage,
  response: ServerResponse,
  filePath: string,
  headers: Record<string, string>,
): Promise<void> {
  const found = await stat(filePath).catch(() => null);
  if (!found?.isFile()) return sendStatus(response, 404, "There is no such file.");
  const version = `"${found.mtimeMs.toString(36)}-${found.size.toString(36)}"`;
  const head = { ...headers, ETag: version };
  if (request.headers["if-none-match"] === version) {
    response.writeHead(304, { ...COMMON_HEADERS, ...head }).end();
    return;
  }
  const range = writeHead(request, response, found.size, head);
  if (!range) return;
  // A player that skips drops its request half way; that is no failure.
  await pipeline(createReadStream(filePath, range), response).catch(() => response.destroy());
}

export function sendBytes(
  request: IncomingMessage,
  response: ServerResponse,
  bytes: Uint8Array,
  headers: Record<string, string>,
): void {
  const range = writeHead(request, response, bytes.length, headers);
  if (range) response.end(bytes.subarray(range.start, range.end + 1));
}

/** The bytes to send, or null when the answer is complete without a body. */
function writeHead(
  request: IncomingMessage,
  response: ServerResponse,
  size: number,
  headers: Record<string, string>,
): { start: number; end: number } | null {
  const head: Record<string, string> = { ...COMMON_HEADERS, ...headers, "Accept-Ranges": "bytes" };
  const sameVersion = [undefined, headers.ETag].includes(request.headers["if-range"] as string | undefined);
  const range = sameVersion ? parseRange(request.headers.range, size) : null;
  if (range === "unsatisfiable") {
    response.writeHead(416, { ...head, "Content-Range": `bytes */${size}` }).end();
    return null;
  }
  const { start, end } = range ?? { start: 0, end: size - 1 };
  head["Content-Length"] = String(end - start + 1);
  if (range) head["Content-Range"] = `bytes ${start}-${end}/${size}`;
  response.writeHead(range ? 206 : 200, head);
  if (request.method !== "HEAD" && end >= start) return { start, end };
  response.end();
  return null;
}
