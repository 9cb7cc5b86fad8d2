import { type CodedMessage, firstFiles } from "../../../shared/values/index.ts";
import { pickModelId } from "../../config/index.ts";
import { defuseLayerTags } from "../../engine-text/index.ts";
import type { PrivateNews } from "../../files/index.ts";
import { taskContractEventPayload } from "../../tasks/index.ts";
import { notesOnAlike } from "../finish/terminal/late-private.ts";
import { type EnginePayload, isUnprompted, speakerOf } from "../model/index.ts";
import { failTurn, mustBeCurrent, noticeSink, type StartingTurn } from "./starting-turn.ts";

/** A conversation whose own choice of a model is gone is answered by the current one. */
export function tellGoneModel(turn: StartingTurn): void {
  const { route, core } = turn;
  if (route.reason !== "chosen_model_gone") return;
  const model = route.model?.label || pickModelId(core.services.models.resolveTovixEnv());
  noticeSink(turn)({ code: "chosenModelGone", params: { model }, level: "warning", panel: true, done: true });
}

/**
 * What the user keeps private and has moved or copied themselves. Of what is nowhere, only they know whether it is elsewhere. What has been
 * closed stands below the answer: among the steps, which are folded, they would hardly see it.
 */
export function tellPrivateNews(turn: StartingTurn, news: PrivateNews | null): void {
  const { core, state } = turn;
  const amongSteps = (note: CodedMessage) =>
    noticeSink(turn)({ ...note, level: "warning", panel: true, done: true });
  const belowAnswer = (note: CodedMessage) => {
    state.notesForAnswer = [...state.notesForAnswer, note];
  };
  const tell = (show: typeof belowAnswer, code: string, names: readonly string[] = []) => {
    if (names.length > 0) show({ code, params: { names: firstFiles(names) } });
  };
  const lost = news?.lost.filter((name) => !core.services.workspace.hasUserRemoved(name));
  tell(amongSteps, "privatePlaceLost", lost);
  tell(belowAnswer, "privatePlaceFound", news?.closed);
  for (const { isClosed, ...note } of notesOnAlike(news?.alike ?? []))
    (isClosed ? belowAnswer : amongSteps)(note);
}

/** Tells everyone that the turn runs, and what shaped it. */
export function announceTurn(
  { core, session, state, options, turnId }: StartingTurn,
  payload: EnginePayload,
): void {
  const { trace, turnPolicy, rawText } = payload;
  const memory = trace.contextMemory;
  const speaker = speakerOf(state);
  const { taskType, rigor, requiresFreshness, requiresSourceCoverage } = turnPolicy;
  core._emit(session.id, "turn.started", {
    text: rawText,
    ...(isUnprompted(state) && { unprompted: true }),
    ...(speaker !== null && { speaker }),
    queueLength: state.queue.length,
    engine: {
      textChanged: payload.text !== rawText,
      preflightTextChanged: trace.preflightTextChanged,
      customEngineText: trace.customEngineText,
      rehydrated: trace.rehydrated,
      shortFollowupContext: trace.shortFollowupContext,
      contextMemory: memory && {
        injected: memory.injected,
        itemCount: memory.items.length,
        skippedCount: memory.skipped.length,
        diagnostics: memory.diagnostics,
        fingerprint: memory.fingerprint,
        contextEpoch: memory.contextEpoch,
        deduped: memory.deduped,
        totalChars: memory.totalChars,
      },
      dependencyAdvisory: trace.dependencyAdvisory,
      capabilityReadiness: trace.capabilityReadiness,
      capabilityContext: trace.capabilityContext && {
        ...trace.capabilityContext,
        error: trace.capabilityContext.error ?? "",
      },
      taskContract: trace.taskContract,
      ...(trace.preTurnCompaction && { preTurnCompaction: trace.preTurnCompaction }),
    },
    taskContract: state.taskContract && taskContractEventPayload(state.taskContract),
    turnPolicy: { taskType, rigor, requiresFreshness, requiresSourceCoverage },
  });
  core._replaceRetriedAnswers(session.id, turnId, options, false);
}

const DENIED = "A configured security hook denied this turn.";

/** The user's own programs have the last word before the engine gets the turn. */
export async function askDispatchHooks(turn: StartingTurn, payload: EnginePayload): Promise<void> {
  if (process.env.TOVIX_PUBLIC_HOOKS_V1 === "0") return;
  const { core, session, turnId, admitted } = turn;
  const outcome = await core.services.hooks.run("turn.before_dispatch", {
    sessionId: session.id,
    turnId,
    taskRunId: payload.taskRunId,
    principalId: admitted.ownerScope ?? "",
    text: payload.text,
    files: payload.displayFiles,
  });
  mustBeCurrent(turn);
  if (!outcome.allow) {
    const code = "PUBLIC_HOOK_DENIED";
    const error = outcome.reason || DENIED;
    await failTurn(
      turn,
      { assistant: "", code, errorCode: code, error, errorParams: { detail: outcome.reason ?? "" } },
      { error: code, hookDecision: outcome },
    );
  }
  // A program's words must not read as a layer of ours.
  if (outcome.contextAppend) payload.text += `\n\n${defuseLayerTags(outcome.contextAppend)}`;
}
