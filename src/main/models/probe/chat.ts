import type { LooseRecord } from "../../../shared/values/index.ts";
import { openaiUrl } from "../protocols.ts";
import { type ProbeReply, refusalText, sendProbeRequest } from "./reply.ts";

export interface Endpoint {
  readonly baseUrl: string;
  /** May be empty: an endpoint on this machine needs none. */
  readonly apiKey: string;
  readonly model: string;
  /** For each request. */
  readonly timeoutMs: number;
}

export interface ChatRequest {
  readonly stream?: boolean;
  /** The tools that stand beside the probe's own. Without this list the request has no tools. */
  readonly extraTools?: readonly object[];
  readonly toolChoice?: "forced" | "auto";
  readonly system?: string;
  readonly user?: string;
  readonly maxTokens?: number;
  readonly timeoutMs?: number;
}

/** One chat request to the endpoint that is being probed. */
export type PostChat = (request?: ChatRequest) => Promise<ProbeReply>;

/** A model that reasons first would use a small budget up before it says anything. */
export const USUAL_BUDGET = 4000;

const PROBE_TOOL = "tovix_probe_tool";
const OK_PARAMETER = {
  type: "object",
  properties: { ok: { type: "boolean" } },
  required: ["ok"],
  additionalProperties: false,
};

export const functionTool = (name: string, description: string, parameters: object = OK_PARAMETER) => ({
  type: "function",
  function: { name, description, parameters },
});

function toolProbeFields({ extraTools, toolChoice }: ChatRequest): LooseRecord {
  if (!extraTools) return {};
  return {
    tools: [functionTool(PROBE_TOOL, "Return a probe result."), ...extraTools],
    tool_choice: toolChoice === "auto" ? "auto" : { type: "function", function: { name: PROBE_TOOL } },
  };
}

/** The chat requests of one probe. */
export class ProbeChat {
  /** Newer models refuse `max_tokens` and name the other field. It then holds for the rest of the probe. */
  budgetField: "max_tokens" | "max_completion_tokens" = "max_tokens";
  readonly #endpoint: Endpoint;

  constructor(endpoint: Endpoint) {
    this.#endpoint = endpoint;
  }

  withOverlay(overlay: LooseRecord | null): PostChat {
    return async (request = {}) => {
      const reply = await this.#postChat(request, overlay);
      const wantsOtherField =
        reply.status === 400 &&
        this.budgetField === "max_tokens" &&
        refusalText(reply).includes("max_completion_tokens");
      if (!wantsOtherField) return reply;
      this.budgetField = "max_completion_tokens";
      return this.#postChat(request, overlay);
    };
  }

  #postChat(request: ChatRequest, overlay: LooseRecord | null): Promise<ProbeReply> {
    const { baseUrl, apiKey, model, timeoutMs } = this.#endpoint;
    const user = request.user || (request.extraTools ? `Call ${PROBE_TOOL} with ok=true.` : "Say pong only.");
    return sendProbeRequest({
      url: `${openaiUrl(baseUrl)}/chat/completions`,
      headers: apiKey ? { authorization: `Bearer ${apiKey}` } : {},
      timeoutMs: request.timeoutMs ?? timeoutMs,
      body: {
        ...overlay,
        model,
        messages: [
          ...(request.system ? [{ role: "system", content: request.system }] : []),
          { role: "user", content: user },
        ],
        [this.budgetField]: request.maxTokens ?? USUAL_BUDGET,
        stream: request.stream ?? false,
        ...toolProbeFields(request),
      },
    });
  }
}
