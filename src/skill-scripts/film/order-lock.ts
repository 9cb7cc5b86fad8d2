import { mkdir, rm, stat, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { fieldsOf } from "../../shared/values/index.ts";
import type { Terminal } from "../base/index.ts";

const PAUSE_MS = 500;
const RENEWAL_MS = 2000;
/** Its holder renews a lock's time, so one that is older was left by a run that was killed. */
const ABANDONED_MS = 20_000;

/** Runs `work` when no other process holds the lock file. `onWait` is called once, when one does. */
export async function whileLocked<Result>(
  terminal: Terminal,
  lock: string,
  onWait: () => void,
  work: () => Promise<Result>,
): Promise<Result> {
  await mkdir(path.dirname(lock), { recursive: true });
  for (let tries = 0; !(await take(lock)); tries += 1) {
    if (tries === 0) onWait();
    await terminal.pause(PAUSE_MS);
  }
  // A renewal that fails is made up for by the next.
  const renewal = setInterval(() => utimes(lock, new Date(), new Date()).catch(() => undefined), RENEWAL_MS);
  try {
    return await work();
  } finally {
    clearInterval(renewal);
    await rm(lock, { force: true });
  }
}

async function take(lock: string): Promise<boolean> {
  try {
    await writeFile(lock, "", { flag: "wx" });
    return true;
  } catch (error) {
    if (fieldsOf(error).code !== "EEXIST") throw error;
  }
  const held = await stat(lock).catch(() => null);
  if (held && Math.abs(Date.now() - held.mtimeMs) > ABANDONED_MS) await rm(lock, { force: true });
  return false;
}
