import { spawnSync } from "node:child_process";
import { setTimeout as pause } from "node:timers/promises";
import { errorCode } from "./records.ts";

const POLL_MS = 25;
const AFTER_KILL_MS = 1000;

export interface KillTreeOptions {
  /** How long the processes may end by themselves after they were asked; 0 ends them at once. */
  graceMs?: number;
}

/**
 * Ends a child and everything that it started. The child must have been spawned with `detached: true`, which
 * gives it a process group of its own; for another child only the child itself ends. True when all are gone.
 */
export async function killProcessTree(
  pid: number,
  { graceMs = 2000 }: KillTreeOptions = {},
): Promise<boolean> {
  if (!isOwnableProcess(pid)) return false;
  if (process.platform !== "win32" && graceMs > 0) {
    signalTree(pid, "SIGTERM");
    if (await treeEnds(pid, graceMs)) return true;
  }
  killProcessTreeNow(pid);
  return await treeEnds(pid, AFTER_KILL_MS);
}

/** The same without a grace and without waiting, for a process that is itself about to end. */
export function killProcessTreeNow(pid: number): void {
  if (!isOwnableProcess(pid)) return;
  if (process.platform === "win32") {
    spawnSync("taskkill", ["/pid", String(pid), "/T", "/F"], { stdio: "ignore", windowsHide: true });
    return;
  }
  signalTree(pid, "SIGKILL");
}

/** The negated ids 0 and 1 would name our own group and every process of the user. */
function isOwnableProcess(pid: number): boolean {
  return Number.isSafeInteger(pid) && pid > 1 && pid !== process.pid;
}

async function treeEnds(pid: number, withinMs: number): Promise<boolean> {
  const deadline = Date.now() + withinMs;
  while (signalTree(pid, 0)) {
    if (Date.now() >= deadline) return false;
    await pause(POLL_MS);
  }
  return true;
}

/** False when nobody is left to receive the signal. */
function signalTree(pid: number, signal: NodeJS.Signals | 0): boolean {
  const targets = process.platform === "win32" ? [pid] : [-pid, pid];
  return targets.some((target) => {
    try {
      process.kill(target, signal);
      return true;
    } catch (error) {
      // A group that holds only ended processes refuses signals on macOS.
      if (errorCode(error) !== "ESRCH" && errorCode(error) !== "EPERM") throw error;
      return false;
    }
  });
}
