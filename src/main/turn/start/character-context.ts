import type { CharacterContext, CharacterWorldsSnapshot } from "../../../shared/records/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import { listOf, recordOf } from "../../../shared/values/index.ts";
import type { EnginePayload } from "../model/index.ts";
import { factsOf } from "../model/index.ts";
import { mustBeCurrent, type StartingTurn } from "./starting-turn.ts";

/** Gives the payload the character that the conversation has. Without one the turn runs as the plain assistant. */
export async function compileCharacterContext(turn: StartingTurn, payload: EnginePayload): Promise<void> {
  const { core, session, state } = turn;
  const snapshot = state.characterWorldsSnapshot;
  const { context, policyReason } = await core.services.characterWorlds.compileTurnContext({
    turn: factsOf(state),
    session,
    snapshot,
    model: turn.route.execution ?? null,
  });
  mustBeCurrent(turn);
  const compiled = context?.status === "compiled" ? context : null;
  payload.characterContext = compiled;
  if (snapshot?.snapshotStatus !== "ready") return;
  payload.trace.characterContext = compiled
    ? compiledTrace(compiled, snapshot)
    : {
        status: "native",
        revisionId: snapshot.characterRevisionId,
        ...(policyReason && { policyReason }),
      };
}

/** What was applied, without the card's content. */
function compiledTrace(compiled: CharacterContext, snapshot: CharacterWorldsSnapshot): LooseRecord {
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

function worldBooksOf(compiled: CharacterContext, snapshot: CharacterWorldsSnapshot): LooseRecord[] {
  const bound = listOf(snapshot.worldBookBindings).map(recordOf);
  if (bound.length)
    return bound.flatMap((binding) =>
      binding ? [{ revisionId: binding.worldBookRevisionId, scope: binding.scope }] : [],
    );
  const revisionId = recordOf(compiled.worldBook)?.revisionId;
  return revisionId ? [{ revisionId, scope: "character" }] : [];
}
