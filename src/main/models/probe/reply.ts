import { fieldsOf, type LooseRecord, listOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { errorCode, errorMessage } from "../../base/index.ts";
import { proxyAwareFetch } from "../../service/index.ts";

export interface ResponseShape {
  readonly hasContent: boolean;
  readonly hasReasoning: boolean;
  readonly hasToolCalls: boolean;
  readonly finishReason: string;
}

/** The outcome of one request of a probe. */
export interface ProbeReply {
  readonly ok: boolean;
  /** Null when no whole answer came. */
  readonly status: number | null;
  /** Null for a stream, and for a body that is no JSON. */
  readonly json: unknown;
  readonly shape: ResponseShape;
  /** Empty when ok; else "HTTP_" and the status, or why no answer came. */
  readonly error: string;
}

export interface ProbeRequest {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: LooseRecord;
  readonly timeoutMs: number;
  /** Gives the request up. */
  readonly signal?: AbortSignal | undefined;
}

const MAX_REPLY_BYTES = 1024 * 1024;
const MIN_TIMEOUT_MS = 500;
const NOTHING: ResponseShape = {
  hasContent: false,
  hasReasoning: false,
  hasToolCalls: false,
  finishReason: "",
};

/** Never rejects. The time-out covers the reading of the body. */
export async function sendProbeRequest(request: ProbeRequest): Promise<ProbeReply> {
  const { url, headers, body, timeoutMs, signal } = request;
  const timeout = new AbortController();
  const timer = setTimeout(() => timeout.abort(), Math.max(MIN_TIMEOUT_MS, timeoutMs));
  try {
    const response = await proxyAwareFetch(url, {
      method: "POST",
      headers: { "content-type": "application/json", ...headers },
      body: JSON.stringify(body),
      // A redirection would carry the key to an address that the user did not name.
      redirect: "manual",
      signal: signal ? AbortSignal.any([timeout.signal, signal]) : timeout.signal,
    });
    const { ok, status } = response;
    const text = await readBounded(response);
    if (ok && body.stream) return { ok, status, json: null, shape: streamShape(text), error: "" };
    const json = text ? (parseJson(text) ?? null) : {};
    return { ok, status, json, shape: messageShape(json), error: ok ? "" : `HTTP_${status}` };
  } catch (failure) {
    const error = timeout.signal.aborted ? "MODEL_PROBE_TIMEOUT" : transportError(failure);
    return { ok: false, status: null, json: null, shape: NOTHING, error };
  } finally {
    clearTimeout(timer);
  }
}

async function readBounded({ body }: Response): Promise<string> {
  const parts: Uint8Array[] = [];
  let bytes = 0;
  for await (const part of body ?? []) {
    bytes += part.length;
    if (bytes > MAX_REPLY_BYTES) throw new Error("MODEL_REPLY_TOO_LARGE");
    parts.push(part);
  }
  return Buffer.concat(parts).toString("utf8");
}

/** The client says "fetch failed" of everything, a bad certificate too. The cause tells them apart. */
function transportError(failure: unknown): string {
  const cause = fieldsOf(failure).cause ?? failure;
  return errorCode(cause) || errorMessage(cause);
}

const firstChoice = (json: unknown) => fieldsOf(listOf(fieldsOf(json).choices)[0]);
const isSaid = (value: unknown) => textOf(value).trim() !== "";

function shapeOf(choice: LooseRecord, part: "message" | "delta"): ResponseShape {
  const { content, reasoning, reasoning_content, tool_calls } = fieldsOf(choice[part]);
  return {
    hasContent: isSaid(content),
    hasReasoning: isSaid(reasoning) || isSaid(reasoning_content),
    hasToolCalls: listOf(tool_calls).length > 0,
    finishReason: textOf(choice.finish_reason),
  };
}

const messageShape = (json: unknown) => shapeOf(firstChoice(json), "message");

function streamShape(text: string): ResponseShape {
  const pieces = text
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line.startsWith("data:"))
    .map((line) => shapeOf(firstChoice(parseJson(line.slice("data:".length))), "delta"));
  return {
    hasContent: pieces.some((piece) => piece.hasContent),
    hasReasoning: pieces.some((piece) => piece.hasReasoning),
    hasToolCalls: pieces.some((piece) => piece.hasToolCalls),
    finishReason: pieces.findLast((piece) => piece.finishReason)?.finishReason ?? "",
  };
}

export const contentOf = ({ json }: ProbeReply) => textOf(fieldsOf(firstChoice(json).message).content).trim();

/** What the endpoint says about its refusal, the sentence first. One provider wraps it in a list. */
export function refusalTexts({ json }: ProbeReply): string[] {
  const body = fieldsOf(Array.isArray(json) ? json[0] : json);
  const error = fieldsOf(body.error);
  return [body.error, error.message, body.message, body.detail, error.code, error.type, body.code, body.type]
    .map((text) => textOf(text).trim())
    .filter(Boolean);
}

export const refusalText = (reply: ProbeReply) => refusalTexts(reply).join(" ").toLowerCase();

export const isClientError = ({ status }: ProbeReply) => status !== null && status >= 400 && status < 500;
