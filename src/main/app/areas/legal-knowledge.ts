import path from "node:path";
import { errorMessage, getLogger } from "../../base/index.ts";
import { legalKnowledgePackRoot, PROJECT_ROOT } from "../../config/index.ts";
import { buildInWorker, LegalKnowledgeManager, requiresLegalKnowledge } from "../../legal-kb/index.ts";
import type { DocumentServices } from "../../turn/index.ts";
import type { Application } from "../application.ts";
import type { CharacterWorldsArea } from "./character-worlds.ts";
import type { ServiceArea } from "./service.ts";

export type LegalKnowledgeArea = Pick<DocumentServices, "prepareLegalKnowledgeForTurn">;

const NOT_REQUIRED = { required: false, ready: true };

export function wireLegalKnowledge(app: Application & ServiceArea & CharacterWorldsArea): LegalKnowledgeArea {
  const stop = new AbortController();
  const workerFile = path.join(PROJECT_ROOT, "dist", "main", "legal-index-worker.js");
  const manager = new LegalKnowledgeManager({
    rootDir: legalKnowledgePackRoot(),
    service: app.service,
    buildSearchDatabase: buildInWorker(workerFile, stop.signal),
  });
  app.lifeCycle.onStop("legal knowledge", () => stop.abort());

  return {
    async prepareLegalKnowledgeForTurn({ turn: { ownerScope }, characterSnapshot, onProgress }) {
      const revisionId = characterSnapshot?.characterRevisionId;
      if (!revisionId || !ownerScope) return NOT_REQUIRED;
      try {
        const revision = (await app.characterWorlds())?.repository.characters.getRevision(
          ownerScope,
          revisionId,
        );
        if (!revision || !requiresLegalKnowledge(revision)) return NOT_REQUIRED;
      } catch (error) {
        // The role cannot be compiled from an unreadable revision either, so the assistant answers as itself.
        getLogger("legal-kb").warn("legal knowledge pack preparation failed: %s", errorMessage(error));
        return { ...NOT_REQUIRED, error: "REVISION_UNAVAILABLE" };
      }
      return manager.ensureLegalKnowledgePack(onProgress);
    },
  };
}
