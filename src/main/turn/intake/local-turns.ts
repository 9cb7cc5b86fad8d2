/*
 * Answers a message with words that the caller already has, without asking the engine. If the
 * conversation is free and nothing would be overtaken, the turn runs at once; otherwise the
 * message waits in the queue together with its answer. A run fills the conversation's shared state
 * first, then admits the turn, binds the admission, commits the user's message and ends with the
 * given answer. That order matters, because the later steps read the turn id, the payload and the
 * start time from the state.
 */
import type { Attachment } from "../../../shared/records/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import type { TurnInput } from "../../store/index.ts";
import {
  beginTurnState,
  isConversationFree,
  type LocalTurnMethods,
  type LocalTurnOptions,
  newTurnId,
  type TurnCore,
  type TurnStartResult,
  type TurnState,
  type UserCommitted,
} from "../model/index.ts";
import { initializeTurnEvidenceState } from "../recovery/evidence-context.ts";
import { guardLocalAssistantTurn, refuseKnownTurn } from "../start/index.ts";
import { bindAdmission } from "../start/open-turn.ts";
import { endWithOwnAnswer } from "../start/own-answer.ts";
import { createPromptAnswers } from "./prompt-answers.ts";
import { createRuntimeControl } from "./runtime-control.ts";
import { EMPTY, NO_SESSION } from "./send-message.ts";
import { createQueueItem, enqueueMessage, wouldOvertake } from "./turn-admission.ts";

/** Turns that are answered without the engine, and what the user and the engine say besides messages. */
export function createLocalTurnMethods(core: TurnCore): LocalTurnMethods {
  return {
    ...createPromptAnswers(core),
    ...createRuntimeControl(core),

    async completeLocalAssistantTurn(sessionId, rawText, files = [], options = {}) {
      const session = core.services.sessionManager.findById(sessionId);
      if (!session) return NO_SESSION;
      const text = rawText.trim();
      if (!text && files.length === 0) return EMPTY;
      // A free conversation is not enough: if earlier messages still wait, this one has to line up
      // behind them.
      const isNext = isConversationFree(core._state(sessionId)) && !wouldOvertake(core, sessionId, options);
      // An item from the queue has had its wait, so it skips the test. Otherwise it could be
      // queued again instead of run.
      if (options.fromQueue || isNext) return guardLocalAssistantTurn(core, session, text, files, options);
      const { assistant = "", scheduledDraft = null, turnId = null } = options;
      // The answer travels inside the queue item, since nobody will be there to supply it when its
      // turn comes.
      const localAssistant = { assistant, scheduledDraft, turnId };
      // When the user's side is not to be recorded, the waiting item isn't shown as something the
      // user typed.
      const queueVisibility = options.recordUser === false ? "background" : "composer";
      const item = createQueueItem(core, text, files, { ...options, localAssistant, queueVisibility });
      return enqueueMessage(core, session, item, { metadata: { fromQueue: true, localAssistant: true } });
    },

    async _startLocalAssistantTurn(session, text, files, options) {
      return startLocalTurn(core, session, text.trim(), files, options);
    },

    async admitExternalCommand(envelope, checks = {}) {
      // A caller may know a reason to refuse; that a conversation is there and the owner's is for us to find out.
      const refusals = Object.entries(checks).filter(([, passed]) => passed === false);
      return core.externalCommandRuntime.admit(envelope, Object.fromEntries(refusals));
    },
  };
}

/** Runs without a wait, so the conversation is free again when it returns. The guard then starts what waits. */
function startLocalTurn(
  core: TurnCore,
  session: SessionRecord,
  text: string,
  files: readonly Attachment[],
  options: LocalTurnOptions,
): TurnStartResult {
  const { attachments, evidence } = core.services;
  const { id: sessionId } = session;
  // An admission counts only for the conversation that it was made for. One of another session is
  // ignored, and the turn is admitted anew.
  const given = options.admittedTurnInput?.sessionId === sessionId ? options.admittedTurnInput : null;
  const displayFiles = attachments.mergeDisplayFileMetadata(files, options.displayFiles);
  // The id of the admission wins over the one in the options. An empty id counts as none and is
  // replaced by a new one.
  const turnId = given?.turnId ?? (options.turnId || newTurnId());
  const state = core._state(sessionId);
  beginTurnState(state, { turnId, options, modelRoute: null });
  initializeTurnEvidenceState(evidence, state);
  core.taskRunRuntime.begin(sessionId, text, { localAssistant: true });
  // Has to be set before the admission and the commit, which both take the text and the files from
  // here.
  state.currentPayload = { rawText: text, text, files, displayFiles };

  const admitted = given ?? admitLocalTurn(core, session, state, options);
  // Only a fresh admission can turn out to belong to a turn that is already known. One that was
  // handed in is expected to exist, so it isn't checked.
  const known = given ? null : refuseKnownTurn(core, session, state, admitted);
  if (known) return known;
  bindAdmission(core, state, admitted, "local");
  // Null tells the caller that no message of the user was recorded or announced.
  const userCommitted = options.recordUser === false ? null : commitLocalMessage(core, state);
  const refusal = endWithOwnAnswer(core, session, {
    assistant: (options.assistant ?? "").trim(),
    scheduledDraft: options.scheduledDraft ?? null,
    isUnprompted: options.recordUser === false,
  });
  if (refusal) return refusal;
  return { ok: true, turnId, userCommitted, localAssistant: true };
}

function admitLocalTurn(
  core: TurnCore,
  session: SessionRecord,
  { turnId, currentPayload, startedAt }: TurnState,
  options: LocalTurnOptions,
): TurnInput {
  // The source turn is passed on only if the options name it, so a missing one stays distinct from
  // an explicit null.
  return core._admitTurnInput(session, {
    turnId: turnId ?? newTurnId(),
    delivery: options.fromQueue ? "queue" : "local",
    status: "admitted",
    userText: currentPayload?.text ?? "",
    files: currentPayload?.displayFiles ?? [],
    metadata: { fromQueue: options.fromQueue === true, localAssistant: true },
    createdAt: startedAt,
    repeatedTurnId: options.repeatedTurnId,
    ...("sourceTurnId" in options && { sourceTurnId: options.sourceTurnId ?? null }),
  });
}

function commitLocalMessage(core: TurnCore, state: TurnState): UserCommitted {
  const { sessionId, turnId, currentPayload } = state;
  const { rawText: text = "", displayFiles = [] } = currentPayload ?? {};
  // Stored before the event goes out, so whoever reacts to the event finds the message in the
  // transcript.
  if (turnId) core.transcriptStore.commitUserMessage(sessionId, { text, files: displayFiles, turnId });
  // An empty list is announced as null, though the transcript gets the list itself.
  const committed = { text, files: displayFiles.length ? displayFiles : null };
  core._emit(sessionId, "user.committed", committed);
  return committed;
}
