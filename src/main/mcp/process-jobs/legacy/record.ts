/*
 * Turns loosely stored job entries into typed records and works out what an answer says of them.
 * An entry first passes through `legacyRecordOf`; `observed` then refreshes its status and files
 * from the process and the logs, and the last two functions shape the result for an answer. Each
 * step returns a new object and leaves the record it was given as it was. Nothing here writes to
 * the registry, so a caller that wants a fresh status kept has to store it.
 */
import { statSync } from "node:fs";
import { generatedMediaPaths } from "../../../../shared/generated-media/index.ts";
import {
  firstText,
  type LooseRecord,
  listOf,
  numberOf,
  recordOf,
  type Stored,
  textOf,
} from "../../../../shared/values/index.ts";
import { isPidInUse } from "../../../base/index.ts";
import {
  type JobLogs,
  latestProgressIn,
  logTails,
  matchesProcessIdentity,
  type ProcessIdentity,
} from "../../../process-jobs/index.ts";
import { MAX_OUTPUT_FILES } from "../../../store/index.ts";
import type { HealthCheck, HealthResult } from "../health.ts";

export interface LegacyJobRecord extends JobLogs {
  readonly jobId: string;
  readonly pid: number | null;
  /** "running", "exited", "failed", "stopped", or "unknown" for a record that does not say. */
  readonly status: string;
  readonly command: string;
  readonly args: readonly string[];
  readonly cwd: string;
  readonly outputFiles: readonly string[];
  readonly startedAt: string;
  readonly updatedAt: string;
  readonly exitCode: number | null;
  readonly signal: string | null;
  readonly healthcheck: HealthCheck | null;
  readonly health: Stored<HealthResult> | null;
  readonly error: string | null;
  /** Null in the records of earlier versions, and where the system does not describe processes. */
  readonly processIdentity: Stored<ProcessIdentity> | null;
}

/**
 * A record with one of these keeps its status, whatever its pid shows now. "running" and "unknown"
 * are judged anew.
 */
const FINAL_STATUSES = ["stopped", "exited", "failed"];

export const isoNow = (): string => new Date().toISOString();

/**
 * The id is the one passed in; a `jobId` inside the stored entry is ignored. An empty `signal` or
 * `error` becomes null.
 */
export function legacyRecordOf(jobId: string, stored: LooseRecord): LegacyJobRecord {
  return {
    jobId,
    pid: numberOf(stored.pid),
    status: firstText(stored.status, "unknown"),
    command: textOf(stored.command),
    args: listOf(stored.args).map(String),
    cwd: textOf(stored.cwd),
    stdoutPath: textOf(stored.stdoutPath),
    stderrPath: textOf(stored.stderrPath),
    outputFiles: safeOutputFiles(listOf(stored.outputFiles)),
    startedAt: textOf(stored.startedAt),
    updatedAt: textOf(stored.updatedAt),
    exitCode: numberOf(stored.exitCode),
    signal: textOf(stored.signal) || null,
    healthcheck: recordOf(stored.healthcheck),
    health: recordOf(stored.health),
    error: textOf(stored.error) || null,
    processIdentity: recordOf(stored.processIdentity),
  };
}

/**
 * The system can give the pid of an ended job to another process, so a stored identity has to
 * match too. Without one, a pid in use is enough.
 */
export function isRunning({ pid, processIdentity }: LegacyJobRecord): boolean {
  return pid !== null && isPidInUse(pid) && (!processIdentity || matchesProcessIdentity(processIdentity));
}

/** The record with what its process and its logs tell now. */
export function observed(record: LegacyJobRecord): LegacyJobRecord {
  const announced = logTails(record).flatMap((tail) => generatedMediaPaths(tail));
  // Files already on record come first, so at the limit it is the newly announced ones that drop
  // out.
  const outputFiles = safeOutputFiles([...record.outputFiles, ...announced]);
  if (record.pid === null || FINAL_STATUSES.includes(record.status)) return { ...record, outputFiles };
  // `exitCode` stays as stored even when the process is found gone. `updatedAt` moves with each
  // look, also when the status is the same.
  return { ...record, outputFiles, status: isRunning(record) ? "running" : "exited", updatedAt: isoNow() };
}

/**
 * Trimming comes before the set and the limit after the filter, so variants in spacing count once
 * and blanks take up no place: ["a.png ", "a.png", null] gives ["a.png"].
 */
function safeOutputFiles(files: readonly unknown[]): string[] {
  return [...new Set(files.map((file) => String(file ?? "").trim()))]
    .filter(Boolean)
    .slice(0, MAX_OUTPUT_FILES);
}

/** How an answer describes a job of the registry. */
export function compactJob(record: LegacyJobRecord) {
  const { healthcheck: _check, processIdentity: _identity, ...shown } = record;
  // A write to a log counts as a sign of life. A log that does not exist gives undefined and is
  // filtered out below.
  const logTimes = [record.stdoutPath, record.stderrPath].map((file) =>
    statSync(file, { throwIfNoEntry: false })?.mtime.toISOString(),
  );
  // Sorting as text finds the latest time because ISO times in UTC have a fixed width: of 10:00,
  // 10:05 and a log written at 10:07 on one day, 10:07 wins. With no time at all the heartbeat is
  // "".
  return {
    ...shown,
    state: record.status,
    heartbeatAt: [record.startedAt, record.updatedAt, ...logTimes].filter(Boolean).sort().at(-1) ?? "",
    phase: "",
    recoverable: record.status === "running" || record.status === "failed",
  };
}

/**
 * `phase` has to follow the spread, since `compactJob` sets an empty one that would otherwise win.
 */
export function withProgressObservability(record: LegacyJobRecord) {
  const progress = latestProgressIn(record);
  const phase = firstText(
    progress?.phase,
    progress?.status,
    progress?.event,
    progress?.label,
    progress?.domain,
  );
  return { ...compactJob(record), phase: phase.trim(), progress };
}
