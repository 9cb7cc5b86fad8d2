/*
 * Goes over the history on its way to the model and adds a text part to assistant turns that hold
 * neither a tool part nor visible text, unless a setting turns this off.
 */
import type { Plugin } from "@opencode-ai/plugin";
import { failOpen } from "../fail-open.ts";
import { isOff } from "../settings.ts";

const REPAIR_MARKER = "[tovix: previous assistant turn contained no provider-visible response]";

/** An interrupted turn leaves an answer without content, and strict model services refuse every request with one. */
export const EmptyAssistantHistoryGuardPlugin: Plugin = async () => ({
  "experimental.chat.messages.transform": failOpen((_input, { messages }) => {
    if (isOff("TOVIX_EMPTY_ASSISTANT_HISTORY_GUARD")) return;
    for (const { info, parts } of messages) {
      if (info.role !== "assistant") continue;
      if (
        parts.some(
          (part) => part.type === "tool" || (part.type === "text" && !part.ignored && part.text.trim()),
        )
      )
        continue;
      const { id: messageID, sessionID } = info;
      // Changes the history in place; for message `m1` the part is `m1-repair`.
      parts.push({ id: `${messageID}-repair`, messageID, sessionID, type: "text", text: REPAIR_MARKER });
    }
  }),
});
