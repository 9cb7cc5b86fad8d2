import type { ConversationLeftovers } from "../sessions/index.ts";

/** No conversation has a summary file. */
export const clearSessionSummary: ConversationLeftovers["clearSessionSummary"] = () => undefined;
