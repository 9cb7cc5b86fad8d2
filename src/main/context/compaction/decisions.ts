/*
 * Decides whether a conversation's engine context should be compacted, once before a turn and once
 * between turns. Both decisions work out a token budget for the model, look for an obstacle, and
 * only then compare sizes, so an obstacle outranks any pressure. Nothing is stored or started
 * here: the answer is a record with an action, a reason and the figures behind it. Apart from one
 * environment variable, everything comes in with the question, the current time included.
 */
import type { CompactionDecision } from "../../../shared/records/index.ts";
import type { TokenEstimate } from "../../engine-text/index.ts";
import {
  DEFAULT_TOKEN_PRESSURE_THRESHOLD,
  isSmallWindow,
  resolveContextBudget,
} from "../../engine-text/index.ts";
import type { SessionMemorySummary } from "../summary/summary-record.ts";

/**
 * Counted from the turn of the last compaction, not from the start of the conversation.
 */
const DEFAULT_MIN_TURNS_BEFORE_COMPACT = 24;
/**
 * The same pause follows a success and a failure, so a failing engine is not asked again on every
 * turn.
 */
const DEFAULT_MIN_COMPACTION_INTERVAL_MS = 20 * 60_000;
/** Guide and tools fill half of a small window, and no compaction makes them shorter. */
const SMALL_WINDOW_PRESSURE_THRESHOLD = 0.85;

export interface CompactedModel {
  readonly providerID: string;
  readonly modelID: string;
  readonly contextWindowTokens?: number | null;
  readonly maxOutputTokens?: number | null;
}

export interface EngineCapabilities {
  readonly nativeCompaction: boolean;
  readonly manualSummarize: boolean;
}

export interface CompactionQuestion {
  readonly capabilities: EngineCapabilities;
  /**
   * Null when the model is not known. The figures then carry empty ids, and the environment switch
   * is not consulted.
   */
  readonly model: CompactedModel | null;
  readonly runner: { readonly alive: boolean; readonly canStart: boolean; readonly busy: boolean };
  readonly summary: SessionMemorySummary;
  /**
   * Milliseconds since the epoch, compared with the parsed times of the summary.
   */
  readonly now: number;
}

/** Whether the next prompt would push the engine's context over its budget. */
export function decidePreTurnCompaction(
  question: CompactionQuestion,
  prompt: TokenEstimate,
): CompactionDecision {
  const previousPromptTokens = question.summary.retainedContextTokens;
  // What the engine already holds plus the new prompt: 70,000 retained and a prompt of 10,000
  // count as 80,000.
  const estimatedPromptTokens = previousPromptTokens + prompt.tokens;
  // For a window that is not small the threshold key is left out altogether, as spreading false
  // adds nothing.
  const budget = resolveContextBudget({
    ...question.model,
    ...(isSmallWindow(question.model?.contextWindowTokens) && {
      tokenPressureThreshold: SMALL_WINDOW_PRESSURE_THRESHOLD,
    }),
    tokenSource: prompt.source,
  });
  // Added to skips as well, so a caller can see how near the limit a conversation was when nothing
  // was done.
  const figures = {
    phase: "pre_turn",
    ...standing(question),
    ...budget,
    estimatedPromptTokens,
    currentPromptTokens: prompt.tokens,
    previousPromptTokens,
  } as const;
  const obstacle = findObstacle(question);
  if (obstacle) return { ...obstacle, ...figures };
  // Reaching the trigger exactly is enough.
  return estimatedPromptTokens >= budget.compactionTriggerTokens
    ? { action: "compact", reason: "pre_turn_token_pressure", mode: "native", ...figures }
    : { action: "skip", reason: "below_token_pressure", ...figures };
}

/** Whether a conversation has grown large, or long since its last compaction. */
export function decideBackgroundCompaction(question: CompactionQuestion): CompactionDecision {
  const { model, summary } = question;
  const budget = resolveContextBudget({
    ...model,
    tokenPressureThreshold: isSmallWindow(model?.contextWindowTokens)
      ? SMALL_WINDOW_PRESSURE_THRESHOLD
      : DEFAULT_TOKEN_PRESSURE_THRESHOLD,
    tokenSource: summary.retainedContextTokenSource,
  });
  // No prompt is waiting between turns, so the retained tokens stand alone as the estimate.
  const figures = { ...standing(question), ...budget, estimatedPromptTokens: summary.retainedContextTokens };
  const obstacle = findObstacle(question);
  if (obstacle) return { ...obstacle, ...figures };
  // Size is asked before age: a conversation that is both large and long reports token_pressure.
  if (summary.retainedContextTokens >= budget.compactionTriggerTokens)
    return { action: "compact", reason: "token_pressure", mode: "native", ...figures };
  // With 47 turns and the last compaction at 24 the difference is 23, one short of compacting.
  return summary.turnCount - summary.turnCountAtCompaction >= DEFAULT_MIN_TURNS_BEFORE_COMPACT
    ? { action: "compact", reason: "long_session", mode: "native", ...figures }
    : { action: "skip", reason: "below_threshold", ...figures };
}

const standing = ({ model, summary }: CompactionQuestion) => ({
  turnCount: summary.turnCount,
  lastCompactedAt: summary.lastCompactedAt || null,
  lastCompactionFailedAt: summary.lastCompactionFailedAt || null,
  providerID: model?.providerID ?? "",
  modelID: model?.modelID ?? "",
});

function findObstacle({
  capabilities,
  model,
  runner,
  summary,
  now,
}: CompactionQuestion): CompactionDecision | null {
  // An empty time parses to NaN, and any comparison with NaN is false. A session that was never
  // compacted or never failed therefore passes without a check of its own.
  const isRecent = (time: string) => now - Date.parse(time) < DEFAULT_MIN_COMPACTION_INTERVAL_MS;
  // Either way of compacting is enough, so both must be lacking to stop here.
  if (!capabilities.nativeCompaction && !capabilities.manualSummarize)
    return { action: "skip", reason: "unsupported_runtime" };
  if (model?.providerID && model.modelID && isDisabledByEnvironment())
    return { action: "skip", reason: "unsupported_model_compaction", unsupportedReason: "disabled_by_env" };
  // A runner that has ended is no obstacle as long as it can be started again.
  if (!runner.alive && !runner.canStart) return { action: "skip", reason: "runner_not_alive" };
  if (runner.busy) return { action: "skip", reason: "runner_busy" };
  // When a success and a failure are both recent, the success gives the reason.
  if (isRecent(summary.lastCompactedAt)) return { action: "skip", reason: "recently_compacted" };
  if (isRecent(summary.lastCompactionFailedAt))
    return { action: "skip", reason: "recent_compaction_failure" };
  return null;
}

/**
 * The whole value must match, in any case: "Yes" switches compaction off, while "0" or an empty
 * value does not. It is read at each call, so a change takes effect without a restart.
 */
const isDisabledByEnvironment = (): boolean =>
  /^(?:1|true|yes|on)$/i.test(process.env.TOVIX_OPENCODE_DISABLE_NATIVE_COMPACTION ?? "");
