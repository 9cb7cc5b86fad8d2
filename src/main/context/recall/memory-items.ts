/*
 * Gathers what a turn could be reminded of from the session summary and the workspace, and gives
 * it one common shape. Small makers supply the text, version and pointers of a kind, and a table
 * supplies its priority, trust and reason. Items without text or of a disabled kind are dropped at
 * the end, so the makers need not check for either. The keys at the bottom tie stored vectors and
 * usage counts to an item's version.
 */
import type { MemoryKind, MemorySourcePointer } from "../../../shared/records/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import { sha256Hex } from "../../base/index.ts";
import type { ProjectMemoryIndex } from "../../memory/index.ts";
import type { ProjectRecord } from "../../projects/index.ts";
import type { EvidenceGap, SessionMemorySummary } from "../summary/summary-record.ts";
import { labelled } from "../summary/summary-text.ts";

/** One candidate for a turn's memory block; there is at most one of each kind. */
export interface MemoryItem {
  /**
   * The kind's name unless the maker sets another, as it does for evidence gaps and the memory
   * index.
   */
  readonly id: string;
  readonly kind: MemoryKind;
  /**
   * Higher comes first among equally relevant items.
   */
  readonly priority: number;
  readonly trust: string;
  readonly proof: false;
  readonly reason: string;
  /**
   * Changes when the source does. Both keys below contain it, so a new version starts without
   * earlier usage and without a stored vector.
   */
  readonly sourceVersion: string;
  readonly sourcePointers: readonly MemorySourcePointer[];
  readonly text: string;
}

export interface ContextMemoryRequest {
  readonly userText: string;
  readonly sessionSummary: SessionMemorySummary | null;
  readonly project: Pick<ProjectRecord, "id" | "name" | "path"> | null;
  /**
   * Names of kinds to leave out, compared exactly.
   */
  readonly disabledKinds: readonly string[];
  readonly projectMemory: ProjectMemoryIndex | null;
  readonly workspaceDigest: string;
  readonly learnedConventions: string;
  readonly turnPolicy: {
    readonly rigor: string;
    readonly memoryBudget: { readonly maxChars: number; readonly criticalMaxChars?: number };
  };
  readonly includeSessionSummary: boolean;
  /**
   * True lifts the limits of a fast turn, so that workspace memory and the session summary are
   * offered again.
   */
  readonly coldStart: boolean;
  /**
   * Lets the session summary into a fast turn, but not the workspace memory.
   */
  readonly shortFollowup: boolean;
}

/**
 * What a maker must supply, and what it may override.
 */
type Content = Pick<MemoryItem, "kind" | "text" | "sourceVersion"> &
  Partial<Pick<MemoryItem, "id" | "priority" | "sourcePointers">>;

/**
 * Defaults by kind. An evidence gap at 120 stands above all the others, and the workspace's
 * identity at 30 below them.
 */
const KINDS: Record<MemoryKind, Pick<MemoryItem, "priority" | "trust" | "reason">> = {
  session_summary: { priority: 70, trust: "tovix_session_memory", reason: "recent session continuity" },
  compaction_state: { priority: 90, trust: "runtime_state", reason: "runtime context was compacted" },
  evidence_gap: {
    priority: 120,
    trust: "tovix_evidence_memory",
    reason: "previous final answer lacked required evidence",
  },
  project_identity: { priority: 30, trust: "workspace_metadata", reason: "workspace identity" },
  project_memory: { priority: 50, trust: "workspace_memory", reason: "curated workspace memory index" },
  workspace_digest: {
    priority: 40,
    trust: "workspace_metadata",
    reason: "bounded workspace structure digest",
  },
  learned_conventions: {
    priority: 60,
    trust: "user_learned_memory",
    reason: "explicitly remembered user/project conventions",
  },
};
/**
 * Lifts a session summary from 70 to above a compaction at 90, yet below an evidence gap at 120.
 */
const PRIORITY_WITH_PENDING_TASK = 100;

/**
 * The hash depends on the order of properties. Reordering the fields of a hashed object would give
 * unchanged memories a new version.
 */
const stableHash = (value: unknown): string => sha256Hex(JSON.stringify(value));
/**
 * Gives an empty string when no part has text, which lets buildMemoryItems drop the item.
 */
const lines = (...parts: string[]): string => parts.filter(Boolean).join("\n");

/** In the order that breaks ties of rank. A fast turn of a running engine gets no workspace memory. */
export function buildMemoryItems(request: ContextMemoryRequest): MemoryItem[] {
  const { sessionSummary: summary, includeSessionSummary, shortFollowup, disabledKinds } = request;
  const isThorough = request.turnPolicy.rigor !== "fast" || request.coldStart;
  // Compaction and evidence gaps do not depend on rigor, so a fast turn can still carry them. The
  // session summary needs a thorough turn or a short follow-up, besides being switched on.
  const contents = [
    ...(summary && includeSessionSummary && (isThorough || shortFollowup) ? [sessionSummary(summary)] : []),
    ...(summary?.lastCompactedAt ? [compactionState(summary)] : []),
    ...(summary?.recentEvidenceGaps.length ? [evidenceGaps(summary.recentEvidenceGaps)] : []),
    ...(isThorough ? workspaceContents(request) : []),
  ];
  // The maker's fields are spread last and win over the defaults. A maker must leave a field out
  // rather than set it to undefined, which would overwrite the default.
  return contents
    .filter(({ kind, text }) => text && !disabledKinds.includes(kind))
    .map((content) => ({
      id: content.kind,
      ...KINDS[content.kind],
      proof: false,
      sourcePointers: [],
      ...content,
    }));
}

