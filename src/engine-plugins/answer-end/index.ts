import type { Plugin } from "@opencode-ai/plugin";
import { ANSWER_WITHOUT_END } from "../../shared/engine-plugins/index.ts";

/** The engine sessions whose history is about to be summarized. That request asks for no answer anew. */
const compacting = new Set<string>();

/**
 * Ends the engine's work at an answer that neither called a tool nor gave its reason to stop: a web page in place of
 * an answer, or one that was cut off. The engine would ask the model again for it, without end.
 */
export const AnswerEndPlugin: Plugin = async () => ({
  async "experimental.session.compacting"({ sessionID }) {
    compacting.add(sessionID);
  },

  async "experimental.chat.messages.transform"(_input, { messages }) {
    const latest = messages.at(-1);
    if (!latest || compacting.delete(latest.info.sessionID)) return;
    if (latest.info.role !== "assistant" || latest.info.finish !== "unknown") return;
    if (latest.parts.some(({ type }) => type === "tool")) return;
    const end = new Error(ANSWER_WITHOUT_END);
    // The engine hands it on, to the model too when a sub-agent ends like this.
    end.stack = ANSWER_WITHOUT_END;
    throw end;
  },
});
