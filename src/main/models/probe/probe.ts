import type { LooseRecord } from "../../../shared/values/index.ts";
import { catalogueSaysItSees } from "../presets/provider-catalog.ts";
import { anthropicUrl } from "../protocols.ts";
import type { ModelProtocol } from "../types.ts";
import { type Endpoint, ProbeChat } from "./chat.ts";
import { type ConformanceResult, isBusyOrSilent, validateAgentConformance } from "./conformance.ts";
import { type ProbeFailure, probeFailure } from "./failure.ts";
import { probeCapabilitySignals } from "./grading.ts";
import { probeSystemPromptProfile } from "./guide-ceiling.ts";
import { probePicture } from "./picture.ts";
import { type CompatibilityProfile, PROBE_PROFILE_VERSION } from "./profile.ts";
import { sendProbeRequest } from "./reply.ts";

export interface ProbeInput extends Omit<Endpoint, "timeoutMs"> {
  /** Empty counts as "openai". */
  readonly protocol?: ModelProtocol | "";
  /** A guide as turns send it. Without one no ceiling for guides is looked for. */
  readonly systemPromptProbeText?: string | undefined;
  readonly timeoutMs?: number | undefined;
  /** For a caller that only asks whether the model can carry turns. */
  readonly skipsGrading?: boolean;
  /** What still holds of the endpoint. It is then asked only whether the model sees. */
  readonly known?: CompatibilityProfile | null;
}

interface ProbeDiagnostics {
  readonly skipped?: "non-openai-protocol";
  readonly content?: "plain" | "repaired";
  readonly stream?: "plain" | "repaired";
  readonly toolShape?: "compat";
  readonly candidate?: string;
  readonly plainHadReasoning?: boolean;
}

export type ProfileProbeResult =
  | { readonly ok: true; readonly profile: CompatibilityProfile; readonly diagnostics: ProbeDiagnostics }
  | ProbeFailure;

/** For models that think first. */
const USUAL_TIMEOUT_MS = 30_000;

/** Tried in this order when the plain requests do not do. */
const BODY_OVERLAY_CANDIDATES = [
  { id: "disable-thinking", overlay: { chat_template_kwargs: { enable_thinking: false } } },
];

/** What turns ask for at an endpoint that takes only this field, unless its ceiling is lower. */
const COMPLETION_TOKENS = 16_384;

/** What answered was a web page, or something else that knows nothing of chats. */
const NO_ENDPOINT: ProbeFailure = { ok: false, error: "MODEL_ADDRESS_WRONG", fault: "MODEL_ADDRESS_WRONG" };

const endpointOf = (input: ProbeInput): Endpoint => ({
  ...input,
  timeoutMs: input.timeoutMs ?? USUAL_TIMEOUT_MS,
});
const canCarryTurns = ({ finding }: ConformanceResult) =>
  finding === "conformant" || finding === "short-tools-only";
const hadReasoning = (result: ConformanceResult) =>
  result.finding === "no-content" && (result.whole.shape.hasReasoning || result.streamed.shape.hasReasoning);

/**
 * Finds out with real requests, one after another and at most 60, whether an endpoint can carry turns and how it
 * has to be addressed. Does not reject for anything that the endpoint does.
 */
