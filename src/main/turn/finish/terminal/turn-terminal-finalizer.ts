import path from "node:path";
import { PASSED_OVER_LIST } from "../../../../shared/engine-plugins/index.ts";
import type { TerminalEventType, ToolRecord, TurnRecord } from "../../../../shared/records/index.ts";
import { withinTime } from "../../../../shared/time-limit/index.ts";
import { closeStreamingBlocks } from "../../../../shared/turn/index.ts";
import { firstFiles } from "../../../../shared/values/index.ts";
import { errorMessage, realPathOf } from "../../../base/index.ts";
import type { AnswerEvidenceResult } from "../../../evidence/index.ts";
import {
  findReadOf,
  findToldOf,
  newlyListed,
  takeListedPlaces,
  whichTellPrivate,
} from "../../../files/index.ts";
import { inUserLanguage } from "../../../preferences/index.ts";
import { type MessageEnvelope, messageText, turnIdOf } from "../../../store/index.ts";
import { isTerminalType } from "../../events/index.ts";
import {
  clearTurnState,
  type Finalize,
  type FinalizePayload,
  type TurnCore,
  type TurnState,
} from "../../model/index.ts";
import { closeLeftOpen } from "../../recovery/left-open.ts";
import { earlierTurnsOf } from "../../recovery/replaced-answer.ts";
import {
  endingWorkOf,
  NEWLY_PRIVATE,
  takeFolderChanges,
  workAtHand,
  workspaceFolderOf,
} from "../archive/index.ts";
import { archiveAnswer, completeTask } from "./completion.ts";
import { attempt, type Ending, log } from "./ending.ts";
import {
  judgeAnswer,
  mayNeedMoreWork,
  recordJudgement,
  recoveryContextOf,
  retryUnverifiedAnswer,
  whenToCheckAnswerOf,
} from "./evidence-gate.ts";
import { type FinalAnswer, finalAnswerOf } from "./final-answer.ts";
import { recoverFinalizationFailure } from "./finalize-fallback.ts";
import { noteLateFaults } from "./late-check.ts";
import { noteLeftInGit } from "./late-git.ts";
import { noteLateMails } from "./late-mails.ts";
import { collectLearnedSkills } from "./learned-skills.ts";
import { addsToFirstAnswer, firstAnswerOf } from "./second-pass.ts";
import { settleTools } from "./settle-tools.ts";
import { claimTerminal } from "./terminal-claim.ts";
import { announceEnd, tellFollowers } from "./terminal-event.ts";

/**
 * Ends turns, each once. Everything happens before `finalize` returns, except for an answer that the runner reported:
 * other callers rely on a conversation that is free again.
 */
export function createTurnTerminalFinalizer(core: TurnCore): { readonly finalize: Finalize } {
  return {
    async finalize(sessionId, type, given = {}) {
      const state = attempt("no state for the end of a turn: %s", () => core._state(sessionId));
      if (!state?.turnId || state.terminalEmitted || state.finalizing) return;
      const { turnId, turnGeneration } = state;
      const isCurrent = () =>
        state.finalizing && state.turnId === turnId && state.turnGeneration === turnGeneration;
      state.finalizing = true;
      const payload = withReadableFailure(type, given);
      let shown: Pick<Ending, "type" | "payload"> = { type, payload };
      try {
        const proposed = beginEnd(core, state, turnId, type, payload);
        // The ledger stays open during the check, so that a start after a crash finds the turn and shows its words.
        const [drafted] = mayWait(proposed) ? await Promise.allSettled([draftAhead(proposed)]) : [];
        if (!isCurrent()) {
          log.warn("turn was given up while its answer was drafted: session=%s turn=%s", sessionId, turnId);
          return;
        }
        // What its commands have changed is looked for after such an end, which the application may not live to see.
        if (!drafted && state.tools.size > 0) core.services.workspace.noteUncompared({ sessionId, turnId });
        const ending = claimEnd(proposed);
        shown = ending;
        if (drafted?.status === "rejected") throw drafted.reason;
        endTurn(ending, drafted && ending.type === type ? drafted.value : draftAnswer(ending));
      } catch (error) {
        log.warn("turn finalize failed open: %s", errorMessage(error));
        if (state.turnGeneration === turnGeneration) recoverFinalizationFailure(core, state, shown);
      }
    },
  };
}

function beginEnd(
  core: TurnCore,
  state: TurnState,
  turnId: string,
  type: TerminalEventType,
  payload: FinalizePayload,
): Ending {
  if (!isTerminalType(type)) throw new Error(`Invalid terminal event ${type}`);
  const { sessionId } = state;
  state.phase = "finalizing";
  state.updatedAt = Date.now();
  return {
    core,
    sessionId,
    state,
    turnId,
    type,
    payload: withAwaitedNotes(state, payload),
    isProven: false,
  };
}

function claimEnd(proposed: Ending): Ending {
  const { core, state, turnId, type, payload } = proposed;
  const outcome = claimTerminal(core, state, turnId, type, payload);
  if (outcome.type === "turn.completed") state.notesForAnswer = [];
  return { ...proposed, ...outcome };
}

