import { fieldsOf, recordsOf, textOf } from "../../shared/values/index.ts";
import type { ProductEnvironment } from "../config/index.ts";
import { directConnectionOf } from "./direct-connection.ts";
import { sendProbeRequest } from "./probe/reply.ts";

export interface ModelQuestion {
  readonly system?: string;
  readonly user: string;
  readonly maxTokens: number;
  readonly timeoutMs: number;
  /** Gives the question up, so that its answer costs no more. */
  readonly signal?: AbortSignal | undefined;
}

export type ModelAnswer =
  /** The answer before the reasoning: a thinking model may write its result only there, or leave a draft there. */
  | { readonly ok: true; readonly texts: readonly string[] }
  | { readonly ok: false; readonly error: string; readonly timedOut?: boolean };

/** One question to the model of these settings, past the engine and without tools. Never rejects. */
export async function askModel(env: ProductEnvironment, question: ModelQuestion): Promise<ModelAnswer> {
  const connection = directConnectionOf(env);
  const { baseUrl, apiKey, needsKey, model } = connection;
  // A key that begins with "$" is a placeholder which nobody filled in.
  if (!/^https?:\/\//i.test(baseUrl) || !model || (needsKey && !apiKey) || apiKey.startsWith("$"))
    return { ok: false, error: "MODEL_NOT_CONFIGURED" };
  const { timeoutMs, signal } = question;
  const reply = await sendProbeRequest({ ...requestOf(connection, question), timeoutMs, signal });
  if (reply.ok) return { ok: true, texts: textsOf(reply.json) };
  return { ok: false, error: reply.error, timedOut: reply.error === "MODEL_PROBE_TIMEOUT" };
}

function requestOf(
  { baseUrl, apiKey, model, protocol, bodyOverlay }: ReturnType<typeof directConnectionOf>,
  { system, user, maxTokens }: ModelQuestion,
) {
  const body = { model, max_tokens: maxTokens };
  const messages = [{ role: "user", content: user }];
  const bearer: Record<string, string> = apiKey ? { authorization: `Bearer ${apiKey}` } : {};
  if (protocol === "anthropic") {
    const headers = { ...bearer, "x-api-key": apiKey, "anthropic-version": "2023-06-01" };
    // Without a temperature: models that think refuse any but their own.
    return { url: `${baseUrl}/messages`, headers, body: { ...body, system, messages } };
  }
  if (system) messages.unshift({ role: "system", content: system });
  return {
    url: `${baseUrl}/chat/completions`,
    headers: bearer,
    body: { ...body, temperature: 0, ...bodyOverlay, messages },
  };
}

function textsOf(response: unknown): string[] {
  const { content, choices } = fieldsOf(response);
  const message = fieldsOf(recordsOf(choices)[0]?.message);
  const blocks = recordsOf(content).map(({ text }) => textOf(text));
  return [content, blocks.join(""), message.content, message.reasoning_content, message.reasoning]
    .map(textOf)
    .filter((text) => text.trim());
}
