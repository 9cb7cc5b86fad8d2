export { buildInWorker } from "./build-in-worker.ts";
export { LegalKnowledgeManager, type LegalKnowledgeReadiness, requiresLegalKnowledge } from "./manager.ts";
export { hasLegalTexts } from "./pack-state.ts";
export { searchLegalKnowledge } from "./search.ts";
