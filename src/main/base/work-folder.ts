import { lstatSync, mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";

/** Where the workbench keeps its own files inside a workspace. */
export const WORK_FOLDER = ".tovix-work";

/**
 * Makes the work folder of an existing workspace, or a folder below it, and gives its path. Throws for a link on
 * the way: a workspace is a stranger's folder, and the link would lead our writes out of it.
 */
export function ensureWorkFolder(workspacePath: string, ...below: string[]): string {
  const workFolder = ensureFolder(workspacePath, WORK_FOLDER);
  // Versions and what the agent has read are not for the user's own repository.
  keepOut(workFolder, ".gitignore", "*\n");
  // Where the workspace is no repository, searches would find the settings of the versions among the user's files.
  keepOut(workFolder, ".ignore", "version-*\n");
  // Prettier reads none of these lists. By this it leaves all files here as they are, or its check of a project would fail.
  keepOut(workFolder, ".prettierrc", '{ "parser": "markdown", "requirePragma": true }\n');
  return below.reduce(ensureFolder, workFolder);
}

function ensureFolder(parent: string, name: string): string {
  const folder = path.join(parent, name);
  const found = lstatSync(folder, { throwIfNoEntry: false });
  if (!found) mkdirSync(folder);
  else if (!found.isDirectory()) throw new Error(`${folder} is no folder.`);
  return folder;
}

function keepOut(workFolder: string, list: string, names: string): void {
  const rules = path.join(workFolder, list);
  if (lstatSync(rules, { throwIfNoEntry: false })) return;
  try {
    writeFileSync(rules, names, { flag: "wx" });
  } catch {
    // On a full or locked disk whoever needs the folder says so.
  }
}
