/*
 * Adds a message to a turn that is already running. A claim pins down the turn, its dispatch and
 * its runner; attachments are then read and the text is layered while the runner waits on a
 * promise for the result. Since each wait may outlast the turn, the claim is checked again before
 * anything is recorded. Once the runner has taken the message, recordSteer numbers it, stores it
 * and emits the events; refused permissions with words use that last step alone.
 */
import type { Attachment } from "../../../shared/records/index.ts";
import { appendTimelineNotice } from "../../../shared/turn/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { addLayersToEngineText, tellChangedCard } from "../../engine-text/index.ts";
import { withOpenCopies } from "../../files/index.ts";
import {
  isActiveTurnPhase,
  type Preflight,
  type TurnCore,
  type TurnRunner,
  type TurnState,
  type TurnSteerMethods,
} from "../model/index.ts";
import { currentDateTime } from "../start/clock-line.ts";
import { allowImageFileParts, engineTextOfUser } from "../start/index.ts";

const log = getLogger("turn-orchestrator");

const NOT_STEERED = { ok: false } as const;

/** The turn, dispatch and runner that a message is aimed at. */
interface SteerClaim {
  readonly state: TurnState;
  readonly turnId: string;
  readonly runner: TurnRunner;
  /** False once anything of it has changed: after a wait nothing may be recorded then. */
  isActive(): boolean;
}

/** Puts a message into the turn that runs. What can't be put there is queued by the caller. */
export function createTurnSteerMethods(core: TurnCore): TurnSteerMethods {
  return {
    async _trySteer(session, text, files, options) {
      const claim = claimRunningTurn(core, session.id);
      if (!claim) return NOT_STEERED;
      const { state, turnId, runner } = claim;
      // The choice made for the running turn wins; the models are asked only when its payload has
      // none.
      const nativeImages =
        state.enginePayload?.allowImageFileParts ?? allowImageFileParts(core.services.models, { ok: true });
      try {
        const workspace = core.services.projectManager.find(session.projectId)?.path ?? "";
        const open = withOpenCopies(files, workspace, session.id);
        // Empty text is filtered out, so a message of one file yields just its path, with no
        // leading line break.
        const words = [text, ...open.map(({ path }) => path)].filter(Boolean).join("\n");
        const read = readAttachments(core, claim, text, open, { nativeVision: nativeImages });
        // The runner is handed this promise, not the finished message, so steer is called before
        // the attachments are read. It resolves to null when the turn ended meanwhile.
        const message = read.then((message) => {
          if (!message || !claim.isActive()) return null;
          // The turn began with the time at its start, from which "in five minutes" would be counted.
          const revisionId = state.characterWorldsSnapshot?.characterRevisionId;
          const changedCard = revisionId && core.services.characterDrafts.changedCardOf(revisionId);
          const news = [currentDateTime(), ...(changedCard ? [tellChangedCard(changedCard)] : [])];
          const told = addLayersToEngineText(message.text, { platformContext: news.join("\n\n") });
          return { ...message, text: told, words, allowImageFileParts: nativeImages };
        });
        // Waits for the message too, even if the runner declines early, so that a failed read ends
        // in the catch below and not as an unhandled rejection.
        const [isTaken] = await Promise.all([runner.steer(message), message]);
        if (!isTaken) return NOT_STEERED;
      } catch (error) {
        log.warn("steer failed: session=%s %s", session.id, errorMessage(error));
        return NOT_STEERED;
      }
      // The runner has the message, so the result must be ok: otherwise the caller would queue it
      // and it would run twice. Nothing is recorded, and there is no steerSeq.
      if (!claim.isActive()) {
        log.warn("steered turn ended meanwhile: session=%s turn=%s", session.id, turnId);
        return { ok: true, steered: true, steerOrphaned: true, turnId };
      }
      const shown = core.services.attachments.mergeDisplayFileMetadata(files, options.displayFiles);
      // Records the user's own text, without the time and card news that were added for the
      // engine.
      return { ok: true, steered: true, turnId, steerSeq: recordSteer(core, claim, text, shown) };
    },
  };
}

