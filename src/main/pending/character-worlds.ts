import type { ConversationRoles } from "../channels/index.ts";
import type { SessionManagerOptions } from "../sessions/index.ts";
import type { CharacterWorldsServices } from "../turn/index.ts";

/** No conversation has a character. */
export const currentSnapshot: SessionManagerOptions["currentSnapshot"] = () => null;

const unavailable = (): never => {
  throw new Error("A conversation cannot be given a character or a scene yet.");
};

export const roles: ConversationRoles = {
  getBinding: ({ sessionId }) => ({
    binding: {
      sessionId,
      mode: "native",
      bindingVersion: 0,
      characterRevisionId: null,
      personaRevisionId: null,
    },
    characterName: "",
  }),
  resolveBindingUpdates: () => null,
  setBinding: unavailable,
  getBindingEvents: () => ({ events: [], notices: [] }),
  getScene: () => null,
  upsertScene: unavailable,
  listMemory: () => [],
};

export const characterWorlds: CharacterWorldsServices = {
  policy: () => ({ enabled: false, reason: "CHARACTER_WORLDS_UNAVAILABLE" }),
  snapshotOfAdmission: () => null,
  compileTurnContext: async () => ({ context: null }),
  advanceOnCompleted: () => undefined,
  attachDraftReceipts: ({ record }) => record,
};