export async function probeCustomModelProfile(input: ProbeInput): Promise<ProfileProbeResult> {
  if (input.protocol === "anthropic") {
    const profile = input.skipsGrading ? {} : await probeVision(input, null);
    return { ok: true, profile, diagnostics: { skipped: "non-openai-protocol" } };
  }
  const { known } = input;
  if (known) {
    const vision = await probeVision(input, known.requestBodyOverlay ?? null);
    return { ok: true, profile: { ...known, ...vision }, diagnostics: {} };
  }
  const endpoint = endpointOf(input);
  const chat = new ProbeChat(endpoint);
  const succeed = async (result: ConformanceResult, overlay: LooseRecord | null, more: ProbeDiagnostics) => {
    const needsShortTools = result.finding === "short-tools-only";
    const profile = await buildProfile(chat, { overlay, needsShortTools }, input);
    const diagnostics: ProbeDiagnostics = { ...more, ...(needsShortTools && { toolShape: "compat" }) };
    return { ok: true, profile, diagnostics } as const;
  };

  const plain = await validateAgentConformance(chat.withOverlay(null));
  if (plain.finding === "failed") return probeFailure(plain.reply, endpoint);
  if (canCarryTurns(plain)) return succeed(plain, null, { content: "plain", stream: "plain" });
  if (plain.finding === "no-content" && plain.whole.json === null) return NO_ENDPOINT;

  let areToolCallsBlocked = plain.finding === "no-tool-calls";
  for (const { id, overlay } of BODY_OVERLAY_CANDIDATES) {
    const result = await validateAgentConformance(chat.withOverlay(overlay));
    if (canCarryTurns(result)) {
      const repaired = { content: "repaired", stream: "repaired", candidate: id } as const;
      return succeed(result, overlay, { ...repaired, plainHadReasoning: hadReasoning(plain) });
    }
    // The overlay may have helped: a defect is not proven.
    if (result.finding === "failed" && isBusyOrSilent(result.reply))
      return probeFailure(result.reply, endpoint);
    areToolCallsBlocked ||= result.finding === "no-tool-calls";
  }
  return { ok: false, error: areToolCallsBlocked ? "MODEL_TOOL_CALLS_UNAVAILABLE" : contentDefect(plain) };
}

function contentDefect(plain: ConformanceResult): string {
  if (plain.finding === "no-content" && plain.whole.shape.hasContent) return "MODEL_STREAMING_NO_CONTENT";
  return hadReasoning(plain) ? "MODEL_REASONING_ONLY" : "MODEL_NO_CONTENT";
}

async function buildProfile(
  chat: ProbeChat,
  { overlay, needsShortTools }: { readonly overlay: LooseRecord | null; readonly needsShortTools: boolean },
  input: ProbeInput,
): Promise<CompatibilityProfile> {
  const { systemPromptProbeText: guide = "", skipsGrading } = input;
  const post = chat.withOverlay(overlay);
  const systemMaxChars = await probeSystemPromptProfile(post, guide);
  const capability =
    skipsGrading || process.env.TOVIX_ENABLE_CAPABILITY_GRADING === "0"
      ? null
      : await probeCapabilitySignals(post);
  const requestBodyOverlay =
    chat.budgetField === "max_tokens"
      ? overlay
      : { ...overlay, [chat.budgetField]: capability?.recipes?.outputTokenCeiling ?? COMPLETION_TOKENS };
  return {
    probeVersion: PROBE_PROFILE_VERSION,
    ...(!skipsGrading && (await probeVision(input, requestBodyOverlay))),
    ...(requestBodyOverlay && { requestBodyOverlay }),
    ...(needsShortTools && { toolShapeCompat: true }),
    ...(capability && { capability }),
    conformance: {
      chatCompletions: true,
      streaming: true,
      toolCalls: true,
      contentSource: overlay ? "body-overlay" : "plain",
      ...(needsShortTools && { toolShape: "compat" }),
    },
    ...(systemMaxChars && { prompt: { systemMaxChars } }),
  };
}

/** For models that the catalogue does not know. */
async function probeVision(
  input: ProbeInput,
  bodyOverlay: LooseRecord | null,
): Promise<Pick<CompatibilityProfile, "vision">> {
  if (catalogueSaysItSees(input.model) !== null) return {};
  const protocol = input.protocol || "openai";
  const vision = await probePicture({ ...input, protocol, bodyOverlay }, endpointOf(input).timeoutMs);
  return vision === null ? {} : { vision };
}

/** One small request to an Anthropic-compatible endpoint, only to learn whether address, key and model are right. */
export async function checkMessagesEndpoint(input: ProbeInput): Promise<ProbeFailure | null> {
  const endpoint = endpointOf(input);
  const { baseUrl, apiKey, model, timeoutMs } = endpoint;
  const reply = await sendProbeRequest({
    url: `${anthropicUrl(baseUrl)}/messages`,
    headers: {
      "anthropic-version": "2023-06-01",
      // In both ways, as the engine sends it.
      ...(apiKey && { "x-api-key": apiKey, authorization: `Bearer ${apiKey}` }),
    },
    body: { model, max_tokens: 16, messages: [{ role: "user", content: "Say pong only." }] },
    timeoutMs,
  });
  if (reply.ok) return reply.json === null ? NO_ENDPOINT : null;
  return probeFailure(reply, endpoint);
}
