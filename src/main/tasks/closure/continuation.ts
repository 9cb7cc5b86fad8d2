import { ATTACHMENT_FIELDS, type Attachment } from "../../../shared/records/index.ts";
import { fieldsOf, type LooseRecord, listOf, recordsOf } from "../../../shared/values/index.ts";
import { type ParentClosureSource, type ToolCounts, toolEvidenceSnapshot } from "./decision.ts";

/** What the turn that continues a parent task needs besides its request, which the ledger has. */
export interface Continuation extends Pick<ParentClosureSource, "files" | "limits"> {
  readonly evidence: ToolCounts;
}

const MAX_OBJECTIVE_LENGTH = 1200;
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

export function continuationOf({ files, limits, tools }: ParentClosureSource): Continuation {
  return { files, limits, evidence: countsOf(toolEvidenceSnapshot(tools)) };
}

export function storedContinuation(stored: Readonly<LooseRecord>): Continuation {
  return {
    files: recordsOf(stored.files) as Attachment[],
    limits: fieldsOf(stored.limits),
    evidence: countsOf(fieldsOf(stored.evidence)),
  };
}

function countsOf({ done, failed, running }: Readonly<LooseRecord>): ToolCounts {
  return { done: listOf(done).length, failed: listOf(failed).length, running: listOf(running).length };
}
