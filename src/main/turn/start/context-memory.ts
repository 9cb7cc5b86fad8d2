/*
 * Gathers what the conversation and its workspace remember for one turn, and decides whether the
 * engine needs to be told again. The task contract and the engine's continuity settle which
 * sources are read; the context service builds the memory from them. The memory is returned with a
 * trace that leaves out its texts and says whether it was a repeat.
 */
import type { ContextMemory, ContextMemoryItem, ContextMemoryTrace } from "../../../shared/records/index.ts";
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
  // An active contract that names no relation counts as new; an inactive one does not, whatever
  // its relation.
  const isNewTask =
    taskContract.active === true && (taskContract.intentContract?.relation ?? "new") === "new";
  // A "fast" turn skips the project's files unless the engine lacks its history, has just had it
  // replayed, or the message is a short follow-up.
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
    learnedConventions: folder ? context.readOwnConventions(session.projectId) : "",
    turnPolicy,
    includeSessionSummary: !isNewTask && !rehydrated && !shortFollowup,
    coldStart,
    shortFollowup,
  });
  // Building the memory takes time in which the turn may have ended.
  mustBeCurrent(turn);
  // An empty memory is not a known one, even if its fingerprint is the stored one.
  const isKnown = memory.text !== "" && memory.fingerprint === sessionSummary?.lastContextMemoryFingerprint;
  // An engine that started cold or was rehydrated can't be relied on to hold the earlier text, so
  // an equal fingerprint does not count there.
  const deduped = isKnown && !coldStart && !rehydrated;
  return { memory, trace: traceOf(memory, sessionSummary?.contextEpoch ?? 0, deduped) };
}

function traceOf(memory: ContextMemory, contextEpoch: number, deduped: boolean): ContextMemoryTrace {
  // Takes `text` out, so that the spread of `facts` can't bring it into the trace.
  const { text, items, skipped, ...facts } = memory;
  const chosen = { items: items.map(itemTrace), skipped: skipped.map(itemTrace) };
  return { injected: text !== "", ...chosen, ...facts, contextEpoch, deduped };
}

/** Without the text, which would be stored again with each turn. */
function itemTrace(item: ContextMemoryItem): ContextMemoryItem {
  const { id, kind, reason, trust, proof, sourceVersion, sourcePointers, size, skipReason } = item;
  const ranking = { relevance: item.relevance, semanticRelevance: item.semanticRelevance };
  return {
    id,
    kind,
    reason,
    trust,
    proof,
    ...ranking,
    sourceVersion,
    sourcePointers,
    size,
    ...(skipReason && { skipReason }),
  };
}
