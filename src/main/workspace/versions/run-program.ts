import { execFile } from "node:child_process";
import { errorMessage } from "../../../shared/values/index.ts";

export interface ProgramRun {
  readonly executable: string;
  readonly command: readonly string[];
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly timeout: number;
  readonly cwd?: string;
  readonly input?: string;
  /** Of what it writes: UTF-8, or one character for each byte. */
  readonly encoding?: BufferEncoding | undefined;
}

export interface ProgramEnd {
  readonly output: string;
  /** What it wrote to its error output. */
  readonly said: string;
  /** Why it failed; empty when it did not. */
  readonly failure: string;
}

export type RunProgram = (run: ProgramRun) => Promise<ProgramEnd>;

export const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

/** Never rejects. */
export const runProgram: RunProgram = async ({
  executable,
  command,
  input = "",
  encoding = "utf8",
  ...options
}) => {
  try {
    return await new Promise((resolve) => {
      const limits = { ...options, encoding, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
      const child = execFile(executable, command, limits, (error, output, said) =>
        resolve({ output, said, failure: error ? errorMessage(error) || "failed" : "" }),
      );
      // A command that ends before it has read its input says why in its own status.
      child.stdin?.on("error", () => undefined).end(input);
    });
  } catch (error) {
    return { output: "", said: "", failure: errorMessage(error) };
  }
};
