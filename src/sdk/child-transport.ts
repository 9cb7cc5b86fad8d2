/*
 * Turns one run input into one child process and its stdout lines into a stream of events. The
 * input is checked before the spawn, and the child is registered under its ids while its events
 * are read, which is how a cancel finds it. The generator ends normally only on the success code;
 * a failed start or another code is thrown after the last event. However reading ends, the cleanup
 * stops a child that is still running.
 */
import { type ChildProcessByStdio, spawn, spawnSync } from "node:child_process";
import { statSync } from "node:fs";
import { createInterface } from "node:readline";
import type { Readable } from "node:stream";
import { fileURLToPath } from "node:url";
import { EXIT_CODES } from "../shared/control/index.ts";
import { SdkError } from "./errors.ts";
import { decodeRuntimeEventLine } from "./events.ts";
import { argumentsOf, PERMISSION_MODE_VARIABLE } from "./headless/command-line.ts";
import { checkRunInput, idsOf, RunsById } from "./run-input.ts";
import type { BuiltInTransport, SdkOptions, SdkRunInput, SdkRuntimeEvent } from "./types.ts";

const RUNNER_FROM_HERE = "../../scripts/tovix-headless.mjs";
const STDERR_TAIL = 8_000;
const GRACE_MS = 5_000;
const IS_WINDOWS = process.platform === "win32";

type Child = ChildProcessByStdio<null, Readable, Readable>;

/** Runs each turn through the headless runner, which needs no window and takes every kind of limit. */
export function createChildProcessTransport(options: SdkOptions = {}): BuiltInTransport {
  const runs = new RunsById<Child>();

  async function* run(given: SdkRunInput): AsyncGenerator<SdkRuntimeEvent, void> {
    const input = checkRunInput(given);
    // A program that cannot be started there would be reported as missing itself.
    if (!statSync(input.workspace, { throwIfNoEntry: false })?.isDirectory())
      throw new SdkError("INVALID_WORKDIR", `no folder ${input.workspace}`);
    const script = options.cliPath || fileURLToPath(new URL(RUNNER_FROM_HERE, import.meta.url));
    const mode = input.permissionMode && { [PERMISSION_MODE_VARIABLE]: input.permissionMode };
    // Later spreads win: the permission mode overrides the run's variables, which override those
    // of the options and of this process.
    const env = { ...process.env, ...options.env, ...input.env, ...mode };
    const child = start(options.command || process.execPath, [script, ...argumentsOf(input)], {
      env,
      cwd: input.workspace,
    });
    try {
      yield* runs.during(child, [...idsOf(input), child.pid], readEvents(child));
    } finally {
      stopIfRunning(child);
    }
  }

  return {
    run,
    // An unknown id answers false. Only the interrupt is sent here, with no forced kill to follow.
    cancel: (id) => runs.find(id)?.kill("SIGINT") ?? false,
    steer: () => false,
    checkpoint: () => Promise.reject(new SdkError("TOVIX_SDK_CHECKPOINT_REQUIRES_DESKTOP_RUNTIME")),
  };
}

function start(program: string, args: string[], place: { cwd: string; env: NodeJS.ProcessEnv }): Child {
  try {
    return spawn(program, args, {
      ...place,
      stdio: ["ignore", "pipe", "pipe"],
      windowsHide: true,
      // A process group of its own, by which all that it started can be ended.
      detached: !IS_WINDOWS,
    });
  } catch (error) {
    // The prompt is an argument, and Linux takes 128 KiB in one.
    if (!(error instanceof Error && /E2BIG|ENAMETOOLONG/.test(error.message))) throw error;
    const advice = "put the text into a file of the workspace, and name the file in the prompt";
    throw new SdkError("TOVIX_SDK_PROMPT_TOO_LONG", advice);
  }
}

async function* readEvents(child: Child): AsyncGenerator<SdkRuntimeEvent, void> {
  let errorTail = "";
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    // Keeps the newest text: with 7,990 characters held, 20 more push out the oldest 10.
    errorTail = (errorTail + text).slice(-STDERR_TAIL);
  });
  // Listens before stdout is read, since a failed start may be reported meanwhile. The first
  // resolve counts, so a close after an error changes nothing.
  const ended = new Promise<number | Error>((resolve) => {
    child.on("error", resolve);
    child.on("close", (code, signal) =>
      resolve(signal ? EXIT_CODES.CANCELLED : (code ?? EXIT_CODES.TASK_FAILED)),
    );
  });
  let cursor = 0;
  for await (const line of createInterface({ input: child.stdout, crlfDelay: Number.POSITIVE_INFINITY })) {
    if (!line.trim()) continue;
    const event = decodeRuntimeEventLine(line);
    // Keeps cursors strictly rising: 5, 5, 0, 9 become 5, 6, 7, 9.
    cursor = Math.max(cursor + 1, event.cursor);
    yield { ...event, cursor };
  }
  // Close comes after both pipes have ended, so the error tail is complete by now.
  const exitCode = await ended;
  if (exitCode instanceof Error) throw exitCode;
  if (exitCode !== EXIT_CODES.SUCCESS)
    throw new SdkError("TOVIX_SDK_RUN_FAILED", errorTail.trim() || `exit ${exitCode}`, { exitCode });
}

/** A caller who stops reading must not leave a turn at work that nobody can stop any more. */
function stopIfRunning(child: Child): void {
  const { pid } = child;
  if (!pid || child.exitCode !== null || child.signalCode !== null) return;
  // Leaving the line loop early pauses stdout; undrained, a full pipe could block the child before
  // it handles the interrupt.
  child.stdout.resume();
  child.kill("SIGINT");
  const timer = setTimeout(() => {
    // The negative pid addresses the whole group, which exists because the child was spawned
    // detached.
    if (IS_WINDOWS) spawnSync("taskkill", ["/pid", String(pid), "/T", "/F"], { windowsHide: true });
    else process.kill(-pid, "SIGKILL");
  }, GRACE_MS);
  child.once("exit", () => clearTimeout(timer));
}
