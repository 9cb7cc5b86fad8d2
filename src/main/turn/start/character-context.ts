/*
 * Compiles the character that was fixed when the message was admitted, and puts it into the engine
 * payload and the turn's state. The snapshot in the state decides whether anything is loaded; the
 * result goes to the payload for the engine and, without the card's content, to the trace. The
 * turn is checked again after the compilation, before its result is written anywhere.
 */
import type { LooseRecord } from "../../../shared/values/index.ts";
import type { CompiledCharacterContext } from "../../character-worlds/index.ts";
import type { TurnBinding } from "../../store/index.ts";
import type { EnginePayload, TurnRunner } from "../model/index.ts";
import { mustBeCurrent, type StartingTurn } from "./starting-turn.ts";

/**
 * Gives the payload the character that the message was admitted with. When that fails the turn runs as the plain
 * assistant, and the trace has the reason for the user. A turn without a character does not load the area.
 */
export async function compileCharacterContext(
  turn: StartingTurn,
  payload: EnginePayload,
  runner: TurnRunner,
): Promise<void> {
  const { core, state, turnId } = turn;
  const snapshot = state.characterWorldsSnapshot;
  // Cleared first, so the early return below leaves no character in the payload.
  payload.characterContext = null;
  if (snapshot?.snapshotStatus !== "ready") return;
  const { turns } = core.services.sessionManager;
  const character = await core.services.characterWorlds.compileTurnContext({
    ownerScope: state.admittedTurnInput?.ownerScope ?? null,
    sessionId: state.sessionId,
    turnId,
    snapshot,
    rawText: payload.rawText,
    engineText: payload.text,
    // Two turns with the same first attempt are attempts at one message, so the earlier one is
    // replaced by this one.
    isReplaced: (earlier) => turns.firstAttemptOf(earlier) === turns.firstAttemptOf(turnId),
    taskContract: payload.taskContract,
    model: payload.model ?? runner.spawnOptions?.model ?? null,
  });
  // The turn may have ended during the wait; a late result must not reach its state.
  mustBeCurrent(turn);
  const { context, policyReason } = character;
  state.characterTurn = character;
  payload.characterContext = context;
  payload.trace.characterContext = context
    ? compiledTrace(context, snapshot)
    : { status: "native", revisionId: snapshot.characterRevisionId, ...(policyReason && { policyReason }) };
}

/** What was applied, without the card's content. */
function compiledTrace(compiled: CompiledCharacterContext, snapshot: TurnBinding): LooseRecord {
  const { fingerprint, expressionProfile, activatedFields, omitted, warnings, tokenEstimate } = compiled;
  return {
    status: "compiled",
    fingerprint,
    revisionId: snapshot.characterRevisionId,
    expressionProfile,
    activatedFields,
    omitted,
    warnings,
    tokenEstimate,
    activatedEntryCount: compiled.activatedWorldEntries.length,
    worldBookBindings: worldBooksOf(compiled, snapshot),
    compiledAt: new Date().toISOString(),
    ...(compiled.persona && { persona: compiled.persona }),
  };
}

/**
 * A snapshot of schema version 2 lists its books itself, each with a scope. Others have at most
 * the one compiled book, which is noted under the scope "character".
 */
function worldBooksOf({ worldBook }: CompiledCharacterContext, snapshot: TurnBinding): LooseRecord[] {
  if (snapshot.schemaVersion === 2)
    return snapshot.worldBookBindings.map((book) => ({
      revisionId: book.worldBookRevisionId,
      scope: book.scope,
    }));
  return worldBook ? [{ revisionId: worldBook.revisionId, scope: "character" }] : [];
}
