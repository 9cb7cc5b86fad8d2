/*
 * Checks what a caller wants to start, starts processes that outlive this one, and stops them with
 * all their children. `readJobCommand` turns the input into a command and an id without starting
 * anything, `spawnDetached` runs a program with its output going to the log files, and
 * `stopPidTree` ends a process tree. Expected failures of reading and stopping come back as error
 * codes, not as exceptions.
 */
import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { closeSync, mkdirSync, openSync, statSync } from "node:fs";
import path from "node:path";
import type { CommandLaunch } from "../../../shared/engine-plugins/index.ts";
import { parseJson, recordOf } from "../../../shared/values/index.ts";
import { errorMessage, killProcessTree, OWNER_ONLY } from "../../base/index.ts";
import { type JobLogs, type LaunchSpec, sanitizeJobId } from "../../process-jobs/index.ts";
import { addressOf, parseHealthCheck } from "./health.ts";
import type { StartInput, StopInput } from "./inputs.ts";

const DEFAULT_STOP_TIMEOUT_MS = 5000;

export type JobCommand = Pick<
  LaunchSpec,
  "command" | "args" | "cwd" | "env" | "shell" | "launch" | "address"
>;

type CommandReading =
  | { readonly ok: true; readonly id: string; readonly run: JobCommand }
  | { readonly ok: false; readonly error: string; readonly cwd?: string; readonly message?: string };

/** A bare command line runs through the system's shell, a program with arguments without one. */
export function readJobCommand(input: StartInput): CommandReading {
  const { args = [], env = {}, shell = args.length === 0 } = input;
  const command = input.command.trim();
  if (!command) return { ok: false, error: "COMMAND_REQUIRED" };
  // Without a `cwd` this gives the working directory of this process.
  const cwd = path.resolve(input.cwd ?? "");
  try {
    if (!statSync(cwd).isDirectory()) return { ok: false, error: "CWD_NOT_DIRECTORY", cwd };
  } catch (error) {
    // A path that does not exist ends here, since `statSync` throws; a path to a file gets
    // CWD_NOT_DIRECTORY above.
    return { ok: false, error: "CWD_UNAVAILABLE", cwd, message: errorMessage(error) };
  }
  // An empty id counts as none and gets a random one.
  const id = sanitizeJobId(input.jobId || `job_${randomUUID()}`);
  const launch = recordOf(parseJson(input.launch)) as CommandLaunch | null;
  const address = addressOf(parseHealthCheck(input.healthcheck));
  // `launch` and `address` are left out when there is none, so the keys are absent and not null.
  const run = { command, args, cwd, env, shell, ...(launch && { launch }), ...(address && { address }) };
  return { ok: true, id, run };
}

/** Starts a process in a group of its own that appends to the two logs. This process does not wait for it. */
export function spawnDetached(
  program: string,
  args: readonly string[],
  { stdoutPath, stderrPath }: JobLogs,
  options: Pick<SpawnOptions, "cwd" | "env" | "shell">,
): ChildProcess {
  // Filled one by one, so that the first log is closed even if opening the second fails.
  const logs: number[] = [];
  try {
    // The order matters: the first descriptor becomes the child's standard output, the second its
    // standard error.
    for (const file of [stdoutPath, stderrPath]) {
      mkdirSync(path.dirname(file), { recursive: true });
      logs.push(openSync(file, "a", OWNER_ONLY));
    }
    // A program that cannot be started is mostly reported by the child's "error" event and not
    // thrown here, so the caller has to listen for it.
    const child = spawn(program, args, {
      ...options,
      detached: true,
      stdio: ["ignore", ...logs],
      windowsHide: true,
    });
    // Else the running child would keep this process's event loop alive.
    child.unref();
    return child;
  } finally {
    // The child has its own copies of the descriptors, so closing these does not cut off its logs.
    for (const descriptor of logs) closeSync(descriptor);
  }
}

type Stopped =
  | { readonly ok: true; readonly signal: string }
  | { readonly ok: false; readonly error: "STOP_TIMEOUT"; readonly alive: true }
  | { readonly ok: false; readonly error: "STOP_FAILED"; readonly message: string };

/** Succeeds once the process and all that it started are gone. The caller has checked that `pid` is still the job's. */
export async function stopPidTree(pid: number, input: StopInput): Promise<Stopped> {
  const { timeoutMs: graceMs = DEFAULT_STOP_TIMEOUT_MS, force = true } = input;
  const signal = input.signal || "SIGTERM";
  try {
    // False means that something still lived after the grace period, which is told apart from a
    // signal that could not be sent.
    const isGone = await killProcessTree(pid, { signal, graceMs, force });
    return isGone ? { ok: true, signal } : { ok: false, error: "STOP_TIMEOUT", alive: true };
  } catch (error) {
    return { ok: false, error: "STOP_FAILED", message: errorMessage(error) };
  }
}
