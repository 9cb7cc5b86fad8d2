import type { ConversationLeftovers, SessionManagerOptions } from "../sessions/index.ts";

/** No conversation has a character. */
export const currentSnapshot: SessionManagerOptions["currentSnapshot"] = () => null;

export const deleteWorldBookCheckpointsForSession: ConversationLeftovers["deleteWorldBookCheckpointsForSession"] =
  () => 0;
