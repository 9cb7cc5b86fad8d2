import type {
  ProcessEffect,
  ProcessEventPayload,
  SubagentRecord,
  ToolRecord,
} from "../../../../shared/records/index.ts";
import type { ToolDonePayload, ToolStartedPayload } from "../../../../shared/runtime-events/index.ts";
import {
  fieldsOf,
  type LooseRecord,
  listOf,
  numberOf,
  type Stored,
} from "../../../../shared/values/index.ts";
import { isPlainRecord } from "../../../base/index.ts";
import {
  asText,
  compactValue,
  cutText,
  cutTextOrNull,
  firstAsText,
  PROCESS_TEXT_LIMIT,
  SUBAGENT_TEXT_LIMIT,
  SUBAGENT_TOOL_RESULT_LIMIT,
  TOOL_RESULT_LIMIT,
} from "./values.ts";

const KEPT_METADATA = [
  "sessionId",
  "sessionID",
  "messageId",
  "messageID",
  "model",
  "modelID",
  "providerID",
  "title",
  "status",
  "cwd",
  "exitCode",
  "exit",
  "refused",
  "userAnswer",
];

export function keptMetadata(value: unknown): LooseRecord {
  const metadata = fieldsOf(value);
  const present = KEPT_METADATA.filter((key) => metadata[key] !== undefined && metadata[key] !== null);
  return Object.fromEntries(present.map((key) => [key, compactValue(metadata[key], 500)]));
}

/** A result as one text: an object becomes the JSON text of its bounded form. */
function resultText(value: unknown, objectTextLimit: number): string {
  if (typeof value !== "object" || value === null) return asText(value);
  return JSON.stringify(compactValue(value, objectTextLimit)) ?? "";
}

type EarlierTool = { tool: string; content: unknown; updatedAt: number };

/** A tool call as it stands in a turn record or a sub-agent's list. */
export function compactToolRecord(value: unknown, resultLimit = TOOL_RESULT_LIMIT): LooseRecord {
  const tool: Stored<ToolRecord & EarlierTool> = fieldsOf(value);
  const result = resultText(tool.result ?? tool.content, resultLimit);
  return {
    id: asText(tool.id),
    name: firstAsText(tool.name, tool.tool, "unknown"),
    status: asText(tool.status),
    title: asText(tool.title),
    startedAt: tool.startedAt || 0,
    updatedAt: tool.updatedAt || tool.endedAt || 0,
    durationMs: numberOf(tool.durationMs),
    input: compactValue(tool.input ?? {}, 800),
    metadata: keptMetadata(tool.metadata),
    resultPreview: cutText(result, resultLimit),
    resultBytes: result.length,
    resultTruncated: result.length > resultLimit,
  };
}

export function compactToolCall(payload: Stored<ToolStartedPayload>): LooseRecord {
  return {
    ...payload,
    input: compactValue(payload.input ?? {}, 1_000),
    metadata: keptMetadata(payload.metadata),
  };
}

export function compactToolDone(payload: Stored<ToolDonePayload>): LooseRecord {
  const { result, content } = payload;
  const { shownData } = fieldsOf(payload.metadata);
  return {
    id: asText(payload.id),
    status: asText(payload.status),
    title: asText(payload.title),
    isError: Boolean(payload.isError),
    result:
      result === undefined || result === null ? null : cutText(resultText(result, 1_000), TOOL_RESULT_LIMIT),
    ...(content === undefined || content === null
      ? {}
      : { content: cutText(resultText(content, 1_000), TOOL_RESULT_LIMIT) }),
    // After a crash, a chart is drawn from here, which half of it would not do.
    metadata: { ...keptMetadata(payload.metadata), ...(shownData !== undefined && { shownData }) },
  };
}

export function compactProcessEvent(payload: Stored<ProcessEventPayload>): LooseRecord {
  return {
    rawType: asText(payload.rawType),
    rawSubtype: asText(payload.rawSubtype),
    summary: cutText(payload.summary, PROCESS_TEXT_LIMIT),
    handled: Boolean(payload.handled),
    event: compactValue(payload.event ?? {}, PROCESS_TEXT_LIMIT),
    effects: listOf(payload.effects).slice(0, 8).map(compactEffect),
  };
}

function compactEffect(value: unknown): LooseRecord {
  const effect: Stored<ProcessEffect> = fieldsOf(value);
  return {
    kind: asText(effect.kind),
    id: asText(effect.id),
    name: asText(effect.name),
    text: cutText(effect.text, PROCESS_TEXT_LIMIT),
    input: compactValue(effect.input, 500) ?? null,
    result: cutResultOrNull(effect.result, PROCESS_TEXT_LIMIT),
    stopReason: effect.stopReason ?? null,
  };
}

function cutResultOrNull(value: unknown, limit: number): string | null {
  return typeof value === "object" && value !== null
    ? cutText(resultText(value, limit), limit)
    : cutTextOrNull(value, limit);
}

export function compactSubagentEvent(payload: LooseRecord): LooseRecord {
  if (isPlainRecord(payload.subagent)) return { subagent: compactSubagentState(payload.subagent) };
  return {
    sessionId: asText(payload.sessionId),
    events: listOf(payload.events).slice(-20).map(compactSubagentStep),
    persistenceCompact: true,
  };
}

function compactSubagentState(agent: Stored<SubagentRecord>): LooseRecord {
  return {
    sessionId: asText(agent.sessionId),
    parentToolId: asText(agent.parentToolId),
    label: firstAsText(agent.label, "general"),
    description: cutText(agent.description, 500),
    status: firstAsText(agent.status, "running"),
    startedAt: agent.startedAt || 0,
    updatedAt: agent.updatedAt || 0,
    metadata: keptMetadata(agent.metadata),
    currentToolId: asText(agent.currentToolId),
    tools: listOf(agent.tools)
      .slice(-8)
      .map((tool) => compactToolRecord(tool, SUBAGENT_TOOL_RESULT_LIMIT)),
    textPreview: cutText(agent.textPreview, 600),
    thinkingPreview: cutText(agent.thinkingPreview, 300),
    textFull: cutText(agent.textFull, SUBAGENT_TEXT_LIMIT),
    pendingPermissions: compactValue(agent.pendingPermissions ?? [], 500),
    pendingQuestions: compactValue(agent.pendingQuestions ?? [], 500),
    phase: firstAsText(agent.phase, "starting"),
    phaseDetail: cutText(agent.phaseDetail, 500),
    stats: compactValue(agent.stats ?? {}, 500),
    persistenceCompact: true,
  };
}

function compactSubagentStep(value: unknown): LooseRecord {
  const step = fieldsOf(value);
  return {
    kind: asText(step.kind),
    id: asText(step.id),
    name: asText(step.name),
    status: asText(step.status),
    text: cutText(step.text, PROCESS_TEXT_LIMIT),
    input: compactValue(step.input, 500) ?? null,
    result: cutResultOrNull(step.result, SUBAGENT_TOOL_RESULT_LIMIT),
    metadata: keptMetadata(step.metadata),
    ts: step.ts || 0,
  };
}
