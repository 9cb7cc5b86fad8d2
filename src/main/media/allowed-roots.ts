import path from "node:path";
import { isPlainRecord, readJsonFile } from "../base/index.ts";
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

/** Whether a path lies below a folder. Only the texts are compared: the path may name a stranger's machine. */
export function isUnder(root: string, filePath: string): boolean {
  const relative = path.relative(root, filePath);
  return relative !== "" && relative.split(path.sep)[0] !== ".." && !path.isAbsolute(relative);
}

/** The innermost allowed folder that holds a path; null when the page may not load it. */
export function workspaceOf(filePath: string, roots: readonly string[]): string | null {
  const holders = roots.filter((root) => root === filePath || isUnder(root, filePath));
  return holders.sort((one, other) => other.length - one.length)[0] ?? null;
}
