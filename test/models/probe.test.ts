/*
 * Probes scripted models and checks what the probe concludes and which environment variables its
 * profile turns into. A case scripts its model as a function of the request: what it returns is
 * the answer, and undefined leaves the request to the gateway's usual behaviour. The helper asks
 * for a gateway anew in each case and passes on its recorded requests with the result. The last
 * test feeds a handwritten profile straight to the builder of the variables.
 */
import { expect, test } from "vitest";
import { probeCustomModelProfile } from "../../src/main/models/probe/probe.ts";
import { buildCompatibilityProfileRuntimeEnv } from "../../src/main/models/probe/profile.ts";
import type { GatewayOptions, ModelRequest, Step } from "../bench/gateway.ts";
import { gatewayFixture } from "./gateway-fixture.ts";

const refuse = (status: number, message = "No."): Step[] => [{ status, message }];
/**
 * A falsy condition gives undefined, so rows can chain cases with ??. An empty list is something
 * else: an answer in which the model says nothing.
 */
const when = (condition: unknown, answer: Step[] | string) => (condition ? answer : undefined);
const systemOf = ({ body }: ModelRequest) =>
  String(body.messages.find(({ role }) => role === "system")?.content ?? "");
const isGuide = (request: ModelRequest) => systemOf(request).startsWith("ggg");
const THINKING_OFF = { chat_template_kwargs: { enable_thinking: false } };

async function probe(answer: GatewayOptions["probe"]) {
  const { url, requests } = await gatewayFixture(answer && { probe: answer });
  // The two slashes at the end of the address and the empty key are part of each case run through
  // here. The 30,000 letters are the guide that isGuide recognises.
  const input = { baseUrl: `${url}//`, apiKey: "", model: "m", systemPromptProbeText: "g".repeat(30_000) };
  return { requests, result: await probeCustomModelProfile(input) };
}

test("a model that can do everything gets a profile that changes nothing", async () => {
  const { result, requests } = await probe(undefined);
  expect(result.ok && buildCompatibilityProfileRuntimeEnv(result.profile)).toEqual({
    TOVIX_MODEL_CAPABILITY_GRADE: "full",
  });
  // With an empty key the header has to be absent; one with an empty value would be caught too.
  expect(requests.filter(({ headers }) => "authorization" in headers)).toEqual([]);
});

// The third entry holds the variables expected besides the full grade. One row refuses guides
// above 16,000 characters, so 30,000 fails, 16,000 passes and 16000 is stored. The quota row
// refuses 30,000 as well, but its message speaks of a rate, so no limit may come of it.
test.each<[string, NonNullable<GatewayOptions["probe"]>, Record<string, string>]>([
  [
    "refuses long tool names",
    ({ body }) => when(body.tools?.length === 3, refuse(500)),
    { TOVIX_OPENCODE_TOOL_COMPAT: "1" },
  ],
  [
    "refuses a forced tool",
    ({ body }) => when(typeof body.tool_choice === "object", refuse(400, "Bad tool_choice")),
    {},
  ],
  [
    "only thinks unless told not to",
    ({ body }) => when(!body.chat_template_kwargs, [{ thinking: "Hm." }]),
    { TOVIX_OPENCODE_BODY_OVERLAY_JSON: JSON.stringify(THINKING_OFF) },
  ],
  [
    "wants the newer field for its budget",
    ({ body }) => when(body.max_tokens, refuse(400, "Use 'max_completion_tokens' instead.")),
    { TOVIX_OPENCODE_BODY_OVERLAY_JSON: '{"max_completion_tokens":16384}' },
  ],
  [
    "writes 8192 tokens at most",
    ({ body }) => when(Number(body.max_tokens) > 8192, refuse(400)),
    { TOVIX_MODEL_RECIPES: '{"outputTokenCeiling":8192}' },
  ],
  [
    "refuses a long guide",
    (request) => when(isGuide(request) && systemOf(request).length > 16_000, refuse(400, "系统提示词过长")),
    { TOVIX_OPENCODE_SYSTEM_PROMPT_MAX_CHARS: "16000" },
  ],
  [
    "is out of quota for a long guide",
    (request) =>
      when(systemOf(request).length === 30_000, refuse(400, "Input tokens per minute exceed the maximum")),
    {},
  ],
  [
    "streams nothing for a large guide",
    (request) => when(request.body.stream && systemOf(request), []),
    { TOVIX_OPENCODE_SYSTEM_PROMPT_MAX_CHARS: "12000", TOVIX_MODEL_RECIPES: '{"systemPromptBudget":12000}' },
  ],
  [
    "obeys in Chinese, and calls a tool only after a hint",
    (request) =>
      when(request.userText.includes("uppercase"), "pong.") ??
      when(request.body.tool_choice === "auto" && !systemOf(request), "I would call it."),
    { TOVIX_MODEL_RECIPES: '{"instructionLanguage":"zh","toolCallHint":true}' },
  ],
  [
    "never calls a tool by itself",
    ({ body }) => when(body.tool_choice === "auto", "I would call it."),
    { TOVIX_MODEL_CAPABILITY_GRADE: "lite" },
  ],
  [
    "fails at the hint, which confirms nothing",
    (request) =>
      when(request.body.tool_choice === "auto", systemOf(request) ? refuse(503) : "I would call it."),
    { TOVIX_MODEL_CAPABILITY_GRADE: "standard" },
  ],
])("the engine is told of a model that %s", async (_name, answer, env) => {
  const { result } = await probe(answer);
  // The row is spread last, so its own grade replaces "full". A variable that the row does not
  // name fails the case, and so does a failed probe, which makes the left side false.
  expect(result.ok && buildCompatibilityProfileRuntimeEnv(result.profile)).toEqual({
    TOVIX_MODEL_CAPABILITY_GRADE: "full",
    ...env,
  });
});

