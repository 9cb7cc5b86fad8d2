/*
 * Starts a job's command through a launcher process of its own. launchJob writes a spec file,
 * spawns the launcher and waits for its claim file; then abandonLaunch decides whether the launch
 * can still be withdrawn. If it can't, attach enters the launcher in the store, and ends it where
 * that fails.
 */
import { randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { errorMessage, getLogger, killProcessTree } from "../../../base/index.ts";
import { PROJECT_ROOT } from "../../../config/index.ts";
import {
  abandonLaunch,
  attachLauncher,
  type JobFiles,
  type JobWatch,
  jobEnvironment,
  jobFiles,
  matchesProcessIdentity,
  readJobRecord,
  reconcileJob,
  removeJobFiles,
  writeJobRecord,
} from "../../../process-jobs/index.ts";
import type { JobResult, LongTaskJob } from "../../../store/index.ts";
import { type JobCommand, spawnDetached } from "../processes.ts";

export interface LaunchOptions {
  readonly bootstrapScript?: string;
  readonly launchTimeoutMs?: number;
}

const BOOTSTRAP_SCRIPT = path.join(PROJECT_ROOT, "dist", "job-launcher", "worker-bootstrap.js");
const POLL_MS = 10;

const log = getLogger("process-jobs");

/** Starts the command of a job whose lease the caller holds. After a refusal the command does not run, now or later. */
export async function launchJob(
  watch: JobWatch,
  job: LongTaskJob,
  run: JobCommand,
  { bootstrapScript = BOOTSTRAP_SCRIPT, launchTimeoutMs = 5000 }: LaunchOptions,
): Promise<JobResult | { readonly ok: false; readonly error: "PROCESS_IDENTITY_UNAVAILABLE" }> {
  const files = jobFiles(watch.jobsDir, job.id);
  const { specPath, ...paths } = files;
  const launchNonce = randomBytes(24).toString("base64url");
  // An earlier job may have had this id.
  removeJobFiles(files);
  // The spec must be complete before the spawn, since the launcher gets only its path. The nonce
  // goes into both the spec and the environment.
  writeJobRecord(specPath, { ...run, ...paths, launchNonce });
  const env = jobEnvironment({ TOVIX_LONG_TASK_LAUNCH_NONCE: launchNonce });
  // Without a listener, a failed spawn would throw in this process. Here it is only logged, and
  // the loop below runs into its deadline.
  spawnDetached(process.execPath, [bootstrapScript, specPath], files, { cwd: run.cwd, env }).on(
    "error",
    (error) => log.warn("no launcher for %s: %s", job.id, errorMessage(error)),
  );

  const deadline = Date.now() + launchTimeoutMs;
  while (!existsSync(paths.claimPath) && Date.now() < deadline) await pause(POLL_MS);
  // The deadline alone proves nothing, for a claim may appear just after the last look.
  if (!abandonLaunch(files)) return await attach(watch, job, files);
  reconcileJob(watch, job);
  return { ok: false, error: "PROCESS_IDENTITY_UNAVAILABLE" };
}

async function attach({ store }: JobWatch, job: LongTaskJob, files: JobFiles): Promise<JobResult> {
  const attached = attachLauncher(store, job, files);
  if (attached.ok) return attached;
  // Whoever took the lease over has found the launcher too.
  const current = store.jobs.getJob(job, job.id);
  if (current?.pid) return { ok: true, job: current };
  const launcher = readJobRecord(files.startMarkerPath) ?? {};
  // The recorded pid may meanwhile belong to another process, so the identity is compared before
  // anything is killed.
  if (matchesProcessIdentity(launcher)) await killProcessTree(Number(launcher.pid), { graceMs: 0 });
  return attached;
}
