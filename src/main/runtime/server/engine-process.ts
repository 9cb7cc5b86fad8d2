import { type ChildProcessByStdio, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { createInterface } from "node:readline";
import type { Readable } from "node:stream";
import { ENGINE_MARK_VARIABLE } from "../../../shared/engine-plugins/index.ts";
import {
  discard,
  errorMessage,
  getLogger,
  killProcessTree,
  killProcessTreeNow,
  redactSecrets,
} from "../../base/index.ts";
import { cutOffMarkIn, recordServer } from "./leftovers.ts";
import { endOrphanedCommands } from "./orphaned-commands.ts";
import { parseListeningPort } from "./profile.ts";

const log = getLogger("opencode-shared-server");
const LOOPBACK = "127.0.0.1";
const LONGEST_LOG_LINE = 4000;

export type EngineChild = ChildProcessByStdio<null, Readable, Readable>;

export interface EngineLaunch {
  readonly command: string;
  readonly cwd: string;
  readonly env: Readonly<Record<string, string>>;
  /** Where it is written down that the engine runs. */
  readonly recordFolder: string;
  onErrorLine(line: string): void;
}

/** Every engine that may still have a process, each with the file that says so. */
const engines = new Map<number, Promise<string | null>>();
const endings = new Set<Promise<unknown>>();
/** The files as far as they are written, for the last step, which can't wait for them. */
const records = new Map<number, string>();

/** Starts an engine that leads a process group of its own, so that its tools can be ended with it. */
export function startEngineProcess({
  command,
  cwd,
  env,
  recordFolder,
  onErrorLine,
}: EngineLaunch): EngineChild {
  const args = ["serve", "--hostname", LOOPBACK, "--port", "0", "--print-logs", "--log-level", "ERROR"];
  const mark = randomUUID();
  const child = spawn(command, args, {
    cwd,
    env: { ...env, [ENGINE_MARK_VARIABLE]: mark },
    stdio: ["ignore", "pipe", "pipe"],
    detached: process.platform !== "win32",
    windowsHide: true,
  });
  endWithApplication(child, cutOffMarkIn(recordFolder));
  createInterface({ input: child.stderr }).on("line", (line) => {
    const text = redactSecrets(line.trim()).slice(0, LONGEST_LOG_LINE);
    if (text) log.warn("serve stderr: %s", text);
    onErrorLine(line);
  });
  child.once("exit", () => trackEnding(endOrphanedCommands(mark), "the commands of an engine"));
  if (child.pid) remember(child.pid, recordFolder, mark);
  return child;
}

/**
 * Ends the engine, with all that it started, once this process is gone. The plug-in `tool-gate` does that too, but the
 * engine loads it with its first folder only. The next run learns by `mark` when that was.
 */
function endWithApplication(engine: EngineChild, mark: string): void {
  if (process.platform === "win32" || !engine.pid) return;
  // The input ends when nobody holds its other end any more.
  const script = 'while read -r _; do :; done; kill -s KILL -- "-$1"; : > "$2"';
  const guard = spawn("/bin/sh", ["-c", script, "sh", String(engine.pid), mark], {
    env: {},
    stdio: ["pipe", "ignore", "ignore"],
    detached: true,
  });
  guard.on("error", (error) => log.warn("engine process %d is not guarded: %s", engine.pid, error.message));
  engine.once("exit", () => guard.kill("SIGKILL"));
}

/** The address on which the engine says that it listens. Reads its output on for as long as it lives. */
export function listeningAddress(
  child: EngineChild,
  timeoutMs: number,
): Promise<{ readonly host: string; readonly port: number }> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(
      () => reject(new Error("opencode serve did not report a listening port in time")),
      timeoutMs,
    );
    const settle = (decide: () => void) => {
      clearTimeout(timer);
      child.stdout.off("data", search).resume();
      decide();
    };
    let output = "";
    const search = (text: string) => {
      output += text;
      const address = parseListeningPort(output);
      if (address) settle(() => resolve(address));
    };
    child.stdout.setEncoding("utf8").on("data", search);
    child.once("error", (error) => settle(() => reject(error)));
    child.once("exit", (code) =>
      settle(() => reject(new Error(`opencode serve exited before listening (code ${code})`))),
    );
  });
}

/** Ends an engine with everything that it started; `force` is for one that no longer reacts. */
export function endEngineProcess(pid: number, { force = false } = {}): void {
  const ending = killProcessTree(pid, force ? { graceMs: 0 } : {}).then((ended) =>
    ended ? forget(pid) : log.error("engine process %d could not be ended", pid),
  );
  trackEnding(ending, `engine process ${pid}`);
}

function trackEnding(work: Promise<unknown>, what: string): void {
  const ending = work
    .catch((error) => log.error("ending %s: %s", what, errorMessage(error)))
    .finally(() => endings.delete(ending));
  endings.add(ending);
}

/** Completes when every engine that was told to end is gone. */
export async function enginesEnded(): Promise<void> {
  await Promise.all(endings);
}

function remember(pid: number, folder: string, mark: string): void {
  if (engines.size === 0) process.once("exit", endEnginesNow);
  const record = recordServer(folder, pid, mark).then(
    (file) => {
      records.set(pid, file);
      return file;
    },
    (error) => {
      log.warn("engine process %d is not written down: %s", pid, errorMessage(error));
      return null;
    },
  );
  engines.set(pid, record);
}

async function forget(pid: number): Promise<void> {
  const record = await engines.get(pid);
  if (record) discard(record);
  engines.delete(pid);
  records.delete(pid);
  if (engines.size === 0) process.off("exit", endEnginesNow);
}

/** The application's last step can't wait, and an engine that hangs would outlive it. */
function endEnginesNow(): void {
  for (const pid of engines.keys()) {
    killProcessTreeNow(pid);
    const record = records.get(pid);
    if (record) discard(record);
  }
}
