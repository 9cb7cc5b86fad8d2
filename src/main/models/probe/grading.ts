/*
 * Grades a chat model by sending it requests one after another through the caller's `post` and
 * turning the replies into a grade, signals and recipes. The language and tool-call questions come
 * first, and a failed first request of either ends the grading with null before the larger
 * measurements start. The output ceiling and the large-prompt check give null when there is
 * nothing to record, which leaves their recipe out and the grade untouched.
 */
import type { PostChat } from "./chat.ts";
import type { ModelCapability, ModelRecipes } from "./profile.ts";
import { contentOf, type ProbeReply } from "./reply.ts";

/* Only what was measured changes anything: a request that fails gives no finding. */

const OUTPUT_CEILING_LADDER = [32_768, 16_384, 8192, 4096, 2048];
const HIGHEST_RECORDED_CEILING = 8192;
const TOOL_CALL_HINT_PROBE_SYSTEM = [
  "To use a tool, you MUST invoke it as a NATIVE structured function call through the tool-calling interface.",
  "Never describe or write the call as text.",
  'Example: to report readiness, CALL the function tovix_probe_tool with arguments {"ok": true}.',
].join(" ");
const STRESS_USER_TEXT = "Reply with the word READY and nothing else.";
const STRESS_FILLER = "你是平台助手。规则：认真完成任务并遵守平台规范，输出前核对事实与格式要求。\n";

function positiveSetting(name: string, usual: number): number {
  // An unset variable becomes NaN and "0.5" is floored to 0, so both fall back to the usual value.
  const value = Math.floor(Number(process.env[name]));
  return Number.isFinite(value) && value > 0 ? value : usual;
}

const stressPromptChars = () => positiveSetting("TOVIX_PROBE_STRESS_CHARS", 24_000);
const stressTimeoutMs = () => positiveSetting("TOVIX_PROBE_STRESS_TIMEOUT_MS", 20_000);
/**
 * By default 24,000 characters give a budget of 12,000; a setting of 6000 would give 3000 and is
 * raised to 4000.
 */
const stressBudgetChars = () => Math.max(4000, Math.floor(stressPromptChars() / 2));

const hasText = ({ ok, shape }: ProbeReply) => ok && shape.hasContent;
const hasCall = ({ ok, shape }: ProbeReply) => ok && shape.hasToolCalls;
const isPong = (reply: ProbeReply) => reply.ok && contentOf(reply) === "PONG";
const isCompletedAutoNoCall = (reply: ProbeReply) =>
  hasText(reply) && !hasCall(reply) && reply.shape.finishReason === "stop";

/** How much the model can carry, and how it should be addressed. Null when a base signal was not measured. */
export async function probeCapabilitySignals(post: PostChat): Promise<ModelCapability | null> {
  const recipes: ModelRecipes = {};

  const inEnglish = await post({
    user: "Reply with exactly the uppercase word PONG and nothing else.",
    maxTokens: 8,
  });
  if (!inEnglish.ok) return null;
  const inChinese = { user: "只回复大写的 PONG，不要输出任何其他内容。", maxTokens: 8 };
  // The Chinese request goes out only after a wrong English answer. If it fails, grading goes on
  // with low fidelity.
  if (!isPong(inEnglish) && isPong(await post(inChinese))) recipes.instructionLanguage = "zh";
  const instructionFidelity = isPong(inEnglish) || recipes.instructionLanguage === "zh";

  const user = "You MUST call the tovix_probe_tool tool with ok=true to answer. Do not reply in text.";
  const freeChoice = { extraTools: [], toolChoice: "auto", user } as const;
  const unhinted = await post(freeChoice);
  if (!unhinted.ok) return null;
  const hinted = hasCall(unhinted)
    ? null
    : await post({ ...freeChoice, system: TOOL_CALL_HINT_PROBE_SYSTEM });
  if (hinted && hasCall(hinted)) recipes.toolCallHint = true;
  // No hinted reply means that the unhinted one already held a call.
  const toolChoiceAuto = !hinted || hasCall(hinted);
  // Both replies must have ended by themselves with text, so a failed or cut-off hinted request
  // leads to "standard", not "lite".
  const isLite = hinted !== null && isCompletedAutoNoCall(unhinted) && isCompletedAutoNoCall(hinted);

  const ceiling = await measureOutputCeiling(post);
  // An endpoint that refuses 32,768 but takes 16,384 gets no recipe; one that first takes 8192
  // does.
  if (ceiling && ceiling <= HIGHEST_RECORDED_CEILING) recipes.outputTokenCeiling = ceiling;
  const budget = await measureLargePromptStress(post);
  // A null budget covers both a stable endpoint and an unfinished check, so largePromptStable is
  // only ever reported as false.
  if (budget) recipes.systemPromptBudget = budget;

  const grade = toolChoiceAuto && instructionFidelity ? "full" : "standard";
  return {
    ...(isLite ? { grade: "lite", confidence: "confirmed" } : { grade }),
    signals: { instructionFidelity, toolChoiceAuto, ...(budget && { largePromptStable: false }) },
    ...(Object.keys(recipes).length > 0 && { recipes }),
  };
}

async function measureOutputCeiling(post: PostChat): Promise<number | null> {
  for (const maxTokens of OUTPUT_CEILING_LADDER) {
    const { ok, status } = await post({ user: "Say OK.", maxTokens });
    // The ladder descends, so the first accepted size is the largest on it.
    if (ok) return maxTokens;
    // A rate limit that ends half way down would read as a ceiling.
    if (status === null || status === 429) return null;
  }
  return null;
}

/** The budget for the guide of an endpoint that answers small requests, and large ones with silence. Else null. */
async function measureLargePromptStress(post: PostChat): Promise<number | null> {
  if (process.env.TOVIX_PROBE_LARGE_PROMPT_STRESS === "0") return null;
  const system = "".padEnd(stressPromptChars(), STRESS_FILLER);
  let isStable = true;
  for (const stream of [false, true]) {
    const reply = await post({
      system,
      user: STRESS_USER_TEXT,
      maxTokens: 24,
      stream,
      timeoutMs: stressTimeoutMs(),
    });
    // A refusal with a status proves nothing about silence and ends the check; no status counts as
    // unstable.
    if (!reply.ok && reply.status !== null) return null;
    isStable &&= hasText(reply);
  }
  if (isStable) return null;
  // A small request must still get text, or the silence could come from an endpoint that is down.
  const control = await post({ user: "Say OK.", maxTokens: 8, timeoutMs: 10_000 });
  return hasText(control) ? stressBudgetChars() : null;
}
