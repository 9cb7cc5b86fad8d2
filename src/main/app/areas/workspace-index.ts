/*
 * Creates the workspace index with the path of its built worker script, offers it to the other
 * areas and closes it when the application stops.
 */
import path from "node:path";
import { PROJECT_ROOT } from "../../config/index.ts";
import { WorkspaceIndex } from "../../workspace/index.ts";
import type { Application } from "../application.ts";

export type WorkspaceIndexArea = { readonly workspaceIndex: WorkspaceIndex };

export function wireWorkspaceIndex({ lifeCycle }: Application): WorkspaceIndexArea {
  const workspaceIndex = new WorkspaceIndex(path.join(PROJECT_ROOT, "dist", "main", "index-worker.js"));
  lifeCycle.onStop("workspace index", () => workspaceIndex.close());
  return { workspaceIndex };
}
