import type { DocumentServices, EngineServices } from "../turn/index.ts";

/** Documents and pictures go to the engine as they are. */
export const documents: DocumentServices = {
  persistDocumentQueryIndex: () => undefined,
  prepareLegalKnowledgeForTurn: async () => ({ required: false, ready: true }),
};

export const runPreflight: EngineServices["runDocumentPreflight"] = async (text, files) => ({
  ok: true,
  text,
  files,
});