/** The page tells a failure by its code. All others read the stored answer. */
function withReadableFailure(
  type: TerminalEventType,
  { closing = "", ...payload }: FinalizePayload,
): FinalizePayload {
  const { assistant, errorParams: params } = payload;
  const code = payload.errorCode || payload.code;
  if (type !== "turn.failed" || !assistant || !code) return payload;
  return { ...payload, assistant: inUserLanguage(assistant, { code, params }) + closing };
}

const withAwaitedNotes = ({ notesForAnswer }: TurnState, payload: FinalizePayload): FinalizePayload =>
  notesForAnswer.length > 0 ? { ...payload, notes: [...(payload.notes ?? []), ...notesForAnswer] } : payload;

interface AnswerDraft {
  readonly answer: FinalAnswer;
  readonly record: TurnRecord;
  readonly judgement: AnswerEvidenceResult | null;
  /** The check that goes on after the end of the turn. */
  readonly lateJudgement?: Promise<AnswerEvidenceResult>;
  /** The answer that a second pass has nothing to add to. */
  readonly standing?: MessageEnvelope | null;
}

function draftAnswer(ending: Ending): AnswerDraft {
  settleTools(ending);
  if (ending.type === "turn.completed") collectLearnedSkills(ending);
  closeStreamingBlocks(ending.state);
  const answer = finalAnswerOf(ending);
  return { answer, record: buildRecord(ending, answer), judgement: null };
}

/** What the runner reported comes in a round of its own anyway. */
const mayWait = (ending: Ending): boolean =>
  whenToCheckAnswerOf(ending) !== null ||
  (ending.type === "turn.completed" && ending.state.isEndReported && !ending.core.isClosed);

/** A long end takes two rounds of the event loop, so that a request of the page waits for half of it at most. */
async function draftAhead(ending: Ending): Promise<AnswerDraft> {
  const { core, sessionId, turnId, state } = ending;
  const tools = state.tools.values();
  await takeFolderChanges(core.services, {
    sessionId,
    turnId,
    tools,
    othersTools: toolsOfNeighbours(core, sessionId),
    baseline: () => state.workspaceVersionBaseline,
  });
  const folder = ending.type === "turn.completed" && workspaceFolderOf(core.services, sessionId);
  const hasListed = folder && newlyListed(folder).length > 0 && !isToldByOther(ending, folder);
  const listed = hasListed ? takeListedPlaces(folder) : [];
  const draft = draftAnswer(listed.length > 0 ? await withListedPlaces(ending, listed) : ending);
  const hasMadeDocument = draft.record.artifacts.some(({ kind, isMoved }) => kind === "file" && !isMoved);
  const check = whenToCheckAnswerOf(ending);
  if (check === "now" || (ending.type === "turn.completed" && hasMadeDocument))
    return checkAnswer(ending, draft);
  const late = check === "later" && {
    lateJudgement: judgeAnswer(ending, draft.answer.text, draft.record),
  };
  await ending.core.services.loopRounds.giveWay();
  return { ...draft, ...late };
}

/** What a conversation was asked to keep private, the user reads below its own answer, also when another one ends before. */
function isToldByOther({ core, sessionId }: Ending, folder: string): boolean {
  const list = realPathOf(path.join(folder, PASSED_OVER_LIST));
  const writers = workAtHand(core).filter(({ hasWritten }) => hasWritten(list));
  return writers.length > 0 && !writers.some((work) => work.sessionId === sessionId);
}

/** Whoever has just made something private would take all that they have of it for closed. */
async function withListedPlaces(ending: Ending, listed: readonly string[]): Promise<Ending> {
  const { core, sessionId } = ending;
  const folder = workspaceFolderOf(core.services, sessionId) ?? "";
  const work = endingWorkOf(core, sessionId, ending.state);
  const told = await findToldOf(folder, listed, work);
  const read = await findReadOf(folder, listed, work);
  // There may be many, for which the answer does not wait.
  core.services.mail
    .closeTelling(sessionId, (mails) => whichTellPrivate(folder, mails, work))
    .catch((error) => log.warn("mails that tell of new private files stay open: %s", errorMessage(error)));
  const notes = [
    ...(ending.payload.notes ?? []),
    { code: NEWLY_PRIVATE, params: { names: firstFiles(listed) } },
    ...(read.length > 0 ? [{ code: "MODEL_KNOWS_PRIVATE", params: { names: firstFiles(read) } }] : []),
    ...(told.length > 0 ? [{ code: "OTHERS_TELL_PRIVATE", params: { names: firstFiles(told) } }] : []),
  ];
  return { ...ending, payload: { ...ending.payload, notes } };
}

/** The calls of the other conversations in the same folder. */
function toolsOfNeighbours({ services, states }: TurnCore, sessionId: string): ToolRecord[] {
  const folder = workspaceFolderOf(services, sessionId);
  return [...states].flatMap(([id, { tools }]) =>
    id !== sessionId && workspaceFolderOf(services, id) === folder ? [...tools.values()] : [],
  );
}

/** Somewhat longer than the judge may take. The check of a slow model then goes on after the end. */
const MAX_WAIT_MS = 32_000;
/** A note can as well come later. */
const MAX_WAIT_FOR_NOTE_MS = 10_000;

