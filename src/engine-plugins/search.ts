import { execFile } from "node:child_process";

const TIME_LIMIT_MS = 10_000;

/** What was found, and whether the search came to its end. */
export const searchFor = (
  cwd: string,
  args: readonly string[],
): Promise<{ readonly found: string; readonly isWhole: boolean }> =>
  new Promise((resolve) => {
    const options = { cwd, timeout: TIME_LIMIT_MS, maxBuffer: 32 * 1024 * 1024, windowsHide: true };
    execFile("rg", ["--no-config", "--no-messages", "--color=never", ...args], options, (error, found) =>
      resolve({ found, isWhole: !error?.killed }),
    );
  });

/** Empty where nothing was found, or nothing could be searched. */
export const search = async (cwd: string, args: readonly string[]): Promise<string> =>
  (await searchFor(cwd, args)).found;