// The status matters: tools refused with 500 count as tools the model lacks, while 429 is reported
// as itself.
test.each<[string, NonNullable<GatewayOptions["probe"]>]>([
  ["MODEL_TOOL_CALLS_UNAVAILABLE", () => "Only words."],
  ["MODEL_TOOL_CALLS_UNAVAILABLE", ({ body }) => when(body.tools, refuse(500))],
  ["MODEL_TOOL_CALLS_UNAVAILABLE", ({ body }) => when(/"range"/.test(JSON.stringify(body)), refuse(400))],
  ["HTTP_429", ({ body }) => when(body.tools, refuse(429))],
  // A busy moment proves nothing against long names.
  ["HTTP_429", ({ body }) => when(body.tools?.length === 3, refuse(429))],
  ["MODEL_STREAMING_NO_CONTENT", ({ body }) => when(body.stream, [])],
  ["MODEL_REASONING_ONLY", () => [{ thinking: "Hm." }]],
  ["MODEL_NO_CONTENT", () => []],
  ["MODEL_REPLY_TOO_LARGE", () => "x".repeat(1024 * 1024)],
])("fails with %s", async (error, answer) => {
  expect((await probe(answer)).result).toMatchObject({ ok: false, error });
});

test("a silent endpoint ends the probe at its time-out", async () => {
  // The step waits for a promise that never settles, so the probe's limit of 1 ms has to end the
  // call.
  const { url } = await gatewayFixture({ probe: () => [{ until: new Promise(() => undefined) }] });
  const result = await probeCustomModelProfile({ baseUrl: url, apiKey: "", model: "m", timeoutMs: 1 });
  expect(result).toMatchObject({ ok: false, error: "MODEL_PROBE_TIMEOUT" });
});

test("a stored profile takes nothing from a model on old or malformed evidence", () => {
  // Of these only the first survives: 4096.7 is cut to 4096, while the budget of 1500 and the
  // hint, a string instead of a boolean, are dropped.
  const recipes = { outputTokenCeiling: 4096.7, systemPromptBudget: 1500, toolCallHint: "true" };
  const profile = {
    probeVersion: 5,
    toolShapeCompat: "true",
    prompt: { systemMaxChars: 12_000 },
    capability: { grade: "lite", confidence: "confirmed", recipes },
  };
  const recipesEnv = { TOVIX_MODEL_RECIPES: '{"outputTokenCeiling":4096}' };
  expect(buildCompatibilityProfileRuntimeEnv(profile)).toEqual(recipesEnv);
  // Version 5 let only the recipes through; 6, even as a string, adds the grade and the prompt
  // limit.
  expect(buildCompatibilityProfileRuntimeEnv({ ...profile, probeVersion: "6" })).toEqual({
    ...recipesEnv,
    TOVIX_MODEL_CAPABILITY_GRADE: "lite",
    TOVIX_OPENCODE_SYSTEM_PROMPT_MAX_CHARS: "12000",
  });
});