function claimRunningTurn(core: TurnCore, sessionId: string): SteerClaim | null {
  const state = core._state(sessionId);
  const runner = core.services.runnerPool.get(sessionId);
  const { turnId, turnGeneration, dispatchAttemptId, characterWorldsSnapshot } = state;
  const ownerScope = state.admittedTurnInput?.ownerScope;
  if (!runner?.isBusy() || !turnId || !ownerScope || !dispatchAttemptId) return null;
  // State, runner and character snapshot are compared by identity, so a replaced object ends the
  // claim even if the turn id is the same. A turn that is finalizing, or whose answer check was
  // aborted, takes no message either.
  const isActive = () =>
    core._state(sessionId) === state &&
    state.turnId === turnId &&
    state.turnGeneration === turnGeneration &&
    isActiveTurnPhase(state.phase) &&
    !state.finalizing &&
    !state.answerCheck.signal.aborted &&
    !state.terminalEmitted &&
    state.admittedTurnInput?.turnId === turnId &&
    state.admittedTurnInput.ownerScope === ownerScope &&
    state.dispatchAttemptId === dispatchAttemptId &&
    core.services.runnerPool.get(sessionId) === runner &&
    state.characterWorldsSnapshot === characterWorldsSnapshot;
  // Checked once at the start as well, since the test above doesn't look at the phase or at
  // finalizing.
  return isActive() ? { state, turnId, runner, isActive } : null;
}

/** Null when the turn ended meanwhile. */
async function readAttachments(
  core: TurnCore,
  claim: SteerClaim,
  text: string,
  files: readonly Attachment[],
  { nativeVision }: { nativeVision: boolean },
): Promise<{ text: string; files: readonly Attachment[] } | null> {
  const { engine } = core.services;
  const { state } = claim;
  const { signal } = state.ended;
  let message = { text: engineTextOfUser(text), files };
  if (files.length === 0) return message;
  const emitNotice: Parameters<typeof engine.runDocumentPreflight>[2]["emitNotice"] = (notice) => {
    if (claim.isActive()) core._emitEngineNotice(state.sessionId, notice);
  };
  // A preflight that isn't ok leaves the message as the step before made it. If images change the
  // text and documents then fail, the text from the images stays.
  const take = (answer: Preflight) => {
    if (answer.ok) message = { text: answer.text, files: answer.files };
  };

  const images = await engine.runVisionPreflight(message.text, message.files, {
    emitNotice,
    signal,
    nativeVision,
  });
  // Comes before the evidence is recorded, so a late result adds nothing to the ledger of a turn
  // that has ended.
  if (!claim.isActive()) return null;
  if (images.visionEvidence) state.evidenceLedger?.recordVisionObservation(images.visionEvidence);
  take(images);
  // Works on what the image step left, not on the original text and files, so the order of the two
  // matters.
  const documents = await engine.runDocumentPreflight(message.text, message.files, {
    emitNotice,
    signal,
    sessionId: state.sessionId,
  });
  if (!claim.isActive()) return null;
  if (documents.documentEvidence) state.evidenceLedger?.recordDocumentExtraction(documents.documentEvidence);
  take(documents);
  return message;
}

/** Without a wait, so that two messages which were taken get numbers in that order. */
export function recordSteer(
  core: TurnCore,
  { state, turnId }: Pick<SteerClaim, "state" | "turnId">,
  text: string,
  files: readonly Attachment[],
): number {
  const { sessionId } = state;
  // Raised before the store is tried: after two steers the next gets 3, and keeps that number even
  // if the transcript write fails.
  state.steerCount += 1;
  const steerSeq = state.steerCount;
  // A steered message is already with the runner, so a failing store is only logged and the notice
  // and events still follow.
  try {
    core.transcriptStore.commitUserMessage(sessionId, { text, files, turnId, steer: true, steerSeq });
  } catch (error) {
    log.warn("steer not in the transcript: session=%s %s", sessionId, errorMessage(error));
  }
  appendTimelineNotice(state, { code: "turnSteered", level: "info", detail: text }, Date.now());
  const committed = { text, files: files.length ? files : null, steer: true, steerSeq };
  core._emit(sessionId, "user.committed", committed, { turnId });
  core._emit(sessionId, "turn.steered", { text, steerSeq }, { turnId });
  return steerSeq;
}
