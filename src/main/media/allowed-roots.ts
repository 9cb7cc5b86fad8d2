import path from "node:path";
import { isInsideFolder, isPlainRecord, readJsonFile } from "../base/index.ts";
import { projectsConfigPath, userDataPath } from "../config/index.ts";

/** The folders whose files the page may load: the data folder and every workspace, as they are at this moment. */
export function allowedRoots(): string[] {
  return [userDataPath(), ...workspaceFolders()].map((folder) => path.resolve(folder));
}

/** A damaged list leaves the data folder alone allowed. */
function workspaceFolders(): string[] {
  const file = readJsonFile(projectsConfigPath());
  const projects = file.state === "ok" && isPlainRecord(file.value) ? file.value.projects : null;
  if (!Array.isArray(projects)) return [];
  const folders = projects.map((project: unknown) => isPlainRecord(project) && project.path);
  return folders.filter((folder) => typeof folder === "string").filter(Boolean);
}

/** The innermost allowed folder that holds a path; null when the page may not load it. */
export function workspaceOf(filePath: string, roots: readonly string[]): string | null {
  const holders = roots.filter((root) => root === filePath || isInsideFolder(root, filePath));
  return holders.sort((one, other) => other.length - one.length)[0] ?? null;
}
