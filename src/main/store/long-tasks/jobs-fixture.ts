/*
 * Sets up a real job store for tests, with shortcuts that create a job or carry it through to its
 * end.
 */
import path from "node:path";
import { onTestFinished } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import {
  fenceOf,
  type JobOutcome,
  type JobResult,
  type LongTaskJob,
  LongTaskStore,
  type NewJob,
} from "./index.ts";

export const SCOPE = { ownerScope: "device", sessionId: "chat", projectId: "desk", turnId: "turn-1" };

export function jobIn(result: JobResult): LongTaskJob {
  if (!result.ok) throw new Error(result.error);
  return result.job;
}

/** A store in a folder of its own, with a clock that the test moves. Both go when the test ends. */
export function openJobBench() {
  const folder = folderForTest();
  const dbPath = path.join(folder, "long-tasks.db");
  // Time stands still until the test changes ms, so a lease runs out only when the test wants it
  // to.
  const clock = { ms: Date.now() };
  const now = () => clock.ms;
  const store = new LongTaskStore({ filePath: dbPath, now });
  onTestFinished(() => {
    store.close();
  });
  // The id doubles as the idempotency key, so a second call with the same id returns the first job
  // unless the key is overridden.
  const create = (id: string, more: Partial<NewJob> = {}) =>
    store.jobs.createJob({ scope: SCOPE, id, idempotencyKey: id, command: "work", cwd: folder, ...more });
  // The job is claimed first because markTerminal needs the fence of its lease.
  const finish = (id: string, outcome: JobOutcome, more: Partial<NewJob> = {}) => {
    const job = jobIn(store.jobs.claimLease(create(id, more), id, { holder: "test" }));
    return jobIn(store.jobs.markTerminal(job, id, { ...fenceOf(job), ...outcome }));
  };
  return { folder, dbPath, jobsDir: path.join(folder, "process-jobs"), clock, now, store, create, finish };
}
