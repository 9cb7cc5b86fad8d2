import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../../shared/values/index.ts";

const REPLY_TOKENS = 8000;

/** Address, key and model, all from one source. */
export interface JudgeConnection {
  /** As its protocol's adapter takes it: for "anthropic" with the version at its end. */
  readonly baseUrl: string;
  readonly apiKey: string;
  /** False for a model on this machine. */
  readonly needsKey: boolean;
  readonly model: string;
  readonly protocol: "anthropic" | "openai";
  /** What the gateway needs in every request, such as a switch that keeps thinking short. */
  readonly bodyOverlay: Readonly<LooseRecord> | null;
}

export interface ChatRequest {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: LooseRecord;
}

export function judgeChatRequest(connection: JudgeConnection, prompt: string): ChatRequest {
  const { baseUrl, apiKey, model, bodyOverlay } = connection;
  const messages = [{ role: "user", content: prompt }];
  if (connection.protocol === "anthropic") {
    const headers = { "x-api-key": apiKey, "anthropic-version": "2023-06-01" };
    return { url: `${baseUrl}/messages`, headers, body: { model, max_tokens: REPLY_TOKENS, messages } };
  }
  return {
    url: `${baseUrl}/chat/completions`,
    headers: apiKey ? { authorization: `Bearer ${apiKey}` } : {},
    body: { model, max_tokens: REPLY_TOKENS, temperature: 0, ...bodyOverlay, messages },
  };
}

/** The answer before the reasoning: thinking models may write their verdict only there, or leave a draft there. */
export function replyTexts(response: unknown): string[] {
  const { content, choices } = fieldsOf(response);
  const message = fieldsOf(recordsOf(choices)[0]?.message);
  const blocks = recordsOf(content).map(({ text }) => textOf(text));
  return [blocks.join(""), message.content, message.reasoning_content, message.reasoning]
    .map(textOf)
    .filter((text) => text.trim());
}
