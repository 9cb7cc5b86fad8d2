/*
 * Posts one picture and one prompt to a chat completions endpoint and brings the JSON reply down
 * to plain text. The picture is encoded within the configured limits first, then travels as a data
 * URL in the same user message as the prompt. A refused, unparsable or textless reply ends in a
 * throw, so a caller that gets a string can rely on it not being empty.
 */
import { fieldsOf, isPlainRecord, listOf } from "../../../shared/values/index.ts";
import { imageToDataUrl } from "./image-data.ts";
import type { VisionConfig } from "./settings.ts";

export type Fetch = (url: string, options: RequestInit) => Promise<Response>;

/** What the vision model says of one image. Throws with the reason when it says nothing. */
export async function translateImage(
  fetch: Fetch,
  { baseUrl, apiKey, model, timeoutMs, limits }: VisionConfig,
  filePath: string,
  prompt: string,
  stop?: AbortSignal,
): Promise<string> {
  const content = [
    { type: "image_url", image_url: { url: await imageToDataUrl(filePath, limits) } },
    { type: "text", text: prompt },
  ];
  // The clock starts after the picture is encoded and keeps running while the body is read, so
  // slow encoding takes nothing from the request's time.
  const timeLimit = AbortSignal.timeout(timeoutMs);
  try {
    const response = await fetch(`${baseUrl.replace(/\/+$/, "")}/chat/completions`, {
      method: "POST",
      headers: { Authorization: `Bearer ${apiKey}`, "Content-Type": "application/json" },
      body: JSON.stringify({ model, messages: [{ role: "user", content }], stream: false, max_tokens: 2048 }),
      // The picture and the key go to the address of the settings only.
      redirect: "manual",
      signal: stop ? AbortSignal.any([stop, timeLimit]) : timeLimit,
    });
    const body = await response.text();
    if (!response.ok) throw new Error(`Vision API ${response.status}: ${body.slice(0, 300)}`);
    return replyText(body);
  } catch (error) {
    // Asks the timer itself, since an abort through `stop` lands here as well and has to keep its
    // own error.
    if (timeLimit.aborted) throw new Error("Vision API timeout");
    // The client's own message is only "fetch failed".
    throw error instanceof Error && error.cause instanceof Error ? error.cause : error;
  }
}

function replyText(body: string): string {
  let reply: unknown;
  try {
    reply = JSON.parse(body);
  } catch {
    throw new Error("Vision API returned an invalid response");
  }
  const [choice] = listOf(fieldsOf(reply).choices);
  const text = normalizeVisionContent(fieldsOf(fieldsOf(choice).message).content);
  if (!text) throw new Error("Vision API returned no readable image content");
  return text;
}

/**
 * Content may be a string, a part or a list of parts, nested to any depth. `[{ text: " A cat " },
 * { content: "on a mat" }]` becomes "A cat\non a mat"; a part with neither field becomes "" and is
 * dropped.
 */
function normalizeVisionContent(content: unknown): string {
  if (typeof content === "string") return content.trim();
  if (Array.isArray(content)) return content.map(normalizeVisionContent).filter(Boolean).join("\n");
  return isPlainRecord(content) ? normalizeVisionContent(content.text ?? content.content) : "";
}
