import type { ServerResponse } from "node:http";
import { type LoopbackRequest, startLoopbackServer } from "../../base/index.ts";
import type { UsageModel } from "./types.ts";

export const WARM_UP_MODEL: UsageModel = { providerID: "tovix-warm-up", modelID: "warm-up" };

export interface WarmUpModel {
  /** Makes the model known to the engine, on top of its configuration file. */
  readonly env: Readonly<Record<string, string>>;
  close(): Promise<void>;
}

/** A stand-in model on the loopback address, for the warm-up's prompt. It says one word and never calls a tool. */
export async function startWarmUpModel(): Promise<WarmUpModel> {
  const { url, secret, close } = await startLoopbackServer({
    name: "warm-up model",
    maxBodyBytes: 4 * 1024 * 1024,
    answer: sayOneWord,
  });
  const provider = {
    [WARM_UP_MODEL.providerID]: {
      npm: "@ai-sdk/openai-compatible",
      options: { baseURL: url, apiKey: secret },
      models: { [WARM_UP_MODEL.modelID]: {} },
    },
  };
  return { env: { OPENCODE_CONFIG_CONTENT: JSON.stringify({ provider }) }, close };
}

function sayOneWord(_request: LoopbackRequest, response: ServerResponse): void {
  const chunk = {
    choices: [{ index: 0, delta: { role: "assistant", content: "Ready" }, finish_reason: "stop" }],
  };
  response.writeHead(200, { "Content-Type": "text/event-stream" });
  response.end(`data: ${JSON.stringify(chunk)}\n\ndata: [DONE]\n\n`);
}
