import type { ProductEnvironment } from "../../config/index.ts";
import { estimateTokensForText, isSmallWindow } from "../../engine-text/index.ts";
import { answerTokens, isWindowTooSmall, windowOf } from "../../models/index.ts";
import type { McpServerMap } from "../config/index.ts";

/*
 * The usual guide and the descriptions of all tools take about 24,000 tokens in each request. A model with a small
 * window gets a short guide and the tools that most work needs, so that what it reads has room beside them.
 */

const GUIDE_SHARE = 0.08;
/** Of what is left beside the answer. The rest goes to guide and tools. */
const CONVERSATION_SHARE = 0.4;

/** The least window in which a server's tools have their place. Servers of the user's own systems always have. */
const LEAST_WINDOWS: Readonly<Record<string, number>> = {
  tovix_file_intelligence: 24_000,
  tovix_tool_broker: 32_000,
  tovix_process_jobs: 40_000,
  playwright: 56_000,
};

export interface SmallWindow {
  /** How long the guide may be, in characters of the given text's language. */
  guideChars(sample: string): number;
  /** How much of the conversation one request may hold. */
  readonly conversationTokens: number;
  serversThatFit(servers: McpServerMap): McpServerMap;
}

/** Null for a window of usual size, and for one that nobody knows. Too small ones are refused before a turn. */
export function smallWindowOf(env: ProductEnvironment): SmallWindow | null {
  const window = windowOf(env);
  if (!window || !isSmallWindow(window) || isWindowTooSmall(env)) return null;
  const input = window - (answerTokens(window, null) ?? 0);
  return {
    guideChars: (sample) =>
      Math.floor((window * GUIDE_SHARE * sample.length) / Math.max(1, estimateTokensForText(sample).tokens)),
    conversationTokens: Math.floor(input * CONVERSATION_SHARE),
    serversThatFit: (servers) =>
      Object.fromEntries(Object.entries(servers).filter(([key]) => (LEAST_WINDOWS[key] ?? 0) <= window)),
  };
}
