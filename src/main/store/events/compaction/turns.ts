import { type LooseRecord, RUNTIME_CONTRACT } from "../../../../shared/runtime-events/index.ts";
import { isPlainRecord } from "../../../base/index.ts";
import { compactToolRecord } from "./tools.ts";
import {
  ASSISTANT_LIMIT,
  compactOrNull,
  compactValue,
  cutText,
  DEFAULT_STRING_LIMIT,
  finiteOrNull,
  firstText,
  listOrEmpty,
  recordOrEmpty,
  textOf,
} from "./values.ts";

export function compactUserMessage(payload: LooseRecord): LooseRecord {
  return {
    text: cutText(payload.text, ASSISTANT_LIMIT),
    files: Array.isArray(payload.files) ? payload.files.map(compactFile) : null,
    ...(payload.steer ? { steer: true, steerSeq: payload.steerSeq ?? null } : {}),
  };
}

function compactFile(value: unknown): LooseRecord {
  if (!isPlainRecord(value)) return {};
  return {
    name: firstText(value.name, value.filename),
    path: textOf(value.path),
    sourcePath: textOf(value.sourcePath),
    type: firstText(value.type, value.mime, value.mediaType),
    kind: textOf(value.kind),
    extension: textOf(value.extension),
    size: finiteOrNull(value.size),
    pathOnly: Boolean(value.pathOnly),
    isDirectory: Boolean(value.isDirectory),
    isImage: Boolean(value.isImage),
    readable: value.readable !== false,
    thumbnail: compactThumbnail(value.thumbnail),
  };
}

function compactThumbnail(thumbnail: unknown): unknown {
  if (typeof thumbnail !== "string") return compactOrNull(thumbnail, 500);
  return thumbnail ? `[omitted thumbnail ${thumbnail.length} chars]` : null;
}

export function compactTerminal(payload: LooseRecord): LooseRecord {
  const { record, ...rest } = payload;
  return {
    ...recordOrEmpty(compactValue(rest, 1_000)),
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
function compactTurnRecord(record: LooseRecord, finalText: unknown): LooseRecord {
  return {
    turnId: textOf(record.turnId),
    sessionId: textOf(record.sessionId),
    terminal: textOf(record.terminal),
    startedAt: record.startedAt ?? null,
    endedAt: record.endedAt ?? null,
    activityLabel: record.activityLabel ?? null,
    engineMessageId: record.engineMessageId ?? null,
    assistantText: cutText(record.assistantText || finalText, ASSISTANT_LIMIT),
    thinkingText: cutText(record.thinkingText, DEFAULT_STRING_LIMIT),
    durationMs: finiteOrNull(record.durationMs),
    totalCostUsd: finiteOrNull(record.totalCostUsd),
    usage: compactOrNull(record.usage, 1_000),
    tools: listOrEmpty(record.tools)
      .slice(-20)
      .map((tool) => compactToolRecord(tool, 1_000)),
    fileChanges: compactValue(record.fileChanges ?? [], 1_000),
    artifacts: compactValue(record.artifacts ?? [], 1_000),
    resultBlocks: compactValue(record.resultBlocks ?? [], 1_000),
    meta: compactValue(record.meta ?? {}, 1_000),
    persistenceCompact: true,
  };
}

export function compactTaskPayload(payload: LooseRecord): LooseRecord {
  const run = recordOrEmpty(payload.taskRun);
  return {
    taskRunId: firstText(payload.taskRunId, run.id),
    status: textOf(payload.status),
    phase: textOf(payload.phase),
    activeStep: textOf(payload.activeStep),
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

function compactTaskRun(run: LooseRecord): LooseRecord {
  const bounded = (list: unknown) => compactValue(list, 500);
  return {
    schemaVersion: RUNTIME_CONTRACT.taskRunSchemaVersion,
    id: textOf(run.id),
    agentGraphId: textOf(run.agentGraphId),
    sessionId: textOf(run.sessionId),
    turnId: textOf(run.turnId),
    objective: cutText(run.objective, 1_000),
    status: textOf(run.status),
    completionStatus: firstText(run.completionStatus, run.status),
    intentContractId: cutText(run.intentContractId, 120),
    intentRevision: Number(run.intentRevision) || 0,
    intentRelation: cutText(run.intentRelation, 40),
    deliverables: bounded(listOrEmpty(run.deliverables).slice(0, 12)),
    successCriteria: bounded(listOrEmpty(run.successCriteria).slice(0, 20)),
    phase: textOf(run.phase),
    plan: listOrEmpty(run.plan).slice(0, 12).map(compactPlanStep),
    activeStep: textOf(run.activeStep),
    progress: compactOrNull(run.progress, 500),
    liveness: compactOrNull(run.liveness, 500),
    verification: compactOrNull(run.verification, 500),
    evidence: bounded(listOrEmpty(run.evidence).slice(-20)),
    risks: bounded(listOrEmpty(run.risks).slice(-20)),
    resumeState: bounded(run.resumeState ?? {}),
    startedAt: run.startedAt ?? null,
    updatedAt: run.updatedAt ?? null,
    lastActivityAt: run.lastActivityAt ?? null,
    endedAt: run.endedAt ?? null,
  };
}

function compactPlanStep(value: unknown): LooseRecord {
  const step = recordOrEmpty(value);
  return { id: textOf(step.id), title: cutText(step.title, 160), status: textOf(step.status) };
}
