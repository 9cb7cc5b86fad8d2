/*
 * Builds a task core from a capture and shrinks it until its JSON fits the ledger. Each build
 * makes a context snapshot, derives a registry id from it, and wraps both with the contract
 * envelope and, for a continued turn, the recovery record. The same envelope function also serves
 * to rebuild a core from a snapshot without a registry id.
 */
import type { ContextSnapshot, TaskCore } from "../../../shared/records/index.ts";
import { isPlainRecord, type Stored } from "../../../shared/values/index.ts";
import { MAX_TASK_CORE_BYTES, registryId } from "../../store/index.ts";
import {
  type Capture,
  compareContextSources,
  createContextSnapshot,
  digest,
  sourceFingerprintOf,
} from "./context-snapshot.ts";
import { taskContractEnvelope } from "./contract-envelope.ts";
import { id, type ListLimits } from "./references.ts";
import type { CoreSources } from "./sources.ts";

const MAX_ITEMS = 40;
/**
 * Must divide `MAX_ITEMS`, so that a limit lands on 0. With 3, a limit would go from 1 to -2, and
 * `slice(0, -2)` keeps all but the last two entries.
 */
const SHORTENING_STEP = 4;

/** `contextRegistryId` is "" for a snapshot that the registry does not hold. */
export function createTaskCoreEnvelope(
  { taskContract, sourceTaskCore }: CoreSources,
  contextSnapshot: ContextSnapshot,
  contextRegistryId: string,
): TaskCore {
  const { taskId, sessionId, turnId, admission, capturedAt } = contextSnapshot;
  const core = {
    schemaVersion: 1,
    taskId,
    sessionId,
    turnId,
    ownerScope: admission.ownerScope,
    projectId: contextSnapshot.sources.projectId,
    ...(contextRegistryId && { contextRegistryId }),
    admission,
    contract: taskContractEnvelope(taskContract, contextSnapshot),
    contextSnapshot,
    ...(sourceTaskCore && recoveryFrom(sourceTaskCore, contextSnapshot)),
  } as const;
  // The snapshot's time drops out of the JSON as undefined, and the core's own is added after
  // hashing. The registry id does count, so a core without it has another fingerprint.
  const timeless = { ...core, contextSnapshot: { ...contextSnapshot, capturedAt: undefined } };
  return { ...core, capturedAt, fingerprint: digest(timeless) };
}

function recoveryFrom(
  source: Stored<TaskCore>,
  current: ContextSnapshot,
): Pick<TaskCore, "sourceTaskCoreFingerprint" | "recovery"> {
  const sourceTaskCoreFingerprint = id(source.fingerprint, 200);
  const { drifted, reasons } = compareContextSources(source, current);
  return {
    ...(sourceTaskCoreFingerprint && { sourceTaskCoreFingerprint }),
    recovery: {
      sourceContextFingerprint: sourceFingerprintOf(source),
      currentContextFingerprint: current.sourceFingerprint,
      contextDrifted: drifted,
      contextDriftReasons: reasons,
    },
  };
}

/** The lists of a core that is too large for the ledger are shortened from their ends, the least telling first. */
export function buildFittingTaskCore(capture: Capture): TaskCore {
  // Each shortening rebuilds everything, because the registry id and the fingerprints depend on
  // the lists.
  const build = (limits: ListLimits) => {
    const snapshot = createContextSnapshot(capture, limits);
    const registered = registryId({ ...snapshot, ownerScope: capture.admission.ownerScope });
    return createTaskCoreEnvelope(capture, snapshot, registered);
  };
  const limits = { skipped: MAX_ITEMS, items: MAX_ITEMS, files: MAX_ITEMS };
  let core = build(limits);
  // One list is emptied before the next is touched. Size is counted in UTF-8 bytes, not
  // characters. With all three at 0, the last core is returned whatever its size.
  for (const list of ["skipped", "items", "files"] as const) {
    while (limits[list] > 0 && Buffer.byteLength(JSON.stringify(core)) > MAX_TASK_CORE_BYTES) {
      limits[list] -= SHORTENING_STEP;
      core = build(limits);
    }
  }
  return core;
}

/**
 * Checks the version, the fingerprint and that three members are records; it does not look inside
 * them.
 */
export function isTaskCore(stored: Stored<TaskCore> | null): stored is TaskCore {
  if (stored?.schemaVersion !== 1 || typeof stored.fingerprint !== "string") return false;
  return [stored.admission, stored.contract, stored.contextSnapshot].every(isPlainRecord);
}
