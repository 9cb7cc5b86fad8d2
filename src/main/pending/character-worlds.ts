import type { ConversationRoles } from "../channels/index.ts";
import type { CharacterSections } from "../context/index.ts";
import type { SessionManagerOptions } from "../sessions/index.ts";
import type { CharacterWorldsServices, DocumentServices } from "../turn/index.ts";
import type { CharacterSection } from "../workspace/index.ts";

/** No conversation has a character. */
export const currentSnapshot: SessionManagerOptions["currentSnapshot"] = () => null;

export const characterSections: CharacterSections = {
  characterWorldsSummarySection: () => null,
  formatCharacterWorldsSummary: () => "",
};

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

/** Only the legal counsel, who is a character, needs the legal knowledge pack. */
export const prepareLegalKnowledgeForTurn: DocumentServices["prepareLegalKnowledgeForTurn"] = async () => ({
  required: false,
  ready: true,
});

/** No pack gets characters, and those of a stranger's pack are reported as not taken. */
export const characterPackSection: CharacterSection = {
  preview: async () => ({ enabled: false }),
  write: async () => "",
  restore: async () => ({ ok: false, error: "CHARACTER_WORLDS_UNAVAILABLE" }),
};
