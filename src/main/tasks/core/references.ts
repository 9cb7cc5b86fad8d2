/*
 * Reduces the admission, contract, run, memory, files, documents, character and capabilities of a
 * turn to small records of bounded text. Each function takes one source, which may be absent, and
 * still returns a complete record, so the snapshot built from them has the same shape for a plain
 * turn as for a rich one. Nothing is read from disk or kept between calls.
 */
import type {
  Attachment,
  CapabilityReference,
  CharacterReference,
  ContextMemoryItem,
  ContractReference,
  DocumentReference,
  InputReference,
  MemoryItemReference,
  MemoryReference,
  TaskAdmission,
  TaskContract,
  TaskRunReference,
} from "../../../shared/records/index.ts";
import { cleanText, fieldsOf, numberOf } from "../../../shared/values/index.ts";
import { sourceLabel } from "../../memory/index.ts";
import type { TurnInput } from "../../store/index.ts";
import { boundedLines } from "../bounded-text.ts";
import { taskContractEventPayload } from "../contract/index.ts";
import type { TaskRun } from "../run/index.ts";
import type { CoreSources } from "./sources.ts";

/* Fingerprints are taken over these records as they are written here: the order of their members counts. */

/** How many entries the three lists hold that can make a task core too large. */
export interface ListLimits {
  /**
   * Memory entries that did not make it into the context. This list is emptied first when a core
   * is too large.
   */
  readonly skipped: number;
  readonly items: number;
  readonly files: number;
}

/**
 * Used for labels, statuses and paths as well as ids; 160 characters is only the default.
 */
export const id = (value: unknown, limit = 160): string => cleanText(value, limit);

/**
 * Takes the run id as given, since the admitted message does not supply it. `fromQueue` must be
 * exactly true; other truthy values count as false. The external ids fall back to the metadata,
 * but `present` looks only at the message's own, so ids found in the metadata alone leave it
 * false.
 */
export function createTaskAdmissionSnapshot(admitted: TurnInput, taskRunId: string): TaskAdmission {
  const { metadata, externalCommandId, externalIdempotencyKey } = admitted;
  return {
    schemaVersion: 1,
    sessionId: id(admitted.sessionId),
    taskRunId,
    turnId: id(admitted.turnId),
    admittedSeq: admitted.admittedSeq,
    source: admitted.delivery,
    status: admitted.status,
    ownerScope: id(admitted.ownerScope),
    sourceTurnId: "",
    metadata: {
      fromQueue: metadata.fromQueue === true,
      scheduledTaskId: id(metadata.scheduledTaskId),
      scheduledTaskRunId: id(metadata.scheduledTaskRunId),
      queueOrigin: id(metadata.queueOrigin, 80),
    },
    external: {
      commandId: id(externalCommandId || metadata.externalCommandId),
      idempotencyKey: id(externalIdempotencyKey || metadata.externalIdempotencyKey),
      present: Boolean(externalCommandId || externalIdempotencyKey),
    },
  };
}

/**
 * Revision 0 with an empty id marks a contract without an intent. Otherwise only id, revision and
 * relation of the intent are kept, not its text.
 */
export function contractReference(contract: TaskContract): ContractReference {
  const { active, intentContract: intent } = contract;
  return {
    active,
    ...taskContractEventPayload(contract),
    intentContractId: intent?.contractId ?? "",
    intentRevision: intent?.revision ?? 0,
    intentRelation: intent?.relation ?? "new",
  };
}

/**
 * A null run gives the same members with empty values, so readers need no null check and the
 * snapshot's task id can fall through to the admission.
 */
export function taskRunReference(run: TaskRun | null): TaskRunReference {
  const resume = run?.resumeState;
  return {
    id: id(run?.id),
    agentGraphId: id(run?.agentGraphId, 120),
    leadAttemptId: id(resume?.leadAttemptId),
    lastToolId: id(resume?.lastToolId),
    hasSideEffects: resume?.hasSideEffects ?? false,
    nextAction: id(resume?.nextAction, 200),
    processJobId: id(resume?.processJobId),
    phase: id(run?.phase, 60),
    status: run?.status ?? "",
    completionStatus: run?.completionStatus ?? "",
    activeStep: id(run?.activeStep, 100),
    progress: { label: id(run?.progress.label), value: run?.progress.value ?? null },
  };
}

/**
 * Keeps up to five source labels instead of the pointers themselves. `skipReason` is added only
 * when there is one, so entries without it hash as if the member did not exist.
 */
