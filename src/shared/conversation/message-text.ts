import type { ConversationMessage } from "../records/index.ts";

/** The words of a message; "" for a text that was too large to be kept in it. */
export function ownText({ content, text }: Pick<ConversationMessage, "content" | "text">): string {
  return (typeof content === "string" && content) || text || "";
}
