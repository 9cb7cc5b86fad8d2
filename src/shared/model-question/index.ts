import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../values/index.ts";

/*
 * Questions that programs of ours put to the user's model, past the engine. Models differ in what they refuse, and
 * nobody who asks should have to know it.
 */

export interface ModelConnection {
  /** Without an operation. */
  readonly baseUrl: string;
  /** May be empty: a model on this machine needs none. */
  readonly apiKey: string;
  readonly model: string;
  readonly protocol: "anthropic" | "openai";
  /** What each request to the model has to carry, as its check found out. */
  readonly bodyOverlay: LooseRecord | null;
}

export interface ModelQuestion {
  readonly system?: string;
  readonly user: string;
  /** PNG files in Base64. */
  readonly pictures?: readonly string[];
  /** How long the answer may be, when it is longer than usual. */
  readonly maxTokens?: number;
}

export interface QuestionRequest {
  readonly url: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: LooseRecord;
}

/** The address to which "/chat/completions" is appended. */
export function openaiUrl(baseUrl: string): string {
  return baseUrl.trim().replace(/\/+$/, "");
}

/** The address to which "/messages" is appended, with its version. */
export function anthropicUrl(baseUrl: string): string {
  const url = openaiUrl(baseUrl);
  return url === "" || /\/v\d+$/.test(url) ? url : `${url}/v1`;
}

/** A model that thinks before it answers takes its thoughts from the same budget. */
const LEAST_TOKENS = 4000;

/**
 * Sends the question in the form that the model takes, and answers the last reply. There is no temperature in it:
 * models that think refuse any but their own. They also refuse `max_tokens`, and models with short answers a large
 * number in it, so a request that was found malformed is made again with the newer field, and then without a budget.
 */
export async function askInTakenForm<Reply extends { readonly status: number | null }>(
  connection: ModelConnection,
  question: ModelQuestion,
  send: (request: QuestionRequest) => Promise<Reply>,
): Promise<Reply> {
  const [usual, ...others] = budgetsFor(connection, Math.max(LEAST_TOKENS, question.maxTokens ?? 0));
  let reply = await send(requestOf(connection, question, usual));
  for (const budget of others) {
    if (reply.status !== 400 && reply.status !== 422) break;
    reply = await send(requestOf(connection, question, budget));
  }
  return reply;
}

function budgetsFor(
  { protocol, bodyOverlay }: ModelConnection,
  tokens: number,
): readonly [LooseRecord, ...LooseRecord[]] {
  if (protocol === "anthropic") return [{ max_tokens: tokens }];
  const newer = { max_completion_tokens: tokens };
  return bodyOverlay?.max_completion_tokens ? [newer, {}] : [{ max_tokens: tokens }, newer, {}];
}

function requestOf(
  connection: ModelConnection,
  question: ModelQuestion,
  budget: LooseRecord,
): QuestionRequest {
  const { baseUrl, apiKey, model, protocol, bodyOverlay } = connection;
  const { system, user, pictures = [] } = question;
  const headers: Record<string, string> = {
    "content-type": "application/json",
    ...(apiKey && { authorization: `Bearer ${apiKey}` }),
  };
  const content = pictures.length
    ? [{ type: "text", text: user }, ...pictures.map((picture) => pictureBlock(protocol, picture))]
    : user;
  const messages = [{ role: "user", content }];
  if (protocol === "anthropic") {
    return {
      url: `${anthropicUrl(baseUrl)}/messages`,
      headers: { ...headers, "anthropic-version": "2023-06-01", ...(apiKey && { "x-api-key": apiKey }) },
      body: { model, ...budget, ...(system && { system }), messages },
    };
  }
  const { max_tokens: _usual, max_completion_tokens: _newer, ...overlay } = bodyOverlay ?? {};
  return {
    url: `${openaiUrl(baseUrl)}/chat/completions`,
    headers,
    body: {
      model,
      ...overlay,
      ...budget,
      messages: [...(system ? [{ role: "system", content: system }] : []), ...messages],
    },
  };
}

const pictureBlock = (protocol: ModelConnection["protocol"], data: string) =>
  protocol === "anthropic"
    ? { type: "image", source: { type: "base64", media_type: "image/png", data } }
    : { type: "image_url", image_url: { url: `data:image/png;base64,${data}` } };

/** The answer before the reasoning: a thinking model may write its result only there, or leave a draft there. */
export function textsOfReply(json: unknown): string[] {
  const { content, choices } = fieldsOf(json);
  const message = fieldsOf(recordsOf(choices)[0]?.message);
  const blocks = recordsOf(content).map(({ text }) => textOf(text));
  return [content, blocks.join(""), message.content, message.reasoning_content, message.reasoning]
    .map(textOf)
    .filter((text) => text.trim());
}
