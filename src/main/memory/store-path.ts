import { userDataPath } from "../config/index.ts";

/** An id as the name of a file: it can lead into no other folder. */
export function fileNameOf(id: string, extension: ".json" | ".md"): string {
  return `${id.replace(/[^\w.-]/g, "_") || "default"}${extension}`;
}

/** The file of one workspace in a folder of the user's data. Nothing that is remembered lies in the workspace. */
export function workspaceStorePath(folder: string, projectId: string): string {
  return userDataPath(folder, fileNameOf(projectId, ".json"));
}
