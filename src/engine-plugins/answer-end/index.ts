import type { Plugin } from "@opencode-ai/plugin";
import type { Message, Part } from "@opencode-ai/sdk";
import { ANSWER_WITHOUT_END } from "../../shared/engine-plugins/index.ts";

/** The engine sessions whose history is about to be summarized. That request asks for no answer anew. */
const compacting = new Set<string>();

const hasCall = (parts: readonly Part[]) => parts.some(({ type }) => type === "tool");

/** With the clock set back meanwhile, an answer seems older than its question, and the engine asks for it again and again. */
const isAnswered = ({ id, role }: Message, messages: readonly { info: Message; parts: readonly Part[] }[]) =>
  role === "user" &&
  messages.some(
    ({ info, parts }) =>
      info.role === "assistant" &&
      info.parentID === id &&
      info.finish === "stop" &&
      !info.summary &&
      !hasCall(parts),
  );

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
    const isBrokenOff =
      latest.info.role === "assistant" && latest.info.finish === "unknown" && !hasCall(latest.parts);
    if (!isBrokenOff && !isAnswered(latest.info, messages)) return;
    const end = new Error(ANSWER_WITHOUT_END);
    // The engine hands it on, to the model too when a sub-agent ends like this.
    end.stack = ANSWER_WITHOUT_END;
    throw end;
  },
});
