/*
 * Sends one HTTP request and hands back its status, headers and whole body. sendOnce goes through
 * sendByWay, which uses Node's own http or https module unless a proxy is set and the address is
 * not loopback; in that case the shared client is loaded and given the same size limit. On the
 * direct way the body is read in full before it is unpacked.
 */
import type { IncomingMessage } from "node:http";
import { isLoopbackUrl } from "../../../../shared/addresses/index.ts";
import type { WebRequest } from "../../../../shared/web-systems/index.ts";
import { type Environment, errorText, isCertificateFailure, setting } from "../../../base/index.ts";
import { OperationError } from "../run.ts";
import type { RawAnswer } from "./exchange.ts";

/**
 * On the direct way this bounds both the bytes that arrive and what they unpack to, so a small
 * compressed answer cannot fill the memory.
 */
const MAX_ANSWER_BYTES = 64 * 1024 * 1024;
const USUAL_HEADERS = { accept: "*/*", "user-agent": "node" };

async function readBody(answer: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of answer) {
    bytes += chunk.length;
    if (bytes > MAX_ANSWER_BYTES) throw new RangeError(`The answer is larger than ${MAX_ANSWER_BYTES} bytes`);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** Some servers compress without being asked. */
async function decoded(body: Buffer, encoding = ""): Promise<Buffer> {
  // An answer without content may still name an encoding, and unpacking nothing would fail.
  if (!/^(?:x-gzip|gzip|deflate|br)$/i.test(encoding.trim()) || body.length === 0) return body;
  const zlib = await import("node:zlib");
  const limit = { maxOutputLength: MAX_ANSWER_BYTES };
  if (/^br$/i.test(encoding.trim())) return zlib.brotliDecompressSync(body, limit);
  // "deflate" comes with and without the header that it should have.
  const isRaw = /^deflate$/i.test(encoding.trim()) && ((body[0] ?? 0) & 0x0f) !== 8;
  // unzipSync tells gzip from zlib by the first bytes. A zlib header starts with a byte such as
  // 0x78, whose low four bits are 8; a raw stream that starts with 0xcb gives 11 and is inflated
  // without a header.
  return isRaw ? zlib.inflateRawSync(body, limit) : zlib.unzipSync(body, limit);
}

async function sendDirectly(
  { url, method, headers, body }: WebRequest,
  timeoutMs: number,
): Promise<RawAnswer> {
  const { request } = await (url.startsWith("https:") ? import("node:https") : import("node:http"));
  const length = body === undefined ? {} : { "content-length": Buffer.byteLength(body) };
  const signal = AbortSignal.timeout(Math.ceil(timeoutMs));
  const options = { method, headers: { ...USUAL_HEADERS, ...headers, ...length }, signal, agent: false };
  try {
    const answer = await new Promise<IncomingMessage>((resolve, reject) =>
      request(url, options, resolve).on("error", reject).end(body),
    );
    return {
      status: answer.statusCode ?? 0,
      headers: {
        get: (name) => answer.headers[name]?.toString() ?? null,
        getSetCookie: () => answer.headers["set-cookie"] ?? [],
      },
      body: await decoded(await readBody(answer), answer.headers["content-encoding"]),
    };
  } catch (error) {
    // The time limit also runs while the body is read, and its abort surfaces as a generic error,
    // so the signal is asked before the error is.
    if (signal.aborted) throw new Error(`The system did not answer within ${timeoutMs} ms`);
    // For a host with several addresses the error itself has no message.
    throw error instanceof AggregateError ? error.errors[0] : error;
  }
}

/**
 * One request, whose redirect is not followed. The scripts' usual HTTP client takes longer to start than all the
 * rest of a learned call, so it is loaded only for its proxy support.
 */
export async function sendOnce(env: Environment, request: WebRequest, timeoutMs: number): Promise<RawAnswer> {
  try {
    // Without this await a rejection would bypass the catch below, and certificate failures would
    // keep their raw form.
    return await sendByWay(env, request, timeoutMs);
  } catch (error) {
    throw isCertificateFailure(error)
      ? new OperationError("CERTIFICATE_NOT_TRUSTED", errorText(error))
      : error;
  }
}

async function sendByWay(env: Environment, request: WebRequest, timeoutMs: number): Promise<RawAnswer> {
  const hasProxy = setting(env, "HTTPS_PROXY", "https_proxy", "HTTP_PROXY", "http_proxy") !== "";
  if (!hasProxy || isLoopbackUrl(request.url)) return sendDirectly(request, timeoutMs);
  const { send } = await import("../../../base/http.ts");
  return send({ ...request, timeoutMs, redirect: "manual", maxBytes: MAX_ANSWER_BYTES });
}
