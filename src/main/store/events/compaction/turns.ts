/*
 * Shrinks user messages, turn ends and task runs to bounded copies for storage. Texts go through
 * cutText and nested values through compactValue, so a caller's object is left as it was and a new
 * one comes back. Lists whose end matters are sliced here first, because compactValue by itself
 * keeps only the first 20 items.
 */
import type {
  StoredTurnRecord,
  TaskPlanStep,
  TaskRunSummary,
  TurnRecord,
} from "../../../../shared/records/index.ts";
import type {
  TaskRunPayload,
  TurnTerminalPayload,
  UserCommittedPayload,
} from "../../../../shared/runtime-events/index.ts";
import { RUNTIME_CONTRACT } from "../../../../shared/runtime-events/index.ts";
import {
  fieldsOf,
  type LooseRecord,
  listOf,
  numberOf,
  type Stored,
} from "../../../../shared/values/index.ts";
import { isPlainRecord } from "../../../base/index.ts";
import { compactToolRecord } from "./tools.ts";
import {
  ASSISTANT_LIMIT,
  asText,
  compactOrNull,
  compactValue,
  cutText,
  DEFAULT_STRING_LIMIT,
  firstAsText,
} from "./values.ts";

/**
 * Without a file list the field is null, which stays distinct from an empty list. The steer fields
 * appear only on a steered message, and one without a number stores null for it.
 */
export function compactUserMessage(payload: Stored<UserCommittedPayload>): LooseRecord {
  return {
    text: cutText(payload.text, ASSISTANT_LIMIT),
    files: Array.isArray(payload.files) ? payload.files.map(compactFile) : null,
    ...(payload.steer ? { steer: true, steerSeq: payload.steerSeq ?? null } : {}),
  };
}

/**
 * An entry that is no record becomes an empty one, so the list keeps its length and order. A
 * missing readable flag counts as true, while the other missing flags count as false.
 */
function compactFile(value: unknown): LooseRecord {
  if (!isPlainRecord(value)) return {};
  return {
    name: firstAsText(value.name, value.filename),
    path: asText(value.path),
    sourcePath: asText(value.sourcePath),
    type: firstAsText(value.type, value.mime, value.mediaType),
    kind: asText(value.kind),
    extension: asText(value.extension),
    size: numberOf(value.size),
    pathOnly: Boolean(value.pathOnly),
    isDirectory: Boolean(value.isDirectory),
    isImage: Boolean(value.isImage),
    readable: value.readable !== false,
    thumbnail: compactThumbnail(value.thumbnail),
  };
}

/**
 * A thumbnail held as text gives way to a note of its length: 40,000 characters become "[omitted
 * thumbnail 40000 chars]". An empty or missing one gives null.
 */
function compactThumbnail(thumbnail: unknown): unknown {
  if (typeof thumbnail !== "string") return compactOrNull(thumbnail, 500);
  return thumbnail ? `[omitted thumbnail ${thumbnail.length} chars]` : null;
}

/**
 * The record is taken out first, because the general pass would cut its answer to 1,000
 * characters. The answer and the draft do go through that pass, and the later entries replace them
 * with longer cuts, so the order of the spreads matters. An absent record leaves no key; one that
 * is no record is stored as null.
 */
export function compactTerminal(payload: Stored<TurnTerminalPayload>): LooseRecord {
  const { record, ...rest } = payload;
  return {
    ...fieldsOf(compactValue(rest, 1_000)),
    assistant: cutText(payload.assistant, ASSISTANT_LIMIT),
    ...(record === undefined
      ? {}
      : { record: isPlainRecord(record) ? compactTurnRecord(record, payload.assistant) : null }),
    ...(payload.scheduledDraft
      ? { scheduledDraft: compactValue(payload.scheduledDraft, DEFAULT_STRING_LIMIT) }
      : {}),
  };
}

