import type { WorkspaceServices } from "../turn/index.ts";

/** Changed files are not compared or kept as versions. */
export const workspace: Omit<WorkspaceServices, `${string}MentionedDocumentFiles` | "registerArtifactPath"> =
  {
    captureBeforeSnapshot: () => undefined,
    emitDiffForTool: () => undefined,
    getDiffsForTurn: () => [],
    rejectIfWorkspaceVersionBusy: () => null,
    captureWorkspaceVersionBaseline: () => null,
    autoSaveTurn: async () => null,
  };
