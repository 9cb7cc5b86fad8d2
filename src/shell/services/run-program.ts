import { spawn } from "node:child_process";

/** A program of the system with its arguments, each one passed on as it stands. */
export interface ProgramCall {
  command: string;
  args: string[];
  /** Beside the inherited environment, which programs of the desktop need. */
  env?: Record<string, string>;
  input?: string;
  timeoutMs?: number;
  /** Windows only: the arguments are quoted already. */
  verbatim?: boolean;
  /** For programs whose exit code means nothing. */
  ignoreExitCode?: boolean;
}

/** Whether the program could be started and ended well. */
export function runsWell(call: ProgramCall): Promise<boolean> {
  return new Promise((resolve) => {
    const child = spawn(call.command, call.args, {
      env: { ...process.env, ...call.env },
      stdio: [call.input === undefined ? "ignore" : "pipe", "ignore", "ignore"],
      timeout: call.timeoutMs,
      windowsVerbatimArguments: call.verbatim,
    });
    child.once("error", () => resolve(false));
    child.once("close", (code) => resolve(call.ignoreExitCode === true || code === 0));
    // A program that ends without reading breaks the pipe; its exit code tells the rest.
    child.stdin?.on("error", () => undefined).end(call.input);
  });
}
