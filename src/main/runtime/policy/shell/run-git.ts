import { spawnSync } from "node:child_process";
import { UNKNOWN } from "./expansion.ts";

const TIMEOUT_MS = 3000;

/** What git prints for a question about a folder. Null where it fails, or where only the running command knows one of the words. */
export function runGit(folder: string, words: readonly string[], env: NodeJS.ProcessEnv = {}): string | null {
  if ([folder, ...words].some((word) => word.includes(UNKNOWN))) return null;
  const { status, stdout } = spawnSync("git", ["-C", folder, ...words], {
    // What is missing must not be fetched from where the repository came from.
    env: { ...process.env, GIT_NO_LAZY_FETCH: "1", GIT_ALLOW_PROTOCOL: "none", ...env },
    encoding: "utf8",
    timeout: TIMEOUT_MS,
    windowsHide: true,
  });
  return status === 0 ? stdout : null;
}