async function checkAnswer(ending: Ending, draft: AnswerDraft): Promise<AnswerDraft> {
  ending.core._emit(ending.sessionId, "assistant.unchecked", { text: "" });
  const { record, answer } = draft;
  const check = judgeAnswer(ending, answer.text, record);
  const mayGetNoteOnly = record.artifacts.every(({ isMoved }) => isMoved) && !mayNeedMoreWork(ending);
  const longest = mayGetNoteOnly ? MAX_WAIT_FOR_NOTE_MS : MAX_WAIT_MS;
  const unstopped = unlessStopped(check, ending.state.answerCheck.signal);
  const judgement = await withinTime(unstopped, longest, () => null);
  const judged = judgement ? { ...draft, judgement } : { ...draft, lateJudgement: check };
  const first = firstAnswerOf(ending);
  if (!first) return judged;
  if (await addsToFirstAnswer(ending, first, judgement?.assistant ?? answer.text, record)) {
    record.meta.addsTo = turnIdOf(first) ?? "";
    return judged;
  }
  return { ...draft, judgement, standing: first };
}

/** Null when the user stops the turn or writes on before the work is done. */
function unlessStopped<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result | null> {
  const stopped = new Promise<null>((resolve) => {
    if (signal.aborted) resolve(null);
    else signal.addEventListener("abort", () => resolve(null), { once: true });
  });
  return Promise.race([work, stopped]);
}

function endTurn(ending: Ending, draft: AnswerDraft): void {
  const { answer, record, judgement, standing = null } = draft;
  const { core, sessionId, state, turnId, type } = ending;
  if (judgement) recordJudgement(ending, record, judgement);
  const text = standing ? messageText(standing) : (judgement?.assistant ?? answer.text);
  if (standing) record.assistantText = text;
  const lateJudgement = draft.lateJudgement ?? (standing ? undefined : judgement?.checkFurther?.());
  if (lateJudgement) record.meta.awaitsCheck = true;
  const evidenceRecoveryContext = judgement?.triggerVerifyRetry ? recoveryContextOf(ending) : null;
  const wasStopped = state.answerCheck.signal.aborted;
  const userText = state.enginePayload?.rawText ?? "";
  const verificationPlan = state.taskContract?.externalFactPolicy?.verificationPlan ?? null;

  const options = state.lastStartOptions ?? {};

  const isAnswered = type === "turn.completed" && text !== "";
  const earlierTurns =
    isAnswered && attempt("earlier answers not offered: %s", () => earlierTurnsOf(core, sessionId, options));
  if (earlierTurns && earlierTurns.length > 0) record.meta.earlierTurns = earlierTurns;
  const isResultStored = completeTask(ending, record, judgement);
  const archived = archiveAnswer(ending, standing ? "" : text, record);
  announceEnd(ending, text, archived, isResultStored);
  tellFollowers(ending, text);
  clearTurnState(state);
  if (type !== "turn.completed")
    attempt("ends of mails not asked for: %s", () => noteLateMails(ending, record));
  const checking = lateJudgement && noteLateFaults(ending, record, lateJudgement);
  // Each writes the answer anew, and one that is hidden tells nobody.
  if (!standing)
    Promise.resolve(checking)
      .then(() => noteLeftInGit(ending, record))
      .catch((error) => log.warn("what is open in git is not told: %s", errorMessage(error)));
  if (standing) attempt("a second pass without news stays on show: %s", () => hideAnswer(ending, standing));
  attempt("the old answer stays beside the new one: %s", () =>
    core._replaceRetriedAnswers(sessionId, turnId, options, isAnswered),
  );

  if (judgement && !wasStopped)
    attempt("evidence verify retry dispatch failed open: %s", () =>
      retryUnverifiedAnswer(ending, judgement, { userText, verificationPlan, evidenceRecoveryContext }),
    );
  if (judgement?.leavesOpen && !lateJudgement && !wasStopped) void closeLeftOpen(core, sessionId, turnId);
  if (type === "turn.completed")
    attempt("background compaction not scheduled: %s", () =>
      core.contextCompactionRuntime.scheduleBackgroundCompaction(sessionId),
    );
}

/** The steps of the pass stay stored, and its answer is that of the first one. */
function hideAnswer({ core, sessionId, turnId }: Ending, standing: MessageEnvelope): void {
  core.transcriptStore.supersedeAssistantTurn(sessionId, turnId, turnIdOf(standing) ?? "");
  core._emit(sessionId, "assistant.supersedes", { supersedes: turnId }, { turnId });
}

function buildRecord(ending: Ending, { text, marks }: FinalAnswer): TurnRecord {
  const { core, sessionId, state, turnId, type, payload } = ending;
  const built = core.turnArchive.buildRecord(state, type, { ...payload, assistant: text });
  const record =
    type === "turn.completed"
      ? core.services.characterDrafts.attachDraftReceipts({
          record: built,
          sessionId,
          turnId,
          evidence: state.requiredToolResults,
        })
      : built;
  Object.assign(record.meta, marks);
  return record;
}
