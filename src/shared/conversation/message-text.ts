import type { ConversationMessage } from "../records/index.ts";

/** The words of a message; "" for a text that was too large to be kept in it. */
export function ownText({ content, text }: Pick<ConversationMessage, "content" | "text">): string {
  return (typeof content === "string" && content) || text || "";
}

/** The message was added to a turn that was running. */
export function isSteering({ steer, meta }: Pick<ConversationMessage, "steer" | "meta">): boolean {
  return Boolean(steer || meta?.steer);
}
