import { text } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { errorText } from "./failure.ts";

export type Environment = Readonly<Record<string, string | undefined>>;

/** All that a command knows of its process, so that a test can run it in memory and with a clock of its own. */
export interface Terminal {
  /** The command's own file. */
  readonly script: string;
  readonly args: readonly string[];
  readonly env: Environment;
  readonly cwd: string;
  /** Standard input is a keyboard, on which nobody will type. */
  readonly isInteractive: boolean;
  /** All of standard input, trimmed. */
  readInput(): Promise<string>;
  /** To standard output, as it stands. */
  print(output: string): void;
  /** One line to standard error. */
  report(line: string): void;
  /** The process will end with this status, or with 1. */
  markFailed(status?: number): void;
  now(): number;
  pause(ms: number): Promise<void>;
  /** Aborted when whoever waits for the command has gone. Absent for a command that ends with its caller. */
  readonly callerGone?: AbortSignal;
}

export type Command = (terminal: Terminal) => Promise<void>;

/** Never calls `process.exit`, which would cut off output that a pipe has not taken yet. */
export function runAsProgram(command: Command, more: Pick<Terminal, "callerGone"> = {}): void {
  // The agent would read the warnings of Node.js and of libraries as part of the answer.
  process.removeAllListeners("warning");
  const terminal: Terminal = {
    script: process.argv[1] ?? "",
    args: process.argv.slice(2),
    env: process.env,
    cwd: process.cwd(),
    isInteractive: Boolean(process.stdin.isTTY),
    readInput: async () => (await text(process.stdin)).trim(),
    print: (output) => process.stdout.write(output),
    report: (line) => process.stderr.write(`${line}\n`),
    markFailed: (status = 1) => {
      process.exitCode = status;
    },
    now: Date.now,
    pause,
    ...more,
  };
  command(terminal).catch((error) => {
    terminal.report(errorText(error));
    terminal.markFailed();
  });
}

/** The first of the variables that holds anything, trimmed. */
export function setting(env: Environment, ...names: string[]): string {
  return names.map((name) => env[name]?.trim()).find(Boolean) ?? "";
}

/** An address to which a path can be appended. Empty when none of the variables is set. */
export function baseSetting(env: Environment, ...names: string[]): string {
  return setting(env, ...names).replace(/\/+$/, "");
}

/** Scripts have no Arabic texts. */
export function inLanguage({ env }: Pick<Terminal, "env">, english: string, chinese: string): string {
  return /^zh/i.test(env.TOVIX_LOCALE ?? "") ? chinese : english;
}
