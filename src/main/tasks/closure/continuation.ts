import { ATTACHMENT_FIELDS, type Attachment } from "../../../shared/records/index.ts";
import { fieldsOf, type LooseRecord, listOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import {
  MAX_OBJECTIVE_LENGTH,
  type ParentClosureSource,
  type ToolCounts,
  toolEvidenceSnapshot,
} from "./decision.ts";

/** All that the turn needs which continues a parent task. */
export interface Continuation extends Pick<ParentClosureSource, "objective" | "files" | "limits"> {
  readonly evidence: ToolCounts;
}

const MAX_STORED_FILES = 64;

/** Stored before the parent's end, so that a restart can still continue it. The store refuses a large one. */
export function persistedSource(source: ParentClosureSource) {
  const { taskContract, taskCoreFingerprint, limits } = source;
  return {
    objective: source.objective.slice(0, MAX_OBJECTIVE_LENGTH),
    files: source.files
      .slice(0, MAX_STORED_FILES)
      .map((file) => Object.fromEntries(ATTACHMENT_FIELDS.map((field) => [field, file[field]]))),
    taskContract: taskContract && { taskType: taskContract.taskType, categories: taskContract.categories },
    taskCoreFingerprint,
    limits,
    evidence: toolEvidenceSnapshot(source.tools),
  };
}

export function continuationOf({ objective, files, limits, tools }: ParentClosureSource): Continuation {
  return { objective, files, limits, evidence: countsOf(toolEvidenceSnapshot(tools)) };
}

/** The stored objective may be cut; `request` is the parent's whole message, from the ledger. */
export function storedContinuation(stored: Readonly<LooseRecord>, request: string): Continuation {
  const objective = textOf(stored.objective);
  return {
    objective: request.startsWith(objective) ? request : objective,
    files: recordsOf(stored.files) as Attachment[],
    limits: fieldsOf(stored.limits),
    evidence: countsOf(fieldsOf(stored.evidence)),
  };
}

function countsOf({ done, failed, running }: Readonly<LooseRecord>): ToolCounts {
  return { done: listOf(done).length, failed: listOf(failed).length, running: listOf(running).length };
}
