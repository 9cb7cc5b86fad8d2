import { existsSync, mkdirSync, renameSync, rmSync } from "node:fs";
import { rename, rm } from "node:fs/promises";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { errorCode, errorMessage } from "./records.ts";

/**
 * Virus scanners, search indexers and programs that are still ending hold fresh files for a moment. These
 * errors pass by themselves; every other one is permanent.
 */
export const TRANSIENT_FS_CODES: ReadonlySet<string> = new Set(["EPERM", "EBUSY", "EACCES", "ENOTEMPTY"]);

const FOLDER_PAUSE_MS = 300;
const FILE_PAUSE_MS = 60;

function mayPass(error: unknown, attempt: number, tries: number): boolean {
  return attempt < tries && TRANSIENT_FS_CODES.has(errorCode(error));
}

function sleepSync(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}

function retrySync(tries: number, pauseMs: number, operation: () => void): void {
  for (let attempt = 1; ; attempt += 1) {
    try {
      operation();
      return;
    } catch (error) {
      if (!mayPass(error, attempt, tries)) throw error;
      sleepSync(pauseMs * attempt);
    }
  }
}

/** Waits on timers between its tries; the paths must be left alone until it is done. */
export async function renameWithRetry(from: string, to: string, tries = 6): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      await rename(from, to);
      return;
    } catch (error) {
      if (!mayPass(error, attempt, tries)) throw error;
      await pause(FOLDER_PAUSE_MS * attempt);
    }
  }
}

/** Removes a folder tree. Blocks the thread between its tries; a missing folder is no error. */
export function rmDirWithRetry(folder: string, tries = 4): void {
  retrySync(tries, FOLDER_PAUSE_MS, () => rmSync(folder, { recursive: true, force: true }));
}

/** Moves a finished temporary file onto its target, or throws the last error. Blocks between its tries. */
export function moveIntoPlaceSync(temporary: string, target: string, tries = 4): void {
  retrySync(tries, FILE_PAUSE_MS, () => renameSync(temporary, target));
}

/**
 * The same for callers on a timer, which must survive a hiccup of the file system: when it gives up, the
 * temporary file is dropped, the target stays as it was and the answer is false.
 */
export function renameSyncWithRetry(from: string, to: string, tries = 4): boolean {
  try {
    moveIntoPlaceSync(from, to, tries);
    return true;
  } catch (error) {
    console.warn(`[fs-transient-retry] rename skipped (${from} → ${to}): ${errorMessage(error)}`);
    discard(from);
    return false;
  }
}

/** Deletes a temporary file; a leftover is harmless. */
export function discard(temporary: string): void {
  try {
    rmSync(temporary, { force: true });
  } catch {
    // Nothing reads it, and its name says that it is temporary.
  }
}

/** Puts a staged folder in the target's place, and the former target back when that fails. */
export async function replacePackDirectory(staged: string, target: string): Promise<void> {
  const parent = path.dirname(target);
  const backup = path.join(parent, `.${path.basename(target)}-${Date.now()}.previous`);
  mkdirSync(parent, { recursive: true });
  await rm(backup, { recursive: true, force: true });

  const hadTarget = existsSync(target);
  if (hadTarget) await renameWithRetry(target, backup);
  try {
    await renameWithRetry(staged, target);
  } catch (error) {
    if (hadTarget && existsSync(backup) && !existsSync(target)) await bestEffort(rename(backup, target));
    throw error;
  }
  if (hadTarget) await bestEffort(rm(backup, { recursive: true, force: true }));
}

/** For steps whose failure leaves nothing worse behind than the error that is already on its way. */
async function bestEffort(step: Promise<void>): Promise<void> {
  await step.catch(() => undefined);
}
