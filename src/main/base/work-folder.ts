import { lstatSync, mkdirSync } from "node:fs";
import path from "node:path";

/** Where the workbench keeps its own files inside a workspace. */
export const WORK_FOLDER = ".tovix-work";

/**
 * Makes the work folder of an existing workspace, or a folder below it, and gives its path. Throws for a link on
 * the way: a workspace is a stranger's folder, and the link would lead our writes out of it.
 */
export function ensureWorkFolder(workspacePath: string, ...below: string[]): string {
  return [WORK_FOLDER, ...below].reduce((parent, name) => {
    const folder = path.join(parent, name);
    const found = lstatSync(folder, { throwIfNoEntry: false });
    if (!found) mkdirSync(folder);
    else if (!found.isDirectory()) throw new Error(`${folder} is no folder.`);
    return folder;
  }, workspacePath);
}
