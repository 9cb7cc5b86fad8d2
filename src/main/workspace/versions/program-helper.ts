import { type ChildProcess, fork } from "node:child_process";
import type { ProgramEnd, ProgramRun, RunProgram } from "./run-program.ts";

interface Helper {
  readonly child: ChildProcess;
  /** By the ids of their runs. */
  readonly waiting: Map<number, (end: ProgramEnd) => void>;
}

/**
 * Has a small process start the programs. Linux begins each start with a copy of the starting process's page tables, and
 * that process then waits at its first write to every page: for the main process, the git commands of one turn cost more
 * than the rest of the turn.
 */
export class ProgramHelper {
  /** The built `run-helper.ts`. */
  readonly #file: string;
  #helper: Helper | undefined;
  #runs = 0;

  constructor(file: string) {
    this.#file = file;
  }

  /** When the helper ends, its runs have failed, and the next one gets a new helper. */
  readonly run: RunProgram = (run: ProgramRun) =>
    new Promise((resolve) => {
      this.#helper ??= this.#start();
      const { child, waiting } = this.#helper;
      this.#runs += 1;
      waiting.set(this.#runs, resolve);
      // This process stays for an answer, and for nothing else of the helper.
      child.channel?.ref();
      child.send({ id: this.#runs, run }, (error) => error && this.#end(child, error.message));
    });

  #start(): Helper {
    const waiting: Helper["waiting"] = new Map();
    const child = fork(this.#file, [], {
      env: {},
      execArgv: [],
      stdio: ["ignore", "ignore", "ignore", "ipc"],
      serialization: "advanced",
    });
    child.unref();
    child.on("message", ({ id, end }: { id: number; end: ProgramEnd }) => {
      waiting.get(id)?.(end);
      waiting.delete(id);
      if (waiting.size === 0) child.channel?.unref();
    });
    child.on("error", (error) => this.#end(child, error.message));
    child.on("exit", (code, signal) => this.#end(child, `The helper process ended with ${signal ?? code}.`));
    return { child, waiting };
  }

  #end(child: ChildProcess, failure: string): void {
    const helper = this.#helper;
    if (helper?.child !== child) return;
    this.#helper = undefined;
    for (const resolve of helper.waiting.values()) resolve({ output: "", said: "", failure });
  }
}
