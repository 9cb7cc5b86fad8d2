import { type ChatRequest, functionTool, type PostChat, USUAL_BUDGET } from "./chat.ts";
import { isClientError, type ProbeReply, refusalText } from "./reply.ts";

/** For endpoints whose output cap is lower than the usual budget. */
const SMALLER_BUDGETS = [512, 16];

const NESTED_TOOL = functionTool(
  "tovix_probe_nested_params",
  "Probe decoy mirroring Tovix tools with nested object parameters.",
  {
    type: "object",
    properties: {
      range: {
        type: "object",
        properties: { start: { type: "integer" }, end: { type: "integer" } },
        required: ["start"],
      },
    },
    required: ["range"],
    additionalProperties: false,
  },
);

/** The two shapes of our own tools that some gateways refuse while they take one short, flat tool. */
const AGENT_SHAPE_DECOY_TOOLS = [
  functionTool(
    "tovix_probe_agent_tool_shape_name_len_check_a",
    "Probe decoy mirroring Tovix's longest real tool names.",
  ),
  NESTED_TOOL,
];

/** These say nothing about tools. A status of 500 does: gateways answer so to definitions that they can't take. */
const BUSY_STATUSES = [408, 425, 429, 502, 503, 504];

/** The answers to one request, whole and streamed; or the reply that failed. */
type BothModes =
  { readonly whole: ProbeReply; readonly streamed: ProbeReply } | { readonly failed: ProbeReply };

export type ConformanceResult =
  /** "short-tools-only": it calls tools, but not beside tools with names as long as ours. */
  | { readonly finding: "conformant" | "short-tools-only" | "no-tool-calls" }
  | { readonly finding: "no-content"; readonly whole: ProbeReply; readonly streamed: ProbeReply }
  /** Nothing is known of the model. */
  | { readonly finding: "failed"; readonly reply: ProbeReply };

export const isBusyOrSilent = ({ status }: ProbeReply) => status === null || BUSY_STATUSES.includes(status);

const isForcedToolChoiceRejection = (reply: ProbeReply) =>
  isClientError(reply) && /tool[_\s-]?choice/.test(refusalText(reply));

async function askInBothModes(post: PostChat, request: ChatRequest, first: ProbeReply): Promise<BothModes> {
  let maxTokens = USUAL_BUDGET;
  let whole = first;
  for (const smaller of SMALLER_BUDGETS) {
    if (whole.ok || whole.status === null) break;
    maxTokens = smaller;
    whole = await post({ ...request, maxTokens });
  }
  if (!whole.ok) return { failed: first };
  const streamed = await post({ ...request, maxTokens, stream: true });
  return streamed.ok ? { whole, streamed } : { failed: streamed };
}

const probeCandidate = async (post: PostChat) => askInBothModes(post, {}, await post());

async function probeTools(post: PostChat, extraTools: readonly object[]): Promise<BothModes> {
  const forced = await post({ extraTools });
  if (!isForcedToolChoiceRejection(forced)) return askInBothModes(post, { extraTools }, forced);
  const request = { extraTools, toolChoice: "auto" } as const;
  return askInBothModes(post, request, await post(request));
}

const carries = (answers: BothModes, what: "hasContent" | "hasToolCalls") =>
  "whole" in answers && answers.whole.shape[what] && answers.streamed.shape[what];

const wasNotHeard = (answers: BothModes): answers is { readonly failed: ProbeReply } =>
  "failed" in answers && isBusyOrSilent(answers.failed);

/** Whether the endpoint can carry a turn: text and tool calls, each whole and streamed. */
export async function validateAgentConformance(post: PostChat): Promise<ConformanceResult> {
  const content = await probeCandidate(post);
  if ("failed" in content) return { finding: "failed", reply: content.failed };
  if (!carries(content, "hasContent")) return { finding: "no-content", ...content };
  const shaped = await probeTools(post, AGENT_SHAPE_DECOY_TOOLS);
  if (carries(shaped, "hasToolCalls")) return { finding: "conformant" };
  if (wasNotHeard(shaped)) return { finding: "failed", reply: shaped.failed };
  // Names can be shortened. Every turn has tools with nested parameters.
  const short = await probeTools(post, [NESTED_TOOL]);
  if (wasNotHeard(short)) return { finding: "failed", reply: short.failed };
  return { finding: carries(short, "hasToolCalls") ? "short-tools-only" : "no-tool-calls" };
}
