/*
 * Turns what a turn starts from into a snapshot of short references with two fingerprints. The
 * narrower one covers only the sources and tells a later turn whether they have changed; the wider
 * one covers the snapshot as a whole, apart from its time and resume state. A continuing turn
 * compares its own snapshot with the source fingerprint found in the stored core.
 */
import type {
  ContextSnapshot,
  RecoveryContext,
  TaskAdmission,
  TaskCore,
} from "../../../shared/records/index.ts";
import { fieldsOf, type Stored } from "../../../shared/values/index.ts";
import { sha256Hex } from "../../base/index.ts";
import type { TaskRun } from "../run/index.ts";
import {
  capabilityReference,
  characterReference,
  contractReference,
  documentReference,
  id,
  inputReferences,
  type ListLimits,
  memoryReference,
  taskRunReference,
} from "./references.ts";
import type { CoreSources } from "./sources.ts";

export interface Capture extends CoreSources {
  readonly admission: TaskAdmission;
  readonly taskRun: TaskRun | null;
  readonly capturedAt: number;
}

/** Over the members in their order. One that is undefined is left out, which is how the capture time stays out. */
export const digest = (value: object): string => sha256Hex(JSON.stringify(value));

/**
 * The limits apply before hashing, so the same sources under shorter limits give other
 * fingerprints.
 */
export function createContextSnapshot(capture: Capture, limits: ListLimits): ContextSnapshot {
  const { admission, taskContract } = capture;
  const taskRun = taskRunReference(capture.taskRun);
  const memory = memoryReference(capture, limits);
  const character = characterReference(capture);
  const sources = {
    projectId: id(capture.projectId),
    files: inputReferences(capture.files.slice(0, limits.files)),
    documents: documentReference(capture),
  };
  // The task id falls from the current run to the run known at admission, then to the turn. The
  // source fingerprint leaves out contract, run and capabilities, so a change in those is no
  // drift.
  const snapshot = {
    schemaVersion: 1,
    sessionId: admission.sessionId,
    taskId: taskRun.id || admission.taskRunId || admission.turnId,
    turnId: admission.turnId,
    capturedAt: capture.capturedAt,
    admission,
    contract: taskContract && contractReference(taskContract),
    taskRun,
    context: { memory },
    sources,
    character,
    capabilities: capabilityReference(capture),
    sourceFingerprint: digest({ ...sources, memory, character }),
  } as const;
  // Attempt, last tool, next action and the like stay in the snapshot but out of its fingerprint,
  // as does the agent graph id.
  const { phase, status, completionStatus, activeStep, progress } = taskRun;
  const withoutResumeState = { id: taskRun.id, phase, status, completionStatus, activeStep, progress };
  return {
    ...snapshot,
    fingerprint: digest({ ...snapshot, capturedAt: undefined, taskRun: withoutResumeState }),
  };
}

export const sourceFingerprintOf = (core: Stored<TaskCore>): string =>
  id(fieldsOf(core.contextSnapshot).sourceFingerprint, 200);

/** Drift is reported and not refused: the turn runs on what there is now. */
export function compareContextSources(source: Stored<TaskCore>, current: ContextSnapshot): RecoveryContext {
  // An empty stored fingerprint means there is nothing to compare, which is not drift. Stored "aa"
  // against current "bb" gives compared and drifted true with one reason; stored "" gives both
  // false.
  const expected = sourceFingerprintOf(source);
  const drifted = expected !== "" && expected !== current.sourceFingerprint;
  return { compared: expected !== "", drifted, reasons: drifted ? ["SOURCE_CONTEXT_CHANGED"] : [] };
}
