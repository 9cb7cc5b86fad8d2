import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { CommandLaunch } from "../../shared/engine-plugins/index.ts";
import { type LooseRecord, recordOf } from "../../shared/values/index.ts";
import { discard, errorCode, OWNER_ONLY, readJsonFile, writeFileAtomic } from "../base/index.ts";
import type { JobLogs } from "./job-logs.ts";
import { discardLogMarks } from "./log-marks.ts";
import type { ProcessIdentity } from "./process-identity.ts";

/** What the launcher is to run. Its three records count only when they carry `launchNonce`. */
export interface LaunchSpec extends JobLogs {
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd: string;
  /** May hold keys, so the launcher takes it out of the file as soon as it has read it. */
  readonly env?: Readonly<Record<string, string>>;
  readonly shell: boolean | string;
  /** Where it answers as a server on this machine. */
  readonly address?: string;
  /** The way in which the host has allowed the command. */
  readonly launch?: CommandLaunch;
  readonly markerPath: string;
  readonly startMarkerPath: string;
  readonly heartbeatPath: string;
  readonly launchNonce: string;
  readonly claimPath: string;
}

export type StartMarker = ProcessIdentity & { readonly heartbeatPath: string };

export interface HeartbeatRecord {
  readonly version: 1;
  readonly launchNonce: string;
  readonly launcherPid: number;
  readonly observedAt: number;
}

export interface TerminalMarker {
  readonly version: 1;
  readonly launchNonce: string;
  readonly launcherPid: number;
  readonly workerPid: number | null;
  readonly exitCode: number | null;
  readonly signal: string | null;
  /** Why the command could not be started, or what has failed although it went on to its end. */
  readonly error: string | null;
  readonly completedAt: number;
}

export const jobsDirBeside = (dbPath: string): string => path.resolve(path.dirname(dbPath), "process-jobs");

/** Where earlier versions listed their jobs. */
export const legacyRegistryPath = (jobsDir: string): string => path.join(jobsDir, "jobs.json");

/** A job's id names its files, so it holds nothing that could lead out of their folder. */
export const sanitizeJobId = (id: string, maxLength = 120): string =>
  id.replace(/[^A-Za-z0-9_.-]/g, "_").slice(0, maxLength);

export type JobFiles = ReturnType<typeof jobFiles>;

export function jobFiles(jobsDir: string, jobId: string) {
  const named = (suffix: string) => path.resolve(jobsDir, sanitizeJobId(jobId) + suffix);
  return {
    stdoutPath: named(".stdout.log"),
    stderrPath: named(".stderr.log"),
    specPath: named(".launch.json"),
    startMarkerPath: named(".started.json"),
    heartbeatPath: named(".heartbeat.json"),
    markerPath: named(".terminal.json"),
    claimPath: named(".claim"),
  };
}

export function removeJobFiles(files: JobFiles): void {
  for (const file of Object.values(files)) discard(file);
  for (const log of [files.stdoutPath, files.stderrPath]) discardLogMarks(log);
}

export function writeJobRecord(
  filePath: string,
  record: LaunchSpec | StartMarker | HeartbeatRecord | TerminalMarker,
  { isExpendable = false } = {},
): void {
  writeFileAtomic(filePath, `${JSON.stringify(record)}\n`, { mode: OWNER_ONLY, isExpendable });
}

/** Null for one that is missing or damaged. */
export function readJobRecord(filePath: string): LooseRecord | null {
  const file = readJsonFile(filePath);
  return file.state === "ok" ? recordOf(file.value) : null;
}

/**
 * Decides once whether a command runs: the launcher claims "run" just before it starts the command, and whoever stops
 * waiting for the launcher claims "abandon". True when the decision holds.
 */
export function claimLaunch(claimPath: string, decision: "run" | "abandon"): boolean {
  try {
    writeFileSync(claimPath, decision, { flag: "wx", mode: OWNER_ONLY });
    return true;
  } catch (error) {
    // Without the jobs folder there is no launch either.
    if (errorCode(error) === "ENOENT") return decision === "abandon";
    if (errorCode(error) !== "EEXIST") throw error;
    // Only the first launcher runs the command.
    return decision === "abandon" && readFileSync(claimPath, "utf8") === decision;
  }
}

/** True when the command has not been started and now never will be. */
export function abandonLaunch({ claimPath, specPath }: JobFiles): boolean {
  const isAbandoned = claimLaunch(claimPath, "abandon");
  if (isAbandoned) discard(specPath);
  return isAbandoned;
}
