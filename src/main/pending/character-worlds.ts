import type { ConversationLeftovers, SessionManagerOptions } from "../sessions/index.ts";
import type { CharacterWorldsServices } from "../turn/index.ts";

/** No conversation has a character. */
export const currentSnapshot: SessionManagerOptions["currentSnapshot"] = () => null;

export const deleteWorldBookCheckpointsForSession: ConversationLeftovers["deleteWorldBookCheckpointsForSession"] =
  () => 0;

export const characterWorlds: CharacterWorldsServices = {
  policy: () => ({ enabled: false, reason: "CHARACTER_WORLDS_UNAVAILABLE" }),
  snapshotOfAdmission: () => null,
  compileTurnContext: async () => ({ context: null }),
  advanceOnCompleted: () => undefined,
  attachDraftReceipts: ({ record }) => record,
};
