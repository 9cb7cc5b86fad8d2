import type { SubagentRecord } from "../../../../shared/records/index.ts";
import type { LiveTurn } from "../../model/index.ts";
import { childSessionId, isSubagentEntry, type ProcessEntry, type SubagentEntry } from "./entries.ts";
import { settledStatus } from "./process-timeline.ts";

/**
 * Every sub-agent of a turn, once. A call is announced before the session of its sub-agent exists, so the two are
 * brought together by whatever is known: the session, the call, else the order in which they came.
 */
export function collectSubagentEntries(timeline: readonly ProcessEntry[], turn: LiveTurn): SubagentEntry[] {
  const calls = timeline.filter(isSubagentEntry);
  const left = new Set(turn.subagents.values());
  const joined = new Map<string, SubagentRecord>();
  const join = (isPair: (call: SubagentEntry, record: SubagentRecord) => boolean) => {
    for (const call of calls) {
      if (joined.has(call.id)) continue;
      const record = [...left].find((candidate) => isPair(call, candidate));
      if (!record) continue;
      joined.set(call.id, record);
      left.delete(record);
    }
  };
  join((call, record) => childSessionId(call.metadata) === record.sessionId);
  join((call, record) => record.parentToolId === call.id);
  join((call, record) => !childSessionId(call.metadata) && !record.parentToolId);
  const entries = calls.map((call): SubagentEntry => {
    const subagent = joined.get(call.id);
    return subagent ? { ...call, subagent } : call;
  });
  return [...entries, ...[...left].map(entryOf)].map((entry) => (turn.final ? settled(entry, turn) : entry));
}

/** Stands in for a call that the timeline doesn't hold. */
function entryOf(subagent: SubagentRecord): SubagentEntry {
  const { sessionId, parentToolId, description = "", label, status = "running", metadata } = subagent;
  return {
    kind: "tool",
    id: parentToolId || sessionId,
    name: "task",
    preview: description,
    input: { description, subagent_type: label },
    partialJson: "",
    status,
    result: null,
    parentToolUseId: null,
    metadata: metadata ?? { sessionId },
    title: description,
    startTs: 0,
    ts: 0,
    subagent,
  };
}

/** A sub-agent does not outlive its turn, even when its last words were that it works. */
function settled(entry: SubagentEntry, turn: LiveTurn): SubagentEntry {
  const status = settledStatus(entry.status, turn);
  const { subagent } = entry;
  if (!subagent || subagent.phase === "done" || subagent.phase === "failed") return { ...entry, status };
  const phase = status === "failed" ? "failed" : "done";
  return {
    ...entry,
    status,
    subagent: { ...subagent, phase, phaseDetail: "", pendingPermissions: [], pendingQuestions: [] },
  };
}
