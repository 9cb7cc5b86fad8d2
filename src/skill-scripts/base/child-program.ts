import { execFile } from "node:child_process";
import type { Terminal } from "./terminal.ts";

export interface ProgramRun {
  /** It started, and ended with status 0. */
  readonly ok: boolean;
  readonly stdout: string;
  /** When a failed program said nothing, why it failed. */
  readonly stderr: string;
}

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

/** Without a shell and without a time limit. Never rejects for what the program does. */
export function runProgram(
  { env, cwd }: Pick<Terminal, "env" | "cwd">,
  program: string,
  args: readonly string[],
  input = "",
): Promise<ProgramRun> {
  return new Promise((resolve) => {
    const options = { env, cwd, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
    const child = execFile(program, args, options, (error, stdout, stderr) =>
      resolve({ ok: !error, stdout, stderr: stderr || (error?.message ?? "") }),
    );
    // A program may end without reading its input; its status says how it went.
    child.stdin?.on("error", () => undefined).end(input);
  });
}
