import { execFile } from "node:child_process";

const TIME_LIMIT_MS = 10_000;

/** Empty where nothing was found, or nothing could be searched. */
export const search = (cwd: string, args: readonly string[]): Promise<string> =>
  new Promise((resolve) => {
    const options = { cwd, timeout: TIME_LIMIT_MS, maxBuffer: 32 * 1024 * 1024, windowsHide: true };
    execFile("rg", ["--no-config", "--no-messages", "--color=never", ...args], options, (_error, found) =>
      resolve(found),
    );
  });
