import type { ProductEnvironment } from "../config/index.ts";

/** With less, the shortest guide and the plainest tools leave no room for a page of text. */
const LEAST_WINDOW_TOKENS = 16_000;
/** What the engine keeps free for an answer when it knows nothing of the model, and at most. */
const ENGINE_ANSWER_TOKENS = 32_000;
const ANSWER_SHARE = 0.25;

export function tokenLimit(value: string | undefined): number | null {
  const tokens = Math.floor(Number(value));
  return Number.isFinite(tokens) && tokens > 0 ? tokens : null;
}

/** Null where nobody has told it. */
export const windowOf = (env: ProductEnvironment) => tokenLimit(env.TOVIX_CONTEXT_WINDOW_TOKENS);

/** Whether the model takes too little at once to work for the user. */
export const isWindowTooSmall = (env: ProductEnvironment) =>
  (windowOf(env) ?? LEAST_WINDOW_TOKENS) < LEAST_WINDOW_TOKENS;

/**
 * How much of a window is kept for the answer. The engine shortens the context as soon as only that is left, so in a
 * small window its usual reserve would have it do so after every step. Null leaves the engine to its own.
 */
export function answerTokens(window: number | null, longestAnswer: number | null): number | null {
  if (!window) return longestAnswer;
  const share = Math.floor(window * ANSWER_SHARE);
  return share < (longestAnswer ?? ENGINE_ANSWER_TOKENS) ? share : longestAnswer;
}
