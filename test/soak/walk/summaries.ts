import type { ScriptedGateway, Step } from "../../bench/gateway.ts";
import { createGate, modelWords } from "../../bench/story.ts";

const WINDOW = 100_000;
export const CONTEXT_LIMITS = {
  TOVIX_CONTEXT_WINDOW_TOKENS: String(WINDOW),
  TOVIX_MAX_OUTPUT_TOKENS: "4000",
};

/** Ends an answer so that a compaction follows it. */
export const NEARLY_FULL: Step = { promptTokens: WINDOW * 0.8 };

/** One of our facts that must be kept: only the request for a summary has it. */
const KEPT_FACT = "最近用户意图：";

/** The model as it summarises a conversation: it keeps every word that it is shown. */
export class Summaries {
  /** How many were asked for. */
  count = 0;
  #wait: Step[] = [];

  constructor(gateway: ScriptedGateway) {
    gateway.replyAside((request) => {
      if (!request.userText.includes(KEPT_FACT)) return "A title";
      this.count += 1;
      return [...this.#wait.splice(0), { text: `Notes: ${modelWords(request).join(" ")}` }];
    });
  }

  /** The next one lasts until the answer of this is called. */
  holdNext(): () => void {
    const gate = createGate();
    this.#wait = [gate];
    return gate.open;
  }
}
