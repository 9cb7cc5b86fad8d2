import type { ContextMemoryItem } from "../../../shared/records/index.ts";
import { listOf, textOf } from "../../../shared/values/index.ts";
import type { ContextMemory, ContextMemoryTrace, SessionSummaryRecord } from "../model/index.ts";
import { mustBeCurrent, type StartingTurn } from "./starting-turn.ts";
import type { TurnIntelligence } from "./turn-intelligence.ts";

export interface TurnMemory {
  readonly memory: ContextMemory;
  readonly trace: ContextMemoryTrace;
}

/** How the engine's own memory stands at this turn. */
export interface EngineContinuity {
  readonly coldStart: boolean;
  readonly rehydrated: boolean;
  readonly shortFollowup: boolean;
}

const PROJECT_MEMORY_MAX_CHARS = 1500;
const MAX_SOURCE_POINTERS = 5;

/** Kinds that tell of the task before, which a task of its own must not inherit. */
const CONTINUITY_KINDS = ["session_summary", "evidence_gap", "compaction_state"];

/** Recalls what the conversation and its workspace remember that helps with this turn. */
export async function recallContextMemory(
  turn: StartingTurn,
  { taskContract, turnPolicy, sessionSummary }: TurnIntelligence,
  continuity: EngineContinuity,
): Promise<TurnMemory> {
  const { core, session, project, rawText } = turn;
  const { context } = core.services;
  const { coldStart, rehydrated, shortFollowup } = continuity;
  const isNewTask =
    taskContract.active === true && (taskContract.intentContract?.relation ?? "new") === "new";
  const loadsProject =
    Boolean(project?.path) && (turnPolicy.rigor !== "fast" || coldStart || rehydrated || shortFollowup);
  const folder = loadsProject ? (project?.path ?? "") : "";
  const { disabledKinds } = context.readMemoryPreferences(session.projectId);

  const memory = await context.buildContextMemoryAsync({
    userText: rawText,
    sessionSummary,
    project,
    disabledKinds: isNewTask ? [...disabledKinds, ...CONTINUITY_KINDS] : disabledKinds,
    projectMemory: folder
      ? context.readProjectMemoryIndex(folder, { maxChars: PROJECT_MEMORY_MAX_CHARS })
      : null,
    workspaceDigest: folder ? context.buildWorkspaceDigest(folder) : "",
    learnedConventions: folder ? context.readLearnedConventions(session.projectId) : "",
    turnPolicy,
    includeSessionSummary: !isNewTask && !rehydrated && !shortFollowup,
    coldStart,
    shortFollowup,
  });
  mustBeCurrent(turn);
  const deduped = !coldStart && !rehydrated && isKnown(memory, sessionSummary);
  return { memory, trace: traceOf(memory, Number(sessionSummary?.contextEpoch) || 0, deduped) };
}

const isKnown = ({ fingerprint }: ContextMemory, summary: SessionSummaryRecord | null): boolean =>
  Boolean(fingerprint) && fingerprint === summary?.lastContextMemoryFingerprint;

function traceOf(memory: ContextMemory, contextEpoch: number, deduped: boolean): ContextMemoryTrace {
  return {
    injected: Boolean(memory.text),
    items: memory.items.map(itemTrace),
    skipped: memory.skipped.map(skippedTrace),
    diagnostics: memory.diagnostics ?? null,
    fingerprint: memory.fingerprint || "",
    contextEpoch,
    deduped,
    totalChars: memory.totalChars,
  };
}

const pointersOf = (item: ContextMemoryItem) => listOf(item.sourcePointers).slice(0, MAX_SOURCE_POINTERS);

function itemTrace(item: ContextMemoryItem): ContextMemoryItem {
  return {
    id: item.id,
    kind: item.kind,
    reason: item.reason,
    trust: item.trust ?? "unknown",
    proof: Boolean(item.proof),
    relevance: Number(item.relevance) || 0,
    semanticRelevance: Number(item.semanticRelevance) || 0,
    sourceVersion: textOf(item.sourceVersion),
    sourcePointers: pointersOf(item),
    size: item.size,
  };
}

function skippedTrace(item: ContextMemoryItem): ContextMemoryItem {
  return {
    id: item.id,
    kind: item.kind,
    reason: item.reason,
    skipReason: item.skipReason,
    relevance: item.relevance,
    sourceVersion: item.sourceVersion,
    sourcePointers: pointersOf(item),
    size: item.size,
  };
}
