import { Agent, EnvHttpProxyAgent, fetch, type Headers } from "undici";
import { isLoopbackUrl, isUrl } from "../../shared/addresses/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";
import type { Terminal } from "./terminal.ts";

export interface HttpRequest {
  readonly url: string;
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string;
  /** For one attempt, from connecting to the last byte. */
  readonly timeoutMs?: number;
  readonly maxBytes?: number;
  readonly redirect?: "follow" | "manual";
}

export interface HttpAnswer {
  readonly ok: boolean;
  readonly status: number;
  readonly statusText: string;
  readonly headers: Headers;
  readonly body: Buffer;
}

/** The waits before the second, third and fourth attempt at a read. */
const RETRY_DELAYS_MS = [500, 1000, 2000];

/** The client's own limits would end a request after five minutes, and a video takes up to fifteen. */
const NO_IDLE_LIMITS = { headersTimeout: 0, bodyTimeout: 0 };

/** One attempt. Rejects when no whole answer came; any status is an answer. */
export async function send(request: HttpRequest): Promise<HttpAnswer> {
  const { url, timeoutMs = 60_000, maxBytes = Number.POSITIVE_INFINITY, ...options } = request;
  const signal = AbortSignal.timeout(Math.ceil(timeoutMs));
  const dispatcher = isLoopbackUrl(url) ? new Agent(NO_IDLE_LIMITS) : new EnvHttpProxyAgent(NO_IDLE_LIMITS);
  try {
    const response = await fetch(url, { ...options, signal, dispatcher });
    const chunks: Uint8Array[] = [];
    let bytes = 0;
    for await (const chunk of response.body ?? []) {
      bytes += chunk.length;
      if (bytes > maxBytes) throw new RangeError(`The answer is larger than ${maxBytes} bytes at ${url}`);
      chunks.push(chunk);
    }
    const { ok, status, statusText, headers } = response;
    return { ok, status, statusText, headers, body: Buffer.concat(chunks) };
  } finally {
    await dispatcher.destroy();
  }
}

/** A GET is repeated while it fails in a way that may pass. Anything else may be billed, and is sent exactly once. */
export async function sendPatiently(
  clock: Pick<Terminal, "pause">,
  request: HttpRequest,
): Promise<HttpAnswer> {
  const isRead = (request.method ?? "GET").toUpperCase() === "GET" && isUrl(request.url);
  for (const delay of isRead ? RETRY_DELAYS_MS : []) {
    const answer = await send(request).catch(() => null);
    if (answer && answer.status < 500 && answer.status !== 429) return answer;
    await clock.pause(delay);
  }
  return send(request);
}

/** An empty body is an empty record, and one that is no JSON stands under `raw`. */
export function jsonOf({ body }: HttpAnswer): unknown {
  const raw = body.toString();
  try {
    return raw ? JSON.parse(raw) : {};
  } catch {
    return { raw };
  }
}

export const statusLine = ({ status, statusText }: HttpAnswer) => `${status} ${statusText}`;

/** Rejects with the service's own words when the status is no success. */
export async function requestJson(clock: Pick<Terminal, "pause">, request: HttpRequest): Promise<unknown> {
  const answer = await sendPatiently(clock, request);
  const value = jsonOf(answer);
  if (answer.ok) return value;
  const { message, code } = fieldsOf(value);
  throw new Error(String(message || code || answer.body.toString() || statusLine(answer)));
}

/** Without a key there is no `Authorization`. */
export function jsonHeaders(key: string): Record<string, string> {
  return { ...(key && { Authorization: `Bearer ${key}` }), "Content-Type": "application/json" };
}

export function jsonPost(url: string, key: string, body: object, timeoutMs?: number): HttpRequest {
  return { url, method: "POST", headers: jsonHeaders(key), body: JSON.stringify(body), timeoutMs };
}
