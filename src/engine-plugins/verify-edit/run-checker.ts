import { execFile } from "node:child_process";

const CHECK_TIMEOUT_MS = 10_000;

export interface CheckerResult {
  readonly exitCode: number;
  readonly stdout: string;
  readonly stderr: string;
}

/** Null when the program did not start or did not come to an exit code. */
export function runChecker(
  program: string,
  args: readonly string[],
  cwd: string,
): Promise<CheckerResult | null> {
  // Windows starts a `.cmd` file only through its shell, which expands variables even inside quotes.
  const shell = program.endsWith(".cmd");
  if (shell && [program, ...args].some((word) => /["%]/.test(word))) return Promise.resolve(null);
  const quote = (word: string) => (shell ? `"${word}"` : word);
  const options = {
    cwd,
    shell,
    timeout: CHECK_TIMEOUT_MS,
    killSignal: "SIGKILL",
    windowsHide: true,
  } as const;
  return new Promise<CheckerResult | null>((resolve) => {
    execFile(quote(program), args.map(quote), options, (error, stdout, stderr) => {
      const exitCode = error ? error.code : 0;
      resolve(
        typeof exitCode === "number" ? { exitCode, stdout: stdout.trim(), stderr: stderr.trim() } : null,
      );
    }).stdin?.end();
  }).catch(() => null);
}
