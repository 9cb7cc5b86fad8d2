import type { EvidenceGraph, EvidenceGraphEdge, EvidenceGraphNode } from "../../../shared/records/index.ts";
import { isSubagentTool } from "../../../shared/turn/index.ts";
import { maskedExcerpt } from "../text-forms.ts";
import { evidenceGapOf, type FinishedTurn, handoffTitle, summarizedInput } from "./turn-steps.ts";

const MAX_USER_TEXT_CHARS = 500;

export function buildEvidenceGraph(turn: FinishedTurn): EvidenceGraph {
  const { turnId, terminal, user, tools, fileChanges, artifacts } = turn;
  const root = `turn:${turnId || "turn"}`;
  const userText = maskedExcerpt(user?.text ?? "", MAX_USER_TEXT_CHARS);
  const nodes: EvidenceGraphNode[] = [
    { id: root, type: "turn", label: turnId, data: { terminal, userText } },
  ];
  const edges: EvidenceGraphEdge[] = [];
  const add = (edgeType: string, node: EvidenceGraphNode) => {
    nodes.push(node);
    edges.push({ from: root, to: node.id, type: edgeType });
  };
  const addHandoff = (toolId: string, label: string, data: object) =>
    add("delegated_subagent", {
      id: `subagent:${toolId}`,
      type: "subagent_handoff",
      label,
      data: { toolId, ...data },
    });
  const calls = tools.map((tool) => ({
    tool,
    data: { status: tool.status ?? "", input: summarizedInput(tool), durationMs: tool.durationMs ?? 0 },
  }));

  for (const { tool, data } of calls)
    add("used_tool", { id: `tool:${tool.id}`, type: "tool", label: tool.name || "tool", data });
  for (const { tool, data } of calls) if (isSubagentTool(tool)) addHandoff(tool.id, handoffTitle(tool), data);
  for (const { id, parentToolUseId: parent } of tools) {
    if (!parent) continue;
    const from = `subagent:${parent}`;
    if (!nodes.some((node) => node.id === from)) addHandoff(parent, parent, { status: "observed" });
    edges.push({ from, to: `tool:${id}`, type: "subagent_used_tool" });
  }
  for (const { filePath, fileName, status, stats } of fileChanges)
    add("changed_file", {
      id: `file:${filePath}`,
      type: "file_change",
      label: fileName,
      data: { filePath, status, stats },
    });
  for (const { id, path, kind } of artifacts)
    add("produced_artifact", {
      id: `artifact:${id}`,
      type: "artifact",
      label: path,
      data: { type: kind, path },
    });
  const reason = evidenceGapOf(turn);
  if (reason)
    add("has_gap", { id: `evidence_gap:${turnId}`, type: "evidence_gap", label: reason, data: { reason } });
  return { schemaVersion: 1, nodes, edges };
}
