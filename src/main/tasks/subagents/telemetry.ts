/*
 * Sums up the sub-agent calls in a list of tool records, without keeping any state. Each such call
 * is described against the whole list, since its children may be tools of any kind, and the totals
 * are then counted from those descriptions. Durations are simply added, so calls that overlap
 * count in full: 45,000 and 90,000 make 135,000.
 */
import type { SubagentCall, SubagentTelemetry, ToolRecord } from "../../../shared/records/index.ts";
import { isSubagentTool } from "../../../shared/turn/index.ts";
import { firstText, shorten } from "../../../shared/values/index.ts";
import { resultText, SLOW_SUBAGENT_MS, subagentTitle, VERY_SLOW_SUBAGENT_MS } from "./subagent-tool.ts";

const LISTED_CHILD_TOOLS = 20;

export function buildSubagentTelemetry({
  tools,
}: {
  readonly tools: readonly ToolRecord[];
}): SubagentTelemetry {
  const subagents = tools.filter(isSubagentTool).map((call) => describeCall(call, tools));
  return {
    schemaVersion: 1,
    count: subagents.length,
    slowCount: subagents.filter(({ slow }) => slow).length,
    verySlowCount: subagents.filter(({ verySlow }) => verySlow).length,
    nestedTaskBreaches: subagents.filter(({ nestedTaskBreach }) => nestedTaskBreach).length,
    totalDurationMs: subagents.reduce((sum, { durationMs }) => sum + durationMs, 0),
    subagents,
  };
}

function describeCall(call: ToolRecord, tools: readonly ToolRecord[]): SubagentCall {
  // The first check keeps a tool without a parent from matching a call whose id is missing as
  // well.
  const children = tools.filter(({ parentToolUseId }) => parentToolUseId && parentToolUseId === call.id);
  const nestedTaskCount = children.filter(isSubagentTool).length;
  // A call without a duration counts as 0 and so is never slow.
  const durationMs = call.durationMs ?? 0;
  return {
    id: call.id,
    title: subagentTitle(call),
    status: call.status ?? "",
    durationMs,
    slow: durationMs >= SLOW_SUBAGENT_MS,
    verySlow: durationMs >= VERY_SLOW_SUBAGENT_MS,
    nestedTaskCount,
    nestedTaskBreach: nestedTaskCount > 0,
    childToolCount: children.length,
    childTools: children.slice(0, LISTED_CHILD_TOOLS).map(({ id, name = "", status = "", durationMs }) => ({
      id,
      name,
      status,
      durationMs: durationMs ?? 0,
    })),
    inputPreview: shorten(firstText(call.input?.prompt, call.input?.description), 500),
    resultPreview: shorten(resultText(call.result), 700),
  };
}
