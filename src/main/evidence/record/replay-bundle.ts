import type {
  EvidenceReplayBundle,
  FileChange,
  ReplayItem,
  ToolRecord,
  TurnArtifact,
} from "../../../shared/records/index.ts";
import { isSubagentTool } from "../../../shared/turn/index.ts";
import { cutWithMark } from "../../../shared/values/index.ts";
import { redactSecrets } from "../../base/index.ts";
import { maskedExcerpt } from "../text-forms.ts";
import { evidenceGapOf, type FinishedTurn, handoffTitle, summarizedInput } from "./turn-steps.ts";

const MAX_DIFF_LINES = 80;
const MAX_PREVIEW_CHARS = 500;
const DIFF_SIGNS = { add: "+", del: "-", ctx: " " };

export function buildEvidenceReplayBundle(turn: FinishedTurn): EvidenceReplayBundle {
  const { turnId, tools, fileChanges, artifacts } = turn;
  const reason = evidenceGapOf(turn);
  const items = [
    ...tools.flatMap((tool) =>
      isSubagentTool(tool) ? [handoffItem(tool), toolItem(tool)] : [toolItem(tool)],
    ),
    ...tools.filter((tool) => tool.parentToolUseId).map(childItem),
    ...fileChanges.map(fileItem),
    ...artifacts.map(artifactItem),
    ...(reason ? [gapItem(turnId, reason)] : []),
  ];
  return { schemaVersion: 1, turnId, itemCount: items.length, items };
}

function toolItem(tool: ToolRecord): ReplayItem {
  return {
    id: `tool:${tool.id}`,
    kind: "tool",
    title: tool.name || "tool",
    status: tool.status ?? "",
    sourceId: tool.id,
    durationMs: tool.durationMs ?? 0,
    replay: { type: "tool_input", input: summarizedInput(tool) },
  };
}

function handoffItem(tool: ToolRecord): ReplayItem {
  const { replay, ...item } = toolItem(tool);
  const kind = "subagent_handoff";
  return {
    ...item,
    id: `subagent:${tool.id}`,
    kind,
    title: handoffTitle(tool),
    replay: { ...replay, type: kind },
  };
}

function childItem(tool: ToolRecord): ReplayItem {
  const { replay, ...item } = toolItem(tool);
  const { id, parentToolUseId } = tool;
  const kind = "subagent_child_tool";
  return {
    ...item,
    id: `subagent_child:${parentToolUseId}:${id}`,
    kind,
    replay: { ...replay, type: kind, parentToolUseId },
  };
}

function fileItem({
  filePath,
  fileName,
  status,
  toolId,
  stats,
  originalContent,
  diff,
}: FileChange): ReplayItem {
  return {
    id: `file:${filePath}`,
    kind: "file_change",
    title: fileName,
    status,
    sourceId: toolId,
    replay: {
      type: "file_checkpoint",
      filePath,
      fileName,
      stats,
      originalAvailable: originalContent !== null,
      originalPreview: maskedExcerpt(originalContent ?? "", MAX_PREVIEW_CHARS),
      diffPreview: diff
        .slice(0, MAX_DIFF_LINES)
        .map(
          ({ type, content }) => DIFF_SIGNS[type] + cutWithMark(redactSecrets(content), MAX_PREVIEW_CHARS),
        ),
      diffTruncated: diff.length > MAX_DIFF_LINES,
    },
  };
}

function artifactItem({ id, fileName, path, relativePath, mimeType, bytes }: TurnArtifact): ReplayItem {
  const replay = { type: "artifact_path", path, relativePath, mimeType, bytes };
  return {
    id: `artifact:${id}`,
    kind: "artifact",
    title: fileName,
    status: "available",
    sourceId: id,
    replay,
  };
}

function gapItem(turnId: string, reason: string): ReplayItem {
  const kind = "evidence_gap";
  return {
    id: `${kind}:${turnId}`,
    kind,
    title: reason,
    status: "attention",
    sourceId: "",
    replay: { type: kind, reason },
  };
}
