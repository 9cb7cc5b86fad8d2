import type { WorkspaceIndexServices } from "../turn/index.ts";

/** No workspace is indexed. */
export const workspaceIndex: WorkspaceIndexServices = {
  retrieveWorkspaceContext: () => null,
  autoIndexChangedFiles: () => undefined,
  reconcileWorkspaceIndex: async () => undefined,
};
