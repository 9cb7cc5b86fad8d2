import type { ArtifactRegistry } from "../media/index.ts";
import type { WorkspaceServices } from "../turn/index.ts";

/** Changed files are not compared, kept as versions or searched. */
export const workspace: WorkspaceServices = {
  captureBeforeSnapshot: () => undefined,
  emitDiffForTool: () => undefined,
  getDiffsForTurn: () => [],
  rejectIfWorkspaceVersionBusy: () => null,
  captureWorkspaceVersionBaseline: () => null,
  autoSaveTurn: async () => null,
  resolveMentionedDocumentFiles: () => ({ files: [] }),
  mergeMentionedDocumentFiles: (files) => [...files],
  searchWorkspaceIndex: () => [],
  registerArtifactPath: (path) => ({ ok: false, artifactId: "", path }),
};

/** Nobody remembers where generated files went. */
export const artifactRegistry: ArtifactRegistry | null = null;
