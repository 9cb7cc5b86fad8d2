import { type ChildProcess, type ExecFileOptions, execFile } from "node:child_process";
import { killProcessTreeNow } from "../../base/process-tree.ts";

const MAX_OUTPUT_BYTES = 32 * 1024 * 1024;

export interface ProgramRun {
  /** Null when it could not be started. */
  readonly status: number | null;
  readonly output: string;
  readonly complaint: string;
}

const running = new Set<ChildProcess>();

const end = ({ pid }: ChildProcess) => pid !== undefined && killProcessTreeNow(pid);
// The caller may vanish, and nobody would read what they make.
process.on("exit", () => running.forEach(end));

/** Runs a program that ends, with all that it started, when its time is over or this process ends. Never rejects. */
export async function runProgram(
  program: string,
  args: readonly string[],
  { limitMs, ...options }: Pick<ExecFileOptions, "cwd" | "env"> & { readonly limitMs: number },
): Promise<ProgramRun> {
  return await new Promise((resolve) => {
    const limits = { maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
    const child = execFile(program, args, { ...options, ...limits }, (error, output, complaint) => {
      clearTimeout(timer);
      running.delete(child);
      const status = error ? (typeof error.code === "number" ? error.code : null) : 0;
      resolve({ status, output, complaint: complaint.trim() || (error?.message ?? "") });
    });
    const timer = setTimeout(() => end(child), limitMs);
    running.add(child);
  });
}
