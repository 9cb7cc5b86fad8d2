import { fieldsOf } from "../../../shared/values/index.ts";
import { errorText, type HttpRequest, send, statusLine, textAt } from "../../base/index.ts";
import { collectUrls, URL_MEMBERS } from "../gateway.ts";
import type { AdapterContext, AdapterResult, MediaRequest } from "../provider.ts";

export const DEFAULT_SAMPLE_RATE = 24_000;

const AUDIO_URL_MEMBERS = [
  ...["audio_url", ...URL_MEMBERS].flatMap((name) => [name, `audio.${name}`]),
  ...["output", "data", "result", "results", "audios", "audio", "files"],
];

/** It ends the file's name too, so it holds nothing but letters and digits. */
export const formatOf = ({ format }: MediaRequest) =>
  String(format ?? "")
    .replace(/[^a-z\d]/gi, "")
    .toLowerCase() || "wav";

export const collectAudioUrls = (answer: unknown) => collectUrls(answer, AUDIO_URL_MEMBERS);

/** Stands in the answer to an order for a body that was the audio itself, in base64. */
const WHOLE_BODY = "tovixWholeBody";

async function sendOrder(order: HttpRequest): Promise<unknown> {
  const answer = await send({ ...order, timeoutMs: 120_000 });
  if (!answer.headers.get("content-type")?.includes("application/json")) {
    if (answer.ok) return { [WHOLE_BODY]: answer.body.toString("base64") };
    throw new Error(answer.body.toString() || statusLine(answer));
  }
  const origin = `${statusLine(answer)} from ${order.url}`;
  let json: unknown;
  try {
    json = JSON.parse(answer.body.toString() || "{}");
  } catch (error) {
    throw new Error(`${origin}: invalid JSON response (${errorText(error)})`);
  }
  if (!answer.ok) throw new Error(textAt(json, "message", "code") || origin);
  return json;
}

/** A service answers with the audio itself, or with JSON that `readJson` then searches. */
export async function requestJsonOrBinary(
  order: HttpRequest,
  request: MediaRequest,
  { placeOrder }: AdapterContext,
  readJson: (answer: unknown) => AdapterResult,
): Promise<AdapterResult> {
  const answer = await placeOrder(order, sendOrder);
  const body = fieldsOf(answer)[WHOLE_BODY];
  if (typeof body !== "string") return readJson(answer);
  return { buffers: [{ data: Buffer.from(body, "base64"), ext: formatOf(request) }], isSingle: true };
}
