import { rmSync, statSync } from "node:fs";
import { mkdir, rm, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { fieldsOf } from "../../shared/values/index.ts";

const RENEWAL_MS = 2000;
/** Its holder renews a lock's time, so one that is older was left by a run that was killed. */
const ABANDONED_MS = 20_000;

/** Runs `work` when no other process holds the lock file. `wait` is called before each further try, first with 0. */
export async function whileLocked<Result>(
  lock: string,
  wait: (tries: number) => Promise<unknown>,
  work: () => Promise<Result>,
): Promise<Result> {
  await mkdir(path.dirname(lock), { recursive: true });
  for (let tries = 0; !(await take(lock)); tries += 1) await wait(tries);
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
  // At one go, or it could be the next holder's lock that is removed.
  const held = statSync(lock, { throwIfNoEntry: false });
  if (held && Math.abs(Date.now() - held.mtimeMs) > ABANDONED_MS) rmSync(lock, { force: true });
  return false;
}