function memoryItem(item: ContextMemoryItem): MemoryItemReference {
  return {
    id: id(item.id),
    kind: item.kind,
    reason: id(item.reason, 120),
    sourceVersion: id(item.sourceVersion),
    sourcePointers: boundedLines(item.sourcePointers.map(sourceLabel), 5, 180),
    proof: item.proof,
    relevance: item.relevance,
    semanticRelevance: item.semanticRelevance,
    size: item.size,
    ...(item.skipReason && { skipReason: item.skipReason }),
  };
}

/**
 * The two counts are those of the shortened lists: 100 skipped entries under a limit of 40 give a
 * `skippedCount` of 40. The counts in the diagnostics are copied from the trace and do not follow
 * the limits.
 */
export function memoryReference({ contextMemory: memory }: CoreSources, limits: ListLimits): MemoryReference {
  const items = memory?.items.slice(0, limits.items).map(memoryItem) ?? [];
  const skipped = memory?.skipped.slice(0, limits.skipped).map(memoryItem) ?? [];
  const diagnostics = memory?.diagnostics ?? null;
  return {
    injected: memory?.injected ?? false,
    fingerprint: id(memory?.fingerprint, 200),
    contextEpoch: memory?.contextEpoch ?? 0,
    totalChars: memory?.totalChars ?? 0,
    itemCount: items.length,
    skippedCount: skipped.length,
    items,
    skipped,
    diagnostics: diagnostics && {
      selectedCount: diagnostics.selectedCount,
      skippedCount: diagnostics.skippedCount,
      semanticIndex: diagnostics.semanticIndex,
    },
  };
}

export function inputReferences(files: readonly Attachment[]): InputReference[] {
  // Outside programs hand in files with more members than an attachment of the page has.
  const references = files.map(fieldsOf).map((file) => ({
    path: id(file.path || file.filePath, 512),
    name: id(file.name || file.fileName, 180),
    kind: id(file.kind || file.mimeType, 100),
    size: numberOf(file.size || file.byteLength),
    modifiedAt: numberOf(file.mtimeMs || file.modifiedAt),
    contentHash: id(file.contentHash, 200),
    contentRef: id(file.contentRef || file.blobId, 200),
    source: id(file.source, 80),
  }));
  // An entry that nothing identifies is dropped. The cut to the limit came earlier, so no later
  // file moves up into its place.
  return references.filter(({ path, name, contentRef }) => path || name || contentRef);
}

export function documentReference({ documentEvidence }: CoreSources): DocumentReference {
  // No evidence and evidence without documents look the same here: both count 0.
  const documentCount = documentEvidence?.documents.length ?? 0;
  // The ledger's summary tells of no paths, chunks or index. The members stay, since stored fingerprints cover them.
  return { documentCount, extractedPathCount: 0, chunkCount: 0, indexAvailable: false };
}

export function characterReference({
  characterSnapshot: bound,
  characterContext: compiled,
}: CoreSources): CharacterReference {
  // Only a binding of schema version 2 is read for world books; for others the list is empty.
  const worldBooks = (bound?.schemaVersion === 2 ? bound.worldBookBindings : []).map(
    (binding) => binding.worldBookRevisionId,
  );
  // The compiled context has the first word on the status, then the binding, and "native" stands
  // for neither. Fields, entry count and tokens come from the compiled context alone, the
  // revisions from the binding alone.
  return {
    status: id(compiled?.status || bound?.snapshotStatus || "native", 40),
    fingerprint: id(compiled?.fingerprint, 200),
    revisionId: id(bound?.characterRevisionId),
    worldBookRevisionIds: boundedLines(worldBooks, 20, 160),
    activatedFields: boundedLines(compiled?.activatedFields, 30, 100),
    activatedEntryCount: compiled?.activatedWorldEntries.length ?? 0,
    tokenEstimate: compiled?.tokenEstimate ?? null,
  };
}

/**
 * Missing readiness becomes "unknown", which keeps it apart from a reported status. This record
 * counts in the snapshot's fingerprint but not in its source fingerprint.
 */
export function capabilityReference({ capabilityReadiness: readiness }: CoreSources): CapabilityReference {
  return {
    status: id(readiness?.status || "unknown", 40),
    unavailablePackIds: boundedLines(readiness?.unavailablePackIds, 20, 100),
    failedPackIds: boundedLines(readiness?.failedPackIds, 20, 100),
  };
}
