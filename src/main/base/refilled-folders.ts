import { readdirSync } from "node:fs";
import path from "node:path";

/** By this file Python knows an environment. */
const ENVIRONMENT = "pyvenv.cfg";
/** What stands beside it as long as nobody has begun a project of their own there. */
const ENVIRONMENT_PARTS = /^(?:\..+|pyvenv\.cfg|CACHEDIR\.TAG|bin|scripts|include|lib|lib64|etc|man|share)$/i;
/** By this one programs mark what they can make again. */
const CACHE = "CACHEDIR.TAG";

/** Whether a folder says by the names in it that tools fill it, and fill it again when it is gone. */
export const isRefilled = (names: readonly string[]): boolean =>
  names.includes(ENVIRONMENT) ? names.every((name) => ENVIRONMENT_PARTS.test(name)) : names.includes(CACHE);

export const isRefilledFolder = (folder: string): boolean => isRefilled(namesIn(folder));

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/**
 * Tells which of these files lie outside of such folders of the workspace. What is gone counts too: whoever has deleted
 * a project may want it back.
 */
export function outsideRefilled(workspace: string, files: readonly string[]): (file: string) => boolean {
  const marks = files.filter((file) => [ENVIRONMENT, CACHE].includes(path.posix.basename(file)));
  const folders = marks
    .map((mark) => path.posix.dirname(mark))
    .filter((folder) => {
      const known = files.filter((file) => file.startsWith(`${folder}/`));
      const names = known.map((file) => file.slice(folder.length + 1).replace(/\/.*/s, ""));
      return folder !== "." && isRefilled([...names, ...namesIn(path.join(workspace, folder))]);
    });
  return (file) => !folders.some((folder) => file.startsWith(`${folder}/`));
}
