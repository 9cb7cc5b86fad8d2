import path from "node:path";
import type {
  ContextMemoryItem,
  ContextMemoryTrace,
  MemoryKind,
  MemorySourcePointer,
  MemoryUsage,
} from "../../../shared/records/index.ts";
import { readOwnConventions, readProjectMemoryIndex, sourceLabel } from "../../memory/index.ts";
import { ideographWindows } from "./lexical.ts";

const MAX_COMPARED_CHARS = 1200;

const KIND_META: Record<MemoryKind, { label: string; labelEn: string; scope: "session" | "workspace" }> = {
  session_summary: { label: "会话摘要", labelEn: "Session summary", scope: "session" },
  compaction_state: { label: "压缩状态", labelEn: "Compaction state", scope: "session" },
  evidence_gap: { label: "证据缺口", labelEn: "Evidence gap", scope: "session" },
  project_identity: { label: "项目标识", labelEn: "Project identity", scope: "workspace" },
  project_memory: { label: "工作区记忆", labelEn: "Workspace memory", scope: "workspace" },
  workspace_digest: { label: "工作区结构", labelEn: "Workspace structure", scope: "workspace" },
  learned_conventions: { label: "学到的约定", labelEn: "Learned conventions", scope: "workspace" },
};

/** A line for each memory that was chosen or skipped, for the user's export. */
export function explainContextMemory({
  injected,
  deduped,
  contextEpoch,
  items,
  skipped,
}: ContextMemoryTrace) {
  return {
    injected,
    deduped,
    contextEpoch,
    selected: items.map(explainMemoryItem),
    skipped: skipped.map(({ kind, skipReason = "skipped" }) => `${kind}: ${skipReason}`),
  };
}

function explainMemoryItem({ kind, reason, relevance, trust, sourcePointers }: ContextMemoryItem): string {
  return [
    `${kind}: ${reason}`,
    ...(relevance > 0 ? [`relevance ${Math.round(relevance * 100)}%`] : []),
    `trust ${trust}`,
    "not proof",
    ...(sourcePointers.length > 0 ? [`source ${sourcePointers.map(sourceLabel).join(", ")}`] : []),
  ].join("; ");
}

/**
 * What the page shows of the memories that a turn used. Null when there is nothing to show. What the user has asked to
 * remember goes into every turn, and counts where the answer has words of it that the request did not give.
 */
export function summarizeMemoryUsage(
  trace: ContextMemoryTrace | null | undefined,
  { request, answer }: { readonly request: string; readonly answer: string },
): MemoryUsage | null {
  if (process.env.TOVIX_MEMORY_USAGE === "0" || !trace?.injected) return null;
  const given = new Set(wordsOf(request));
  const told = new Set(wordsOf(answer).filter((word) => !given.has(word)));
  const used = trace.items.filter((item) => {
    const remembered = rememberedText(item);
    return remembered === null || wordsOf(remembered).some((word) => told.has(word));
  });
  if (used.length === 0) return null;
  const items = used.map(({ kind, reason, trust, relevance, semanticRelevance, sourcePointers }) => ({
    kind,
    ...KIND_META[kind],
    reason,
    source: sourceOf(sourcePointers[0]),
    trust,
    relevance,
    semanticRelevance,
  }));
  const session = items.filter(({ scope }) => scope === "session").length;
  return {
    used: true,
    count: items.length,
    mode: trace.diagnostics?.semanticIndex === "embedding" ? "semantic" : "lexical",
    scopes: { session, workspace: items.length - session },
    items,
  };
}

/** Null for what tells of the conversation and its workspace. */
function rememberedText({ kind, sourcePointers: [source] }: ContextMemoryItem): string | null {
  if (kind === "learned_conventions" && source && "projectId" in source)
    return readOwnConventions(source.projectId);
  if (kind !== "project_memory" || !source || !("filePath" in source)) return null;
  const workspace = path.dirname(path.dirname(source.filePath));
  return readProjectMemoryIndex(workspace, { maxChars: MAX_COMPARED_CHARS })?.text ?? "";
}

/** Short ones are in every text. */
const wordsOf = (text: string): string[] => [
  ...(text.toLowerCase().match(/(?:(?!\p{Script=Han})[\p{L}\p{N}]){5,}/gu) ?? []),
  ...ideographWindows(text, 3),
];

/** The name of a file or folder. That a memory is from this conversation, its scope says in the user's language. */
function sourceOf(pointer: MemorySourcePointer | undefined): string {
  if (!pointer || !("filePath" in pointer)) return "";
  return pointer.filePath.split(/[/\\]/).at(-1) || pointer.filePath;
}
