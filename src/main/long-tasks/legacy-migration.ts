/*
 * Imports an old JSON registry of processes into the job store. Each record is turned into a new
 * job and an outcome, then created, leased and ended in one transaction, so that no half-imported
 * job is left to look active. A marker file beside the registry is written last and makes later
 * calls return at once.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import {
  fieldsOf,
  firstText,
  isPlainRecord,
  type LooseRecord,
  listOf,
  numberOf,
  recordOf,
  textOf,
} from "../../shared/values/index.ts";
import {
  errorCode,
  errorMessage,
  getLogger,
  OWNER_ONLY,
  readJsonFile,
  writeJsonFileAtomic,
} from "../base/index.ts";
import { sanitizeJobId } from "../process-jobs/index.ts";
import { fenceOf, type JobOutcome, LEGACY_OWNER_SCOPE, LongTaskStore, type NewJob } from "../store/index.ts";

/**
 * A missing registry and an earlier import are both successes with a count of 0; only a file
 * without a usable jobs record is an error.
 */
export type LegacyImport =
  | { readonly ok: true; readonly imported: number; readonly alreadyMigrated?: true; readonly missing?: true }
  | { readonly ok: false; readonly imported: 0; readonly error: "LEGACY_REGISTRY_CORRUPT" };

const NO_CONVERSATION = "legacy-unscoped";

const log = getLogger("long-task");

/** Copies the registry of earlier versions into the store, once, as finished jobs of no conversation. The file stays. */
export function migrateLegacyProcessJobs(paths: { legacyPath: string; dbPath: string }): LegacyImport {
  const legacyPath = path.resolve(paths.legacyPath);
  const markerPath = `${legacyPath}.sqlite-migrated`;
  if (existsSync(markerPath)) return { ok: true, alreadyMigrated: true, imported: 0 };
  const registry = readJsonFile(legacyPath);
  if (registry.state === "missing") return { ok: true, missing: true, imported: 0 };
  const jobs = registry.state === "ok" && recordOf(fieldsOf(registry.value).jobs);
  // No marker is written here, so a registry that becomes readable later is still imported.
  if (!jobs) return { ok: false, error: "LEGACY_REGISTRY_CORRUPT", imported: 0 };

  const store = new LongTaskStore({ filePath: paths.dbPath });
  try {
    // The filter does the import itself and counts what succeeded. After an interrupted run the
    // count leaves out the jobs which that run had already stored.
    const imported = Object.entries(jobs).filter(
      ([key, record]) =>
        isPlainRecord(record) && importJob(store, jobOf(key, record, legacyPath), outcomeOf(record)),
    ).length;
    // Must stay after the loop: if a database failure throws above, the missing marker is what
    // lets the next start go on.
    writeJsonFileAtomic(markerPath, { version: 1, imported, migratedAt: Date.now() }, { mode: OWNER_ONLY });
    return { ok: true, imported };
  } finally {
    store.close();
  }
}

/** False for a job that was imported before, and for one that the store does not take. */
function importJob(store: LongTaskStore, wanted: NewJob, outcome: JobOutcome): boolean {
  const { jobs } = store;
  try {
    // The store ends a job only under a lease, so the import takes one and passes its fence on.
    return store.atomically(() => {
      const job = jobs.createJob(wanted);
      const leased = jobs.claimLease(job, job.id, { holder: "legacy-migration" });
      return leased.ok && jobs.markTerminal(job, job.id, { ...fenceOf(leased.job), ...outcome }).ok;
    });
  } catch (error) {
    // A failure of the database has a code. It says nothing of the record, so the next start tries again.
    if (errorCode(error)) throw error;
    log.warn("%s is not imported: %s", wanted.id, errorMessage(error));
    return false;
  }
}

/**
 * The id and the idempotency key both come from the cleaned source id, so a repeated import meets
 * the same job. A folder that no longer exists is replaced by the registry's own.
 */
function jobOf(key: string, record: LooseRecord, legacyPath: string): NewJob {
  const sourceId = sanitizeJobId(firstText(record.jobId, key, "legacy"), 100);
  const cwd = textOf(record.cwd);
  return {
    id: `legacy_${sourceId}`,
    idempotencyKey: `legacy:${sourceId}`,
    scope: {
      ownerScope: LEGACY_OWNER_SCOPE,
      sessionId: NO_CONVERSATION,
      projectId: NO_CONVERSATION,
      turnId: `legacy-${sourceId}`,
    },
    command: firstText(record.command, "legacy-process"),
    args: listOf(record.args).map(String),
    cwd: existsSync(cwd) ? cwd : path.dirname(legacyPath),
    outputFiles: listOf(record.outputFiles).map(String),
  };
}

function outcomeOf(record: LooseRecord): JobOutcome {
  return {
    status: statusOf(record),
    exitCode: numberOf(record.exitCode),
    signal: textOf(record.signal),
    error: textOf(record.error) || (record.status === "running" ? "LEGACY_ACTIVE_OUTCOME_UNKNOWN" : null),
  };
}

/**
 * An exit code of null counts as success, since Number(null) is 0; a missing one gives NaN and so
 * "failed". A status not named here, "running" included, becomes "outcome_unknown".
 */
function statusOf({ status, exitCode }: LooseRecord): JobOutcome["status"] {
  if (status === "stopped") return "cancelled";
  if (status === "exited") return Number(exitCode) === 0 ? "succeeded" : "failed";
  return status === "failed" ? "failed" : "outcome_unknown";
}
