import { execFile } from "node:child_process";
import { promisify } from "node:util";

const run = promisify(execFile);

/**
 * Under a locale without UTF-8, or one that is named and not installed, the browser cannot read a file name such as
 * "教案.docx": it drops the chosen file without a word. The user's own locale stays wherever it works, because input
 * methods need it.
 */
export async function readableNames(
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform,
): Promise<{ LC_ALL?: string }> {
  if (platform !== "linux") return {};
  try {
    const { stdout } = await run("locale", ["charmap"], { env, timeout: 2_000 });
    return stdout.trim() === "UTF-8" ? {} : { LC_ALL: "C.UTF-8" };
  } catch {
    // A system without this program has no such locales either.
    return {};
  }
}