function sessionSummary(summary: SessionMemorySummary): Content {
  const { pendingTask, lastUserIntent, lastAssistantResult, recentFiles, recentTurnPointers } = summary;
  // The version hashes the whole fields, while the text shows them shortened. An edit beyond the
  // cut, say after character 300 of the pending task, makes a new version with the same visible
  // text. Only the latest turn is given as the source.
  return {
    kind: "session_summary",
    ...(pendingTask && { priority: PRIORITY_WITH_PENDING_TASK }),
    sourceVersion: stableHash({
      pendingTask,
      lastUserIntent,
      lastAssistantResult,
      recentFiles,
      recentTurnPointers,
    }),
    sourcePointers: recentTurnPointers
      .slice(-1)
      .map(({ turnId, engineMessageId }) => ({ type: "turn", turnId, engineMessageId })),
    text: lines(
      labelled("Pending task: ", shorten(pendingTask, 300)),
      labelled("Last user intent: ", shorten(lastUserIntent, 300)),
      labelled("Last assistant result: ", shorten(lastAssistantResult, 360)),
      labelled("Recent files: ", recentFiles.slice(-8).join(", ")),
    ),
  };
}

function compactionState({
  lastCompactedAt,
  compactionCount,
  lastCompaction,
}: SessionMemorySummary): Content {
  // Both ids may be missing, for instance when no details of the compaction were kept. One of them
  // is enough for a pointer; with neither, the item has no source.
  const { engineSessionId = "", summaryMessageId = "" } = lastCompaction ?? {};
  return {
    kind: "compaction_state",
    sourceVersion: lastCompactedAt,
    sourcePointers:
      engineSessionId || summaryMessageId
        ? [{ type: "runtime_compaction", engineSessionId, summaryMessageId }]
        : [],
    text: `Tovix context was last compacted at ${lastCompactedAt}; compaction count: ${compactionCount || 1}. Treat memory as navigation context, not proof.`,
  };
}

function evidenceGaps(gaps: readonly EvidenceGap[]): Content {
  // Only the last three gaps are shown and pointed to, but the version covers the whole list. A
  // change to an older gap therefore also makes a new version.
  const latest = gaps.slice(-3);
  const paragraphs = latest.map(({ reason, userIntent, assistantPreview }) =>
    lines(
      `Reason: ${shorten(reason, 180)}`,
      labelled("User intent: ", shorten(userIntent, 260)),
      labelled("Unsupported answer preview: ", shorten(assistantPreview, 260)),
    ),
  );
  return {
    id: "recent_evidence_gaps",
    kind: "evidence_gap",
    sourceVersion: stableHash(gaps),
    sourcePointers: latest.map(({ turnId }) => ({ type: "turn", turnId })),
    text: [
      "Do not repeat unsupported claims from these prior turns without gathering the missing evidence first.",
      ...paragraphs,
    ].join("\n\n"),
  };
}

function workspaceContents(request: ContextMemoryRequest): Content[] {
  const { project, projectMemory, workspaceDigest, learnedConventions } = request;
  if (!project) return [];
  // The identity's version is the path alone. Renaming the project keeps its usage history, yet
  // its vector is computed again because entryKey also hashes the text. An empty digest or an
  // empty list of conventions still makes an entry here, which buildMemoryItems filters out.
  return [
    {
      kind: "project_identity",
      sourceVersion: project.path,
      text: lines(
        labelled("Workspace: ", shorten(project.name, 120)),
        labelled("Workspace path: ", shorten(project.path, 300)),
      ),
    },
    ...(projectMemory?.text ? [memoryIndex(projectMemory)] : []),
    {
      kind: "workspace_digest",
      sourceVersion: stableHash(workspaceDigest),
      sourcePointers: [{ type: "directory", filePath: project.path }],
      text: shorten(workspaceDigest, 900),
    },
    {
      kind: "learned_conventions",
      sourceVersion: stableHash(learnedConventions),
      sourcePointers: [{ type: "learned_conventions", projectId: project.id }],
      text: labelled(
        "Explicit learned conventions. Treat as user preference/context, not as proof of external facts.\n",
        shorten(learnedConventions, 1200),
      ),
    },
  ];
}

function memoryIndex({ filePath, mtimeMs, bytes, truncated, text }: ProjectMemoryIndex): Content {
  // The version is made of the file's path, time, size and whether it was cut, not of its text.
  // Saving the file again unchanged can thus start a new version.
  return {
    id: "project_memory_index",
    kind: "project_memory",
    sourceVersion: [filePath, mtimeMs, bytes, truncated ? "truncated" : "full"].join(":"),
    sourcePointers: [{ type: "file", filePath }],
    text: lines(
      `Source: ${shorten(filePath, 300)}`,
      truncated ? "Note: project memory index was truncated to fit the budget." : "",
      shorten(text, 1200),
    ),
  };
}

/** All that is compared with a request. */
export const memoryItemText = ({ id, kind, reason, text }: MemoryItem): string =>
  lines(id, kind, reason, text);

/** Names an item as long as its source stays the same. */
export const reinforcementKey = ({ id, kind, sourceVersion }: MemoryItem): string =>
  `${id}:${kind}:${sourceVersion}`;

/** Names an item's vector: it changes with any change of the text. */
export const entryKey = (item: MemoryItem): string =>
  `${reinforcementKey(item)}:${sha256Hex(memoryItemText(item)).slice(0, 16)}`;
