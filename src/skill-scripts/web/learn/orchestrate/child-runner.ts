import { spawn } from "node:child_process";
import { once } from "node:events";
import { errorText, type Terminal } from "../../../base/index.ts";
import { reportProgress } from "../common/progress.ts";
import type { CommandLine } from "./phase-commands.ts";

/** `status` is null for a child that a signal ended. */
export type ChildOutcome =
  | { readonly ok: true }
  | { readonly ok: false; readonly error: string }
  | { readonly ok: false; readonly status: number | null };

export type RunChild = (phase: string, command: CommandLine) => Promise<ChildOutcome>;

export const failureText = (outcome: ChildOutcome & { ok: false }) =>
  "error" in outcome ? outcome.error : `exit ${outcome.status}`;

/** A scan prints megabytes that stand in its file too, and that would bury the summary in the agent's tool output. */
const printsScan = (command: CommandLine) => command.includes("--har-path");

async function startAndWait(command: CommandLine, { cwd, env }: Terminal): Promise<ChildOutcome> {
  const [program = "", ...args] = command;
  const stdout = printsScan(command) ? "ignore" : "inherit";
  try {
    const [status] = await once(
      spawn(program, args, { cwd, env, stdio: ["ignore", stdout, "inherit"], windowsHide: true }),
      "exit",
    );
    return status === 0 ? { ok: true } : { ok: false, status };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

export function childRunner(terminal: Terminal): RunChild {
  return async (phase, command) => {
    const emit = (status: string, detail: string) =>
      reportProgress(terminal, { phase, status, detail, at: new Date(terminal.now()).toISOString() });
    emit("started", command.slice(0, 3).join(" "));
    const outcome = await startAndWait(command, terminal);
    if (outcome.ok) emit("completed", "");
    else emit("failed", failureText(outcome));
    return outcome;
  };
}
