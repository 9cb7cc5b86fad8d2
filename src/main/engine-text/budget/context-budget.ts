/*
 * Divides a model's context window into room for the answer and room for input, and sets the input
 * size at which compaction is due. Missing or unusable figures fall back to defaults, and each
 * result is held within bounds, so that odd settings still give a workable budget.
 */
import type { ContextBudget } from "../../../shared/records/index.ts";

const DEFAULT_CONTEXT_WINDOW_TOKENS = 120_000;
const DEFAULT_OUTPUT_RESERVE_TOKENS = 4096;
const MAX_DYNAMIC_OUTPUT_RESERVE_TOKENS = 32_768;
const USUAL_RESERVE_SHARE = 0.08;
const LARGEST_RESERVE_SHARE = 0.25;

export const DEFAULT_TOKEN_PRESSURE_THRESHOLD = 0.72;
/** For a count that the engine reported, which needs less room for error. */
const DEFAULT_EXACT_TOKEN_PRESSURE_THRESHOLD = 0.88;
const LOWEST_THRESHOLD = 0.5;
const HIGHEST_THRESHOLD = 0.95;

/** Below this, what rides every request takes so much of the window that it has to be made shorter. */
const SMALL_WINDOW_TOKENS = 64_000;

export const isSmallWindow = (tokens: number | null | undefined): boolean =>
  Boolean(tokens && tokens < SMALL_WINDOW_TOKENS);

export interface BudgetQuestion {
  readonly contextWindowTokens?: number | null | undefined;
  readonly maxOutputTokens?: number | null | undefined;
  readonly tokenPressureThreshold?: number;
  readonly tokenSource?: string;
}

/**
 * Zero, negative numbers, NaN and fractions below 1 count as not given; other values lose their
 * fraction.
 */
const tokenCountOf = (value: number | null | undefined) => (value && value >= 1 ? Math.floor(value) : null);

export function resolveContextBudget(question: BudgetQuestion): ContextBudget {
  const { tokenSource = "" } = question;
  const givenWindow = tokenCountOf(question.contextWindowTokens);
  const window = givenWindow ?? DEFAULT_CONTEXT_WINDOW_TOKENS;
  // The smallest of four bounds wins. A window of 8192 has a floor of 4096, but a quarter of it is
  // 2048, so 2048 is kept and 6144 remain for input. Without a known output limit, the window
  // stands in and never decides.
  const outputReserveTokens = Math.min(
    MAX_DYNAMIC_OUTPUT_RESERVE_TOKENS,
    Math.max(DEFAULT_OUTPUT_RESERVE_TOKENS, Math.floor(window * USUAL_RESERVE_SHARE)),
    Math.max(1, Math.floor(window * LARGEST_RESERVE_SHARE)),
    tokenCountOf(question.maxOutputTokens) ?? window,
  );
  const usableInputTokens = Math.max(1, window - outputReserveTokens);
  const usual =
    tokenSource === "runtime_usage"
      ? DEFAULT_EXACT_TOKEN_PRESSURE_THRESHOLD
      : DEFAULT_TOKEN_PRESSURE_THRESHOLD;
  // A threshold of 0 means the usual one, while 0.3 is raised to 0.5.
  const threshold = Math.min(
    HIGHEST_THRESHOLD,
    Math.max(LOWEST_THRESHOLD, question.tokenPressureThreshold || usual),
  );
  return {
    contextWindowTokens: window,
    outputReserveTokens,
    usableInputTokens,
    tokenPressureThreshold: threshold,
    compactionTriggerTokens: Math.max(1, Math.floor(usableInputTokens * threshold)),
    tokenSource,
    budgetSource: givenWindow ? "model_capability" : "default_capability",
  };
}
