import { execFile, spawnSync } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import { promisify } from "node:util";
import { errorCode } from "./records.ts";

const POLL_MS = 25;
const AFTER_KILL_MS = 1000;
const run = promisify(execFile);
/** Id, parent and group of every process, one a line. */
const PROCESS_LIST = ["ps", ["-A", "-o", "pid=,ppid=,pgid="]] as const;

export interface KillTreeOptions {
  /** How long the processes may end by themselves after they were asked; 0 ends them at once. */
  graceMs?: number;
}

/**
 * Ends a child and everything that it started, also what got a process group of its own. A child that was spawned
 * with `detached: true` may have ended already: what is left of its group still ends. True when all are gone.
 */
export async function killProcessTree(
  pid: number,
  { graceMs = 2000 }: KillTreeOptions = {},
): Promise<boolean> {
  if (!isOwnableProcess(pid)) return false;
  if (process.platform === "win32") {
    killTreeOnWindows(pid);
    return await allEnd([pid], AFTER_KILL_MS);
  }
  const listing = await run(...PROCESS_LIST).then(
    ({ stdout }) => stdout,
    () => "",
  );
  const tree = treeTargets(pid, listing);
  if (graceMs > 0) {
    signalAll(tree, "SIGTERM");
    if (await allEnd(tree, graceMs)) return true;
  }
  signalAll(tree, "SIGKILL");
  return await allEnd(tree, AFTER_KILL_MS);
}

/** The same without a grace and without waiting, for a process that is itself about to end. */
export function killProcessTreeNow(pid: number): void {
  if (!isOwnableProcess(pid)) return;
  if (process.platform === "win32") killTreeOnWindows(pid);
  else signalAll(treeTargets(pid, spawnSync(...PROCESS_LIST, { encoding: "utf8" }).stdout ?? ""), "SIGKILL");
}

/** The negated ids 0 and 1 would name our own group and every process of the user. */
function isOwnableProcess(pid: number): boolean {
  return Number.isSafeInteger(pid) && pid > 1 && pid !== process.pid;
}

function killTreeOnWindows(pid: number): void {
  spawnSync("taskkill", ["/pid", String(pid), "/T", "/F"], { stdio: "ignore", windowsHide: true });
}

/**
 * What to signal: a negated id names a whole group. A process that stayed in our own group is named alone.
 */
function treeTargets(root: number, listing: string): number[] {
  const children = new Map<number, number[]>();
  const groups = new Map<number, number>();
  for (const line of listing.split("\n")) {
    const [pid = 0, parent = 0, group = 0] = line.trim().split(/\s+/).map(Number);
    groups.set(pid, group);
    children.set(parent, [...(children.get(parent) ?? []), pid]);
  }
  // One that has ended, or wasn't listed, may still have its group.
  if (!groups.has(root)) return [-root, root];
  const tree = [root];
  for (const pid of tree) tree.push(...(children.get(pid) ?? []));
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
function signalAll(targets: readonly number[], signal: NodeJS.Signals | 0): boolean {
  return targets.filter((target) => reaches(target, signal)).length > 0;
}

function reaches(target: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(target, signal);
  } catch (error) {
    // A group that holds only ended processes refuses signals on macOS.
    if (errorCode(error) !== "ESRCH" && errorCode(error) !== "EPERM") throw error;
    return false;
  }
}
