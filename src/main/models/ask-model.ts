import {
  askInTakenForm,
  type ModelQuestion as Question,
  textsOfReply,
} from "../../shared/model-question/index.ts";
import type { ProductEnvironment } from "../config/index.ts";
import { directConnectionOf } from "./direct-connection.ts";
import { sendProbeRequest } from "./probe/reply.ts";

export interface ModelQuestion extends Question {
  readonly timeoutMs: number;
  /** Gives the question up, so that its answer costs no more. */
  readonly signal?: AbortSignal | undefined;
}

export type ModelAnswer =
  /** The answer before the reasoning. */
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
  const end = performance.now() + timeoutMs;
  const reply = await askInTakenForm(connection, question, (request) =>
    sendProbeRequest({ ...request, timeoutMs: end - performance.now(), signal }),
  );
  if (reply.ok) return { ok: true, texts: textsOfReply(reply.json) };
  return { ok: false, error: reply.error, timedOut: reply.error === "MODEL_PROBE_TIMEOUT" };
}
