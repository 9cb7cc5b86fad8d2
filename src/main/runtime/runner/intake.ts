import { truncateToolResultForUi } from "../../../shared/turn/index.ts";
import {
  type HostEffect,
  isOverflowError,
  type ReducedEngineEvent,
  type RuntimeDraft,
  reduceOpencodeRuntimeEvent,
} from "../events/index.ts";
import { errorCauseFromEffect, sanitizeError } from "../policy/index.ts";
import { noteRawToolActivity, noteToolDraft } from "./active-tools.ts";
import { failureText, log } from "./background.ts";
import { handleOpencodeCompacted } from "./compaction-effects.ts";
import {
  isEndByPlugin,
  isLeftover,
  isTurnOwnedEngineEvent,
  messageIdOf,
  readEngineEvent,
  subagentSessionOf,
} from "./engine-events.ts";
import { endFruitlessCompactions, takeEngineRetry, takeOverflow } from "./engine-retries.ts";
import { noteRequiredToolDraft } from "./required-tool-state.ts";
import type { RunningTurn } from "./running-turn.ts";
import { armIdleProbe } from "./settle.ts";
import { rememberLatestTodos } from "./todo-gate.ts";
import { noModelTrouble, type Turn } from "./turn.ts";
import { takePermissionRequest, takeQuestion } from "./user-requests.ts";

/** The only way by which an engine event enters a turn. */
export function takeEngineEvent(run: RunningTurn, event: unknown): void {
  const { turn } = run;
  const subagentSession = subagentSessionOf(event);
  turn.added.takeEngineEvent(event);
  if (isLeftover(event, turn)) return;
  if (subagentSession) {
    run.subagents.handleEvent(subagentSession, event);
    return;
  }
  if (isEndByPlugin(event)) return;
  noteOwnership(run, event);
  noteRawToolActivity(turn, event);
  const reduced = reduce(run, event);
  if (!reduced) return;
  if (reduced.progress) noteEngineProgress(run, reduced.effects);
  for (const effect of reduced.effects) carryOut(run, effect);
  run.subagents.registerFromDrafts(reduced.drafts);
  const drafts = reduced.drafts.map((draft) => takeDraft(run, draft));
  run.ingest(reduced.processEvent ? [...drafts, reduced.processEvent] : drafts);
}

/** An event of the turn proves that its prompt has reached the engine. */
function noteOwnership(run: RunningTurn, event: unknown): void {
  const { turn } = run;
  const messageId = messageIdOf(readEngineEvent(event));
  if (messageId) {
    turn.messageIds.add(messageId);
    turn.turnEngineMessageId ??= messageId;
  }
  if (!isTurnOwnedEngineEvent(event)) return;
  turn.sawEngineEvent = true;
  forgetDispatchDoubts(run);
  run.markAccepted("engine_event");
  // Whatever else the engine says may get lost, its end included.
  if (!turn.timers.isArmed("idleProbe")) armIdleProbe(run);
}

function forgetDispatchDoubts({ turn }: RunningTurn): void {
  turn.pendingDispatchFailure = null;
  turn.timers.clear("dispatchFailure", "promptDispatchPending", "promptAcceptance");
}

function reduce(run: RunningTurn, event: unknown): ReducedEngineEvent | null {
  try {
    return reduceOpencodeRuntimeEvent(event, run.turn.eventState);
  } catch (error) {
    log.warn("opencode event reducer failed: %s", failureText(error));
    return null;
  }
}

function noteEngineProgress(run: RunningTurn, effects: readonly HostEffect[]): void {
  const { turn } = run;
  forgetDispatchDoubts(run);
  // A failed engine reports that it is idle, or fails once more: neither means that it has recovered.
  if (!effects.some(({ kind }) => kind === "complete" || kind === "error")) {
    turn.pendingTransientFailure = null;
    turn.timers.clear("transientFailure");
  }
  run.noteProgress();
}

function carryOut(run: RunningTurn, effect: HostEffect): void {
  const { turn } = run;
  const { unmendedOverflow } = turn.modelTrouble;
  switch (effect.kind) {
    case "assistant_text":
      turn.collectedOutput += effect.text;
      noteWords(turn, effect.text);
      run.liveness.armResponseTimer();
      break;
    case "permission":
      takePermissionRequest(run, effect);
      break;
    case "question":
      takeQuestion(run, effect);
      break;
    case "complete":
      // With a failure pending it is the recovery that decides how the turn ends.
      if (turn.pendingTransientFailure) break;
      if (unmendedOverflow) run.fail(sanitizeError(unmendedOverflow.message), unmendedOverflow);
      else
        run.scheduleComplete({ code: effect.code, output: turn.collectedOutput.trim(), interrupted: false });
      break;
    case "context_compacted":
      turn.modelTrouble.unmendedOverflow = undefined;
      handleOpencodeCompacted(run, effect);
      endFruitlessCompactions(run, unmendedOverflow);
      break;
    case "error": {
      const raw = effect.message || "Engine error";
      const cause = errorCauseFromEffect(effect, raw);
      if (isOverflowError(effect.cause)) takeOverflow(run, raw, cause);
      else run.fail(sanitizeError(raw), cause);
      break;
    }
    case "retry":
      takeEngineRetry(run, effect);
      break;
    case "usage":
      // The summary that shortens the context is a step too, but only one with tool calls lets the turn go on.
      if (effect.stopReason !== "tool-calls") break;
      turn.modelTrouble = noModelTrouble();
      if (turn.stepsSinceCompaction !== null) turn.stepsSinceCompaction += 1;
      break;
  }
}

function noteWords(turn: Turn, text: string): void {
  if (!text.trim() && turn.owesWords) return;
  turn.lastWords = turn.owesWords ? text : turn.lastWords + text;
  turn.owesWords = false;
}

/** Learns from a draft of the engine, and gives it the form in which the orchestrator takes it. */
function takeDraft(run: RunningTurn, draft: RuntimeDraft): RuntimeDraft {
  const { turn } = run;
  if (draft.type === "todo.updated") rememberLatestTodos(turn, draft.payload.todos);
  // The engine closes requests by itself too; one that no longer exists must not hold the turn open.
  if (draft.type === "permission.resolved") turn.pendingPermissions.delete(draft.payload.requestId);
  if (draft.type === "user_question.resolved") turn.pendingQuestions.delete(draft.payload.requestId);
  if (!draft.type.startsWith("tool.")) return draft;
  noteRequiredToolDraft(run.requiredTools, draft);
  noteToolDraft(turn, draft);
  if (draft.type !== "tool.done" || !draft.payload.content) return draft;
  const { content, ...payload } = draft.payload;
  return { ...draft, payload: { ...payload, result: truncateToolResultForUi(content) } };
}
