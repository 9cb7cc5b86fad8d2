import type { LooseRecord } from "../../../../shared/runtime-events/index.ts";
import { isPlainRecord } from "../../../base/index.ts";
import {
  compactValue,
  cutText,
  cutTextOrNull,
  finiteOrNull,
  firstText,
  listOrEmpty,
  PROCESS_TEXT_LIMIT,
  recordOrEmpty,
  SUBAGENT_TEXT_LIMIT,
  SUBAGENT_TOOL_RESULT_LIMIT,
  TOOL_RESULT_LIMIT,
  textOf,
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
];

export function keptMetadata(value: unknown): LooseRecord {
  const metadata = recordOrEmpty(value);
  const present = KEPT_METADATA.filter((key) => metadata[key] !== undefined && metadata[key] !== null);
  return Object.fromEntries(present.map((key) => [key, compactValue(metadata[key], 500)]));
}

/** A result as one text: an object becomes the JSON text of its bounded form. */
function resultText(value: unknown, objectTextLimit: number): string {
  if (typeof value !== "object" || value === null) return textOf(value);
  return JSON.stringify(compactValue(value, objectTextLimit)) ?? "";
}

/** A tool call as it stands in a turn record or a sub-agent's list. */
export function compactToolRecord(value: unknown, resultLimit = TOOL_RESULT_LIMIT): LooseRecord {
  const tool = recordOrEmpty(value);
  const result = resultText(tool.result ?? tool.content, resultLimit);
  return {
    id: textOf(tool.id),
    name: firstText(tool.name, tool.tool, "unknown"),
    status: textOf(tool.status),
    title: textOf(tool.title),
    startedAt: tool.startedAt || 0,
    updatedAt: tool.updatedAt || tool.endedAt || 0,
    durationMs: finiteOrNull(tool.durationMs),
    input: compactValue(tool.input ?? {}, 800),
    metadata: keptMetadata(tool.metadata),
    resultPreview: cutText(result, resultLimit),
    resultBytes: result.length,
    resultTruncated: result.length > resultLimit,
  };
}

export function compactToolCall(payload: LooseRecord): LooseRecord {
  return {
    ...payload,
    input: compactValue(payload.input ?? {}, 1_000),
    metadata: keptMetadata(payload.metadata),
  };
}

export function compactToolDone(payload: LooseRecord): LooseRecord {
  const { result, content } = payload;
  return {
    id: textOf(payload.id),
    status: textOf(payload.status),
    title: textOf(payload.title),
    isError: Boolean(payload.isError),
    result:
      result === undefined || result === null ? null : cutText(resultText(result, 1_000), TOOL_RESULT_LIMIT),
    ...(content === undefined || content === null
      ? {}
      : { content: cutText(resultText(content, 1_000), TOOL_RESULT_LIMIT) }),
    metadata: keptMetadata(payload.metadata),
  };
}

export function compactProcessEvent(payload: LooseRecord): LooseRecord {
  return {
    rawType: textOf(payload.rawType),
    rawSubtype: textOf(payload.rawSubtype),
    summary: cutText(payload.summary, PROCESS_TEXT_LIMIT),
    handled: Boolean(payload.handled),
    event: compactValue(payload.event ?? {}, PROCESS_TEXT_LIMIT),
    effects: listOrEmpty(payload.effects).slice(0, 8).map(compactEffect),
  };
}

function compactEffect(value: unknown): LooseRecord {
  const effect = recordOrEmpty(value);
  return {
    kind: textOf(effect.kind),
    id: textOf(effect.id),
    name: textOf(effect.name),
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
    sessionId: textOf(payload.sessionId),
    events: listOrEmpty(payload.events).slice(-20).map(compactSubagentStep),
    persistenceCompact: true,
  };
}

function compactSubagentState(agent: LooseRecord): LooseRecord {
  return {
    sessionId: textOf(agent.sessionId),
    parentToolId: textOf(agent.parentToolId),
    label: firstText(agent.label, "general"),
    description: cutText(agent.description, 500),
    status: firstText(agent.status, "running"),
    startedAt: agent.startedAt || 0,
    updatedAt: agent.updatedAt || 0,
    metadata: keptMetadata(agent.metadata),
    currentToolId: textOf(agent.currentToolId),
    tools: listOrEmpty(agent.tools)
      .slice(-8)
      .map((tool) => compactToolRecord(tool, SUBAGENT_TOOL_RESULT_LIMIT)),
    textPreview: cutText(agent.textPreview, 600),
    thinkingPreview: cutText(agent.thinkingPreview, 300),
    textFull: cutText(agent.textFull, SUBAGENT_TEXT_LIMIT),
    pendingPermissions: compactValue(agent.pendingPermissions ?? [], 500),
    pendingQuestions: compactValue(agent.pendingQuestions ?? [], 500),
    phase: firstText(agent.phase, "starting"),
    phaseDetail: cutText(agent.phaseDetail, 500),
    stats: compactValue(agent.stats ?? {}, 500),
    persistenceCompact: true,
  };
}

function compactSubagentStep(value: unknown): LooseRecord {
  const step = recordOrEmpty(value);
  return {
    kind: textOf(step.kind),
    id: textOf(step.id),
    name: textOf(step.name),
    status: textOf(step.status),
    text: cutText(step.text, PROCESS_TEXT_LIMIT),
    input: compactValue(step.input, 500) ?? null,
    result: cutResultOrNull(step.result, SUBAGENT_TOOL_RESULT_LIMIT),
    metadata: keptMetadata(step.metadata),
    ts: step.ts || 0,
  };
}
