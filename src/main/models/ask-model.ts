import { fieldsOf, recordsOf, textOf } from "../../shared/values/index.ts";
import type { ProductEnvironment } from "../config/index.ts";
import { directConnectionOf } from "./direct-connection.ts";
import { contentOf, sendProbeRequest } from "./probe/reply.ts";

export interface ModelQuestion {
  readonly system: string;
  readonly user: string;
  readonly maxTokens: number;
  readonly timeoutMs: number;
}

export type ModelAnswer =
  { readonly ok: true; readonly text: string } | { readonly ok: false; readonly error: string };

/** One question to the model of these settings, past the engine and without tools. Never rejects. */
export async function askModel(env: ProductEnvironment, question: ModelQuestion): Promise<ModelAnswer> {
  const { baseUrl, apiKey, needsKey, model, protocol, bodyOverlay } = directConnectionOf(env);
  // A key that begins with "$" is a placeholder which nobody filled in.
  if (!baseUrl || !model || (needsKey && !apiKey) || apiKey.startsWith("$"))
    return { ok: false, error: "MODEL_NOT_CONFIGURED" };
  const { system, timeoutMs } = question;
  const user = { role: "user", content: question.user };
  const body = { model, max_tokens: question.maxTokens, temperature: 0 };
  const reply = await sendProbeRequest(
    protocol === "anthropic"
      ? {
          url: `${baseUrl}/messages`,
          headers: {
            "x-api-key": apiKey,
            authorization: `Bearer ${apiKey}`,
            "anthropic-version": "2023-06-01",
          },
          body: { ...body, system, messages: [user] },
          timeoutMs,
        }
      : {
          url: `${baseUrl}/chat/completions`,
          headers: apiKey ? { authorization: `Bearer ${apiKey}` } : {},
          body: { ...body, ...bodyOverlay, messages: [{ role: "system", content: system }, user] },
          timeoutMs,
        },
  );
  if (!reply.ok) return { ok: false, error: reply.error };
  const blocks = recordsOf(fieldsOf(reply.json).content).map(({ text }) => textOf(text));
  return { ok: true, text: blocks.join("") || contentOf(reply) };
}