/** What readers of old turns use of a turn's record; the conversation stores the whole one. */
function compactTurnRecord(record: Stored<TurnRecord>, finalText: unknown): Stored<StoredTurnRecord> {
  // The turn's final text stands in when the record has no answer of its own. Of 25 tools the last
  // 20 stay, while file changes, artifacts and result blocks keep their first 20.
  return {
    turnId: asText(record.turnId),
    sessionId: asText(record.sessionId),
    terminal: asText(record.terminal),
    startedAt: record.startedAt ?? null,
    endedAt: record.endedAt ?? null,
    activityLabel: record.activityLabel ?? null,
    engineMessageId: record.engineMessageId ?? null,
    assistantText: cutText(record.assistantText || finalText, ASSISTANT_LIMIT),
    thinkingText: cutText(record.thinkingText, DEFAULT_STRING_LIMIT),
    durationMs: numberOf(record.durationMs),
    totalCostUsd: numberOf(record.totalCostUsd),
    usage: compactOrNull(record.usage, 1_000),
    tools: listOf(record.tools)
      .slice(-20)
      .map((tool) => compactToolRecord(tool, 1_000)),
    fileChanges: compactValue(record.fileChanges ?? [], 1_000),
    artifacts: compactValue(record.artifacts ?? [], 1_000),
    resultBlocks: compactValue(record.resultBlocks ?? [], 1_000),
    meta: compactValue(record.meta ?? {}, 1_000),
    persistenceCompact: true,
  };
}

/**
 * The id inside the nested run is used when the payload itself carries none.
 */
export function compactTaskPayload(payload: Stored<TaskRunPayload>): Stored<TaskRunPayload> {
  const run = fieldsOf(payload.taskRun);
  return {
    taskRunId: firstAsText(payload.taskRunId, run.id),
    status: asText(payload.status),
    phase: asText(payload.phase),
    activeStep: asText(payload.activeStep),
    progress: compactOrNull(payload.progress, 500),
    liveness: compactOrNull(payload.liveness, 500),
    plan: compactOrNull(payload.plan, 500),
    evidence: compactOrNull(payload.evidence, 500),
    risk: compactOrNull(payload.risk, 500),
    tool: compactOrNull(payload.tool, 500),
    verification: compactOrNull(payload.verification, 500),
    evidenceSummary: compactOrNull(payload.evidenceSummary, 500),
    taskRun: isPlainRecord(payload.taskRun) ? compactTaskRun(payload.taskRun) : null,
  };
}

function compactTaskRun(run: Stored<TaskRunSummary>): Stored<TaskRunSummary> {
  const bounded = (list: unknown) => compactValue(list, 500);
  // The version comes from the current contract, not from the run. Deliverables, criteria and plan
  // steps keep their first entries, evidence and risks their last: of 25 evidence entries the 6th
  // to the 25th stay. An intent revision that is no number becomes 0.
  return {
    schemaVersion: RUNTIME_CONTRACT.taskRunSchemaVersion,
    id: asText(run.id),
    agentGraphId: asText(run.agentGraphId),
    sessionId: asText(run.sessionId),
    turnId: asText(run.turnId),
    objective: cutText(run.objective, 1_000),
    status: asText(run.status),
    completionStatus: firstAsText(run.completionStatus, run.status),
    intentContractId: cutText(run.intentContractId, 120),
    intentRevision: Number(run.intentRevision) || 0,
    intentRelation: cutText(run.intentRelation, 40),
    deliverables: bounded(listOf(run.deliverables).slice(0, 12)),
    successCriteria: bounded(listOf(run.successCriteria).slice(0, 20)),
    phase: asText(run.phase),
    plan: listOf(run.plan).slice(0, 12).map(compactPlanStep),
    activeStep: asText(run.activeStep),
    progress: compactOrNull(run.progress, 500),
    liveness: compactOrNull(run.liveness, 500),
    verification: compactOrNull(run.verification, 500),
    evidence: bounded(listOf(run.evidence).slice(-20)),
    risks: bounded(listOf(run.risks).slice(-20)),
    resumeState: bounded(run.resumeState ?? {}),
    startedAt: run.startedAt ?? null,
    updatedAt: run.updatedAt ?? null,
    lastActivityAt: run.lastActivityAt ?? null,
    endedAt: run.endedAt ?? null,
  };
}

function compactPlanStep(value: unknown): LooseRecord {
  // A step that is no record still yields all three fields, as empty texts.
  const step: Stored<TaskPlanStep> = fieldsOf(value);
  return { id: asText(step.id), title: cutText(step.title, 160), status: asText(step.status) };
}
