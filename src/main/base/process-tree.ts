import { execFile, spawnSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { errorCode } from "./records.ts";

const POLL_MS = 25;
const AFTER_KILL_MS = 1000;
const run = promisify(execFile);
const PROCESS_LIST = ["ps", ["-A", "-o", "pid=,ppid=,pgid=,stat="]] as const;

interface ListedProcess {
  readonly pid: number;
  readonly parent: number;
  readonly group: number;
}

export interface KillTreeOptions {
  /** How long the processes may end by themselves after they were asked; 0 ends them at once. */
  graceMs?: number;
  /** With which they are asked. A name that the system does not know is thrown. */
  signal?: string;
  /** False leaves running what outlasts the grace. Windows cannot ask, and always forces. */
  force?: boolean;
}

/**
 * Ends a child and everything that it started, also what got a process group of its own. A child that was spawned
 * with `detached: true` may have ended already: what is left of its group still ends. True when all are gone.
 */
export async function killProcessTree(
  pid: number,
  { graceMs = 2000, signal = "SIGTERM", force = true }: KillTreeOptions = {},
): Promise<boolean> {
  if (!isOwnableProcess(pid)) return false;
  if (process.platform === "win32") {
    killTreeOnWindows(pid);
    return await allEnd([pid], AFTER_KILL_MS);
  }
  const tree = treeTargets(pid, await listProcesses());
  if (graceMs > 0) {
    signalAll(tree, signal);
    if (await allEnd(tree, graceMs)) return true;
  }
  if (force) {
    signalAll(tree, "SIGKILL");
    if (await allEnd(tree, AFTER_KILL_MS)) return true;
  }
  // An ended process whose parent has yet to take note of it still accepts signals; the listing knows better.
  const left = await listProcesses();
  return left.length > 0 && !left.some((one) => tree.includes(one.pid) || tree.includes(-one.group));
}

/** The same without a grace and without waiting, for a process that is itself about to end. */
export function killProcessTreeNow(pid: number): void {
  if (!isOwnableProcess(pid)) return;
  if (process.platform === "win32") killTreeOnWindows(pid);
  else {
    const processes =
      process.platform === "linux"
        ? processesOfLinux()
        : parseListing(spawnSync(...PROCESS_LIST, { encoding: "utf8" }).stdout ?? "");
    signalAll(treeTargets(pid, processes), "SIGKILL");
  }
}

/** Whether some process of this user has the id now. It need not be the one that had it before. */
export const isPidInUse = (pid: number): boolean => Number.isSafeInteger(pid) && pid > 0 && reaches(pid, 0);

/** On Linux: clock ticks from boot to the process's start. Throws when there is no such process. */
export const processStartTicks = (pid: number): string => statusFields(pid)[19] ?? "";

/** From the third field on: the program's name comes second, and may hold blanks and brackets. */
function statusFields(pid: number | string): string[] {
  const status = readFileSync(`/proc/${pid}/stat`, "utf8");
  return status.slice(status.lastIndexOf(")") + 2).split(" ");
}

/** Every process that runs, without `ps`, which small installations of Linux lack. */
export function processesOfLinux(): ListedProcess[] {
  return readdirSync("/proc").flatMap((name) => {
    if (!/^\d+$/.test(name)) return [];
    try {
      const [state, parent, group] = statusFields(name);
      return state === "Z" ? [] : [{ pid: Number(name), parent: Number(parent), group: Number(group) }];
    } catch {
      // It ended while the list was read.
      return [];
    }
  });
}

/** The negated ids 0 and 1 would name our own group and every process of the user. */
function isOwnableProcess(pid: number): boolean {
  return Number.isSafeInteger(pid) && pid > 1 && pid !== process.pid;
}

function killTreeOnWindows(pid: number): void {
  const args = ["/pid", String(pid), "/T", "/F"];
  const { error } = spawnSync("taskkill", args, { stdio: "ignore", windowsHide: true });
  if (error) reaches(pid, "SIGKILL");
}

/** Every process that runs; none when the system can't tell. */
async function listProcesses(): Promise<ListedProcess[]> {
  if (process.platform === "linux") return processesOfLinux();
  return await run(...PROCESS_LIST).then(
    ({ stdout }) => parseListing(stdout),
    () => [],
  );
}

function parseListing(text: string): ListedProcess[] {
  return text.split("\n").flatMap((line) => {
    const [pid, parent, group, state] = line.trim().split(/\s+/);
    const isRunning = state && !state.startsWith("Z");
    return isRunning ? [{ pid: Number(pid), parent: Number(parent), group: Number(group) }] : [];
  });
}

/** What to signal: a negated id names a whole group. A process that stayed in our own group is named alone. */
function treeTargets(root: number, processes: readonly ListedProcess[]): number[] {
  const groups = new Map(processes.map(({ pid, group }) => [pid, group]));
  // One that has ended, or wasn't listed, may still have its group.
  if (!groups.has(root)) return [-root, root];
  const tree = [root];
  for (const member of tree) {
    tree.push(...processes.filter(({ parent }) => parent === member).map(({ pid }) => pid));
  }
  const ownGroup = groups.get(process.pid);
  const targets = tree.map((pid) => {
    const group = groups.get(pid) ?? 0;
    return group > 1 && group !== ownGroup ? -group : pid;
  });
  return [...new Set(targets)];
}

async function allEnd(targets: readonly number[], withinMs: number): Promise<boolean> {
  const deadline = Date.now() + withinMs;
  while (signalAll(targets, 0)) {
    if (Date.now() >= deadline) return false;
    await pause(POLL_MS);
  }
  return true;
}

/** False when nobody is left to receive the signal. */
function signalAll(targets: readonly number[], signal: string | 0): boolean {
  return targets.filter((target) => reaches(target, signal)).length > 0;
}

function reaches(target: number, signal: string | 0): boolean {
  try {
    return process.kill(target, signal);
  } catch (error) {
    // A group that holds only ended processes refuses signals on macOS.
    if (errorCode(error) !== "ESRCH" && errorCode(error) !== "EPERM") throw error;
    return false;
  }
}
