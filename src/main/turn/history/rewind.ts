import type { TurnRecord } from "../../../shared/records/index.ts";
import { errorMessage } from "../../base/index.ts";
import { turnIdOf } from "../../store/index.ts";
import type { TurnCore, TurnRunner } from "../model/index.ts";
import { type BUSY, changeHistory } from "./reservation.ts";

export type RewindResult =
  | { readonly ok: true; readonly removed: number }
  | { readonly ok: false; readonly error: "REWIND_ENGINE_FAILED"; readonly detail?: string }
  | typeof BUSY;

/** What a rewind takes away. */
interface Cut {
  /** The turn of the first stored message that goes. */
  readonly turnId: string;
  readonly hasTurn: (turnId: string) => boolean;
  readonly turns: readonly Pick<TurnRecord, "turnId" | "fileChanges">[];
  /** The engine's names for the answers that go: prompts of earlier versions don't name their turn. */
  readonly engineMessageIds: ReadonlySet<string>;
}

const ENGINE_FAILED = { ok: false, error: "REWIND_ENGINE_FAILED" } as const;

/**
 * Removes the request that a turn answers, all attempts at it and all that followed. Engine and transcript go back
 * together or not at all.
 */
export function rewindConversation(core: TurnCore, sessionId: string, turnId: string): Promise<RewindResult> {
  return changeHistory(core, sessionId, async (): Promise<RewindResult> => {
    const cut = findCut(core, sessionId, turnId);
    if (!cut) return { ok: true, removed: 0 };
    const engine = await revertEngine(core, sessionId, cut);
    if (!engine.ok) return engine;
    try {
      return { ok: true, removed: cutTranscript(core, sessionId, cut) };
    } catch (error) {
      await engine.reverted?.unrevert();
      throw error;
    }
  });
}

function findCut({ services: { sessionManager } }: TurnCore, sessionId: string, turnId: string): Cut | null {
  const { turns } = sessionManager;
  const messages = sessionManager.getConversation(sessionId);
  const attempts = [turns.firstAttemptOf(turnId), turnId];
  const stored = messages.map((message) => turnIdOf(message) ?? "");
  const first = stored.find((id) => attempts.includes(id));
  if (!first) return null;
  const gone = messages.slice(stored.indexOf(first));
  const turnIds = new Set(gone.map(turnIdOf));
  return {
    turnId: first,
    hasTurn: (id) => turnIds.has(id) || turnIds.has(turns.firstAttemptOf(id)),
    turns: gone.flatMap((message) => {
      const id = message.role === "assistant" && turnIdOf(message);
      return id ? { turnId: id, fileChanges: message.record?.fileChanges ?? [] } : [];
    }),
    engineMessageIds: new Set(gone.map(({ record }) => record?.engineMessageId ?? "")),
  };
}

/** `reverted` is null when the engine holds nothing of what goes. */
async function revertEngine(
  { services: { sessionManager, engine } }: TurnCore,
  sessionId: string,
  cut: Cut,
): Promise<{ readonly ok: true; readonly reverted: TurnRunner | null } | (RewindResult & { ok: false })> {
  if (!sessionManager.findById(sessionId)?.agentResumeId) return { ok: true, reverted: null };
  try {
    const { runner } = await engine.ensureSessionRunner(sessionId, { spawn: true });
    if (!runner) return ENGINE_FAILED;
    const first = await firstEngineMessageOf(runner, cut);
    if (!first) return { ok: true, reverted: null };
    return (await runner.revert(first)) ? { ok: true, reverted: runner } : ENGINE_FAILED;
  } catch (error) {
    return { ...ENGINE_FAILED, detail: errorMessage(error) };
  }
}

/** Reads the engine's history from its end, back to the first prompt of a turn that stays. */
async function firstEngineMessageOf(runner: TurnRunner, cut: Cut): Promise<string | null> {
  let first: string | null = null;
  let before: string | null = null;
  do {
    const page = await runner.getConversationPage({ before });
    for (const { turnId, engineMessageId } of page.conversation.toReversed()) {
      if (turnId && !cut.hasTurn(turnId)) return first;
      if (turnId || cut.engineMessageIds.has(engineMessageId)) first = engineMessageId;
    }
    before = page.nextBefore;
  } while (before);
  return first;
}

function cutTranscript(core: TurnCore, sessionId: string, cut: Cut): number {
  const { sessionManager, eventBus, context, workspace } = core.services;
  // First: a summary that is lost in vain costs little, one that outlives its turns brings them back.
  context.forgetTurns(sessionId, cut.hasTurn);
  const removed = sessionManager.deleteMessagesFromTurn(sessionId, cut.turnId);
  workspace.noteTakenBack(sessionId, cut.turns);
  eventBus.forgetRecent(sessionId);
  const state = core._state(sessionId);
  state.outcomeUnknownTurns = state.outcomeUnknownTurns.filter(({ turnId }) => !cut.hasTurn(turnId));
  return removed;
}
