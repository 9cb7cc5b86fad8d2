import { isLoopbackUrl } from "../../shared/addresses/index.ts";
import {
  askInTakenForm,
  type ModelConnection,
  type ModelQuestion,
  textsOfReply,
} from "../../shared/model-question/index.ts";
import { isPlainRecord, parseJson } from "../../shared/values/index.ts";
import { errorText } from "./failure.ts";
import { send } from "./http.ts";
import { baseSetting, type Environment, setting } from "./terminal.ts";

/** The conversation's model, as the engine hands it to its commands. Null without one. */
export function modelConnectionOf(env: Environment, ...otherNames: string[]): ModelConnection | null {
  const baseUrl = baseSetting(env, "ANTHROPIC_BASE_URL", "TOVIX_MODEL_BASE_URL");
  const apiKey = setting(env, "ANTHROPIC_AUTH_TOKEN", "ANTHROPIC_API_KEY");
  const model = setting(env, ...otherNames, "TOVIX_MODEL", "ANTHROPIC_MODEL");
  if (!baseUrl || !model || !(apiKey || isLoopbackUrl(baseUrl))) return null;
  const overlay = parseJson(setting(env, "TOVIX_OPENCODE_BODY_OVERLAY_JSON"));
  return {
    baseUrl,
    apiKey,
    model,
    protocol: setting(env, "TOVIX_OPENCODE_PROTOCOL") === "anthropic" ? "anthropic" : "openai",
    bodyOverlay: isPlainRecord(overlay) ? overlay : null,
  };
}

/** The model's answer. A failure names the address, since a gateway may not speak this form of request at all. */
export async function askModel(
  connection: ModelConnection,
  question: ModelQuestion,
  { timeoutMs, calledAs = "model" }: { readonly timeoutMs: number; readonly calledAs?: string },
): Promise<string> {
  let address = connection.baseUrl;
  try {
    const answer = await askInTakenForm(connection, question, ({ url, headers, body }) => {
      address = url;
      // A redirection would carry the question to a host that nobody chose.
      return send({
        url,
        headers,
        method: "POST",
        body: JSON.stringify(body),
        redirect: "manual",
        timeoutMs,
      });
    });
    const text = answer.body.toString();
    if (!answer.ok) throw new Error(`${calledAs} ${answer.status}: ${text.slice(0, 300)}`);
    const reply = parseJson(text);
    return reply === undefined ? text : (textsOfReply(reply)[0] ?? "");
  } catch (error) {
    const isLate = error instanceof Error && error.name === "TimeoutError";
    throw new Error(`${isLate ? `${calledAs} timeout` : errorText(error)} (${address})`);
  }
}
