import type { LooseRecord } from "../../../shared/runtime-events/index.ts";
import { listOf, recordOf } from "../../../shared/values/index.ts";
import type { EnginePayload, TurnRunner } from "../model/index.ts";
import { mustBeCurrent, type StartingTurn } from "./starting-turn.ts";

/** Gives the payload the character that the conversation has. Without one the turn runs as the plain assistant. */
export async function compileCharacterContext(
  turn: StartingTurn,
  runner: TurnRunner,
  payload: EnginePayload,
): Promise<void> {
  const { core, session, state } = turn;
  const answer = await core.services.characterWorlds.compileTurnContext({ core, session, state, runner });
  mustBeCurrent(turn);
  const compiled = answer?.status === "compiled" ? answer : null;
  payload.characterContext = compiled;
  const snapshot = state.characterWorldsSnapshot;
  if (snapshot?.snapshotStatus !== "ready") return;
  payload.trace.characterContext = compiled
    ? compiledTrace(compiled, snapshot)
    : {
        status: "native",
        revisionId: snapshot.characterRevisionId,
        ...(state.characterWorldsPolicyReason && { policyReason: state.characterWorldsPolicyReason }),
      };
}

/** What was applied, without the card's content. */
function compiledTrace(compiled: LooseRecord, snapshot: LooseRecord): LooseRecord {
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
    activatedEntryCount: listOf(compiled.activatedWorldEntries).length,
    worldBookBindings: worldBooksOf(compiled, snapshot),
    compiledAt: new Date().toISOString(),
    ...(compiled.persona ? { persona: compiled.persona } : {}),
  };
}

function worldBooksOf(compiled: LooseRecord, snapshot: LooseRecord): LooseRecord[] {
  const bound = listOf(snapshot.worldBookBindings).map(recordOf);
  if (bound.length)
    return bound.flatMap((binding) =>
      binding ? [{ revisionId: binding.worldBookRevisionId, scope: binding.scope }] : [],
    );
  const revisionId = recordOf(compiled.worldBook)?.revisionId;
  return revisionId ? [{ revisionId, scope: "character" }] : [];
}
