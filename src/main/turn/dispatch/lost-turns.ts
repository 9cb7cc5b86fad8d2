import { uptime } from "node:os";
import type {
  Attachment,
  MessageMeta,
  TerminalEventType,
  TurnEndType,
  TurnRecord,
} from "../../../shared/records/index.ts";
import { lostTurnNote } from "../../../shared/runtime-events/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { wasCutOff } from "../../evidence/index.ts";
import { getLocale, inUserLanguage } from "../../preferences/index.ts";
import { endOfRunAt } from "../../runtime/index.ts";
import { ARTIFACT_SCHEMA_VERSION } from "../../sessions/index.ts";
import { messageText, type TurnInput } from "../../store/index.ts";
import { isTerminalType } from "../events/index.ts";
import { takeFolderChanges } from "../finish/archive/folder-changes.ts";
import { closePrivateWork, type DoneWork } from "../finish/archive/turn-archive.ts";
import { workspaceFolderOf } from "../finish/archive/workspace-folder.ts";
import {
  buildTurnArtifacts,
  buildTurnResultBlocks,
  declaredBlocks,
  RESULT_BLOCK_SCHEMA_VERSION,
} from "../finish/artifacts/index.ts";
import { attempt } from "../finish/terminal/ending.ts";
import { noteLeftInGit } from "../finish/terminal/late-git.ts";
import { noteLateMails } from "../finish/terminal/late-mails.ts";
import { partedBySteps } from "../finish/terminal/terminal-narrative.ts";
import type { TurnCore } from "../model/index.ts";
import { STEP_EVENT_TYPES, stepsSoFar } from "./steps-so-far.ts";

/*
 * A turn that never came to its own end gets its answer here, once: from then on it has its place in the transcript
 * like any other.
 */

const log = getLogger("turn-orchestrator");

const OUTCOME_UNKNOWN = {
  terminal: "turn.dispatch_outcome_unknown",
  code: "DISPATCH_OUTCOME_UNKNOWN",
  unaskedCode: "UNASKED_OUTCOME_UNKNOWN",
  facts: { outcomeUnknown: true, retryable: false, manualRecoveryRequired: true },
} as const;

const NOT_DELIVERED = {
  terminal: "turn.dispatch_blocked",
  code: "DISPATCH_BLOCKED",
  unaskedCode: "UNASKED_BLOCKED",
  facts: { dispatchBlocked: true, retryable: true, manualRecoveryRequired: true },
} as const;

type Loss = typeof OUTCOME_UNKNOWN | typeof NOT_DELIVERED;

type Work = Pick<TurnRecord, "timeline"> & Partial<TurnRecord>;

/** What there is of a turn without its own end. */
interface Remains {
  readonly streamed: { readonly thinkingText: string; readonly updatedAt: number } | null;
  readonly work: Work;
}

/** Whoever sent nothing can't be told to send it again. */
function noteOf(core: TurnCore, turn: TurnInput, { code, unaskedCode }: Loss) {
  return lostTurnNote(isUnasked(core, turn) ? unaskedCode : code, getLocale());
}

/** What a turn is known to have done is not in doubt. Null when nothing is known of it. */
function noteOfKnown({ timeline, tools = [] }: Work) {
  if (timeline.length === 0) return null;
  return lostTurnNote(tools.some(wasCutOff) ? "WORK_BROKEN_OFF" : "ANSWER_BROKEN_OFF", getLocale());
}

/** A scheduled run, or the news of a background job's end. A repeated turn has its request above the first attempt. */
function isUnasked({ services: { sessionManager } }: TurnCore, turn: TurnInput): boolean {
  if (turn.scheduledTaskRunId) return true;
  return !hasRequest(turn) && sessionManager.turns.firstAttemptOf(turn.turnId) === turn.turnId;
}

const hasRequest = ({ metadata }: TurnInput) =>
  (metadata.queueRecovery?.options ?? metadata).recordUser !== false;

/** Keeps what was streamed, above the notice. Gives the whole text; null when the user has been told before. */
export function keepTurnInDoubt(core: TurnCore, turn: TurnInput): string | null {
  return keep(core, turn, OUTCOME_UNKNOWN);
}

/** Tells the user that a message did not reach the engine, and is safe to send again. */
export function reportNotDelivered(core: TurnCore, turn: TurnInput, reason: string): void {
  if (keep(core, turn, NOT_DELIVERED) === null) return;
  const { text } = noteOf(core, turn, NOT_DELIVERED);
  announceNotDelivered(core, turn.sessionId, turn.turnId, turn.status, reason, text);
}

export function announceNotDelivered(
  core: TurnCore,
  sessionId: string,
  turnId: string | null,
  status: string,
  reason: string,
  assistant = lostTurnNote(NOT_DELIVERED.code, getLocale()).text,
): void {
  const blocked = {
    status,
    reason,
    assistant,
    automaticReplay: false,
    manualRecoveryRequired: true,
    retryable: true,
  } as const;
  core._emit(sessionId, "turn.dispatch_blocked", blocked, { turnId });
}

/** What the engine reports of a turn before the model calls anything, by the kind of the part or else of the report. */
const BEFORE_ANY_CALL: readonly unknown[] = [
  ...["message.updated", "session.created", "session.updated", "session.status", "session.diff"],
  ...["text", "file", "step-start"],
];

/**
 * Whether the application died while the engine waited for the model, which had said and called nothing. After a power cut nobody can
 * tell: the last reports may never have reached the disk.
 */
export function wasUnanswered(core: TurnCore, turn: TurnInput): boolean {
  const { sessionId, turnId, dispatchStartedAt } = turn;
  const computerStartedAt = Date.now() - uptime() * 1000;
  if (!dispatchStartedAt || dispatchStartedAt < computerStartedAt) return false;
  const types = ["turn.accepted", "process.event", ...STEP_EVENT_TYPES] as const;
  const events = core.services.sessionManager.getEventsOfTurn(sessionId, turnId, types);
  const reports = events.filter(({ type }) => type !== "turn.accepted");
  return (
    reports.length < events.length &&
    reports.every(({ type, payload }) => {
      const { rawType, event } = fieldsOf(payload);
      return type === "process.event" && BEFORE_ANY_CALL.includes(fieldsOf(event).partType ?? rawType);
    })
  );
}

/** For a message that the application died over, before the model had begun with it. */
export function endUnansweredTurn(core: TurnCore, turn: TurnInput): void {
  const { sessionId, turnId, ownerScope, status } = turn;
  const { sessionManager } = core.services;
  reportNotDelivered(core, turn, "restart");
  try {
    const claim = { ...turn, ownerScope: ownerScope ?? "", fromStatuses: [status] };
    const { turn: ended } = sessionManager.turns.markTurnInputTerminal(claim, "turn.interrupted", {
      errorCode: NOT_DELIVERED.code,
    });
    if (ended?.externalCommandId) core.externalCommandRuntime.reconcileTurnInput(ended);
    sessionManager.nameAfterMessage(sessionId);
  } catch (error) {
    log.warn("undelivered turn stays open: session=%s turn=%s %s", sessionId, turnId, errorMessage(error));
  }
}

/**
 * The application died while it stored a turn's end, or checked its answer, which is complete by then. The answer gets
 * its place here. For the time before a turn of this run, since the newest one is meant.
 */
export function completeStoredEnd(core: TurnCore, sessionId: string): void {
  const { sessionManager } = core.services;
  try {
    const [newest] = sessionManager.getProjectedConversation(sessionId, { limit: 1 });
    const turn =
      endTurnUnderCheck(core, sessionId) ??
      (newest && sessionManager.turns.getTurnInputByTurnId(sessionId, newest.turnId));
    const streamed = turn && sessionManager.getTurnProjection(sessionId, turn.turnId);
    const terminal = turn?.terminalType as TerminalEventType | null | undefined;
    if (!streamed || streamed.terminalType || !terminal || !isTerminalType(terminal)) return;

    const { turnId, errorCode } = turn;
    const reason =
      errorCode && terminal !== "turn.completed" ? inUserLanguage(errorCode, { code: errorCode }) : "";
    let assistant = [streamed.assistantText.trim(), reason].filter(Boolean).join("\n\n");
    const meta = { terminal, awaitsCheck: streamed.payload.awaitsCheck === true };
    if (assistant && !sessionManager.hasTurnMessage(sessionId, turnId, "assistant"))
      assistant = storeAnswer(core, turn, meta, assistant, { streamed, work: workSoFar(core, turn) });
    core._emit(sessionId, terminal, { assistant, ...(errorCode && { errorCode }) }, { turnId });
  } catch (error) {
    log.warn("stored end of a turn not completed: session=%s %s", sessionId, errorMessage(error));
  }
}

function endTurnUnderCheck({ services }: TurnCore, sessionId: string): TurnInput | null {
  const { sessionManager } = services;
  const turn = sessionManager.turns.outcomeUnknownTurnInputs(sessionId).findLast(({ turnId }) => {
    const streamed = sessionManager.getTurnProjection(sessionId, turnId);
    return streamed?.payload.awaitsCheck && !streamed.terminalType;
  });
  if (!turn) return null;
  const claim = { ...turn, ownerScope: turn.ownerScope ?? "", fromStatuses: [turn.status] };
  return sessionManager.turns.markTurnInputTerminal(claim, "turn.completed").turn;
}

/** The event that follows says the same, so the user hears of the turn also when the transcript can't take it. */
function keep(core: TurnCore, turn: TurnInput, loss: Loss): string | null {
  const { sessionManager } = core.services;
  const { sessionId, turnId } = turn;
  let { text } = noteOf(core, turn, loss);
  try {
    const streamed = sessionManager.getTurnProjection(sessionId, turnId);
    const isTold = streamed?.terminalType === loss.terminal;
    if (isTold || sessionManager.hasTurnMessage(sessionId, turnId, "assistant")) return null;
    const said = streamed?.assistantText.trim();
    const work = workSoFar(core, turn);
    const note = noteOfKnown(work) ?? noteOf(core, turn, loss);
    text = [said, note.text].filter(Boolean).join("\n\n");
    if (!isNewestTurn(core, turn)) return text;
    keepUserMessage(core, turn);
    const meta = { ...loss.facts, terminal: loss.terminal, notes: [note] };
    text = storeAnswer(core, turn, meta, text, { streamed, work });
    findChangesSoFar(core, turn, work);
    const { timeline, tools = [] } = work;
    const answer = { turnId, meta, assistantText: text, timeline, tools };
    attempt("ends of mails not asked for: %s", () => noteLateMails({ core, sessionId, turnId }, answer));
    tellLeftInGit(core, turn, answer);
  } catch (error) {
    log.warn(
      "lost turn not in the transcript: session=%s turn=%s %s",
      sessionId,
      turnId,
      errorMessage(error),
    );
  }
  return text;
}

/** The transcript only grows at its end. An older turn is shown from its events, in its place. */
function isNewestTurn({ services: { sessionManager } }: TurnCore, turn: TurnInput): boolean {
  const lastTurnId = sessionManager.getLastMessage(turn.sessionId)?.turnId ?? "";
  const last = sessionManager.turns.getTurnInputByTurnId(turn.sessionId, lastTurnId);
  return !last || last.admittedSeq <= turn.admittedSeq;
}

/** A turn is in the ledger before its message is in the transcript, and may end in between. */
export function keepUserMessage(core: TurnCore, turn: TurnInput): void {
  const { sessionId, turnId, userText: text } = turn;
  if (!hasRequest(turn) || core.services.sessionManager.hasTurnMessage(sessionId, turnId, "user")) return;
  core.transcriptStore.commitUserMessage(sessionId, { text, files: turn.files as Attachment[], turnId });
}

/** Gives the text as it is stored, with its parts set off. */
function storeAnswer(
  core: TurnCore,
  turn: TurnInput,
  end: MessageMeta & { readonly terminal: TurnEndType },
  text: string,
  { streamed, work }: Remains,
): string {
  const { sessionManager } = core.services;
  const { sessionId, turnId, createdAt } = turn;
  const { terminal } = end;
  const [started] = sessionManager.getEventsOfTurn(sessionId, turnId, ["turn.started"]);
  const meta = { ...end, speaker: textOf(fieldsOf(started?.payload).speaker) || null };
  const assistantText = partedBySteps(work.timeline, text);
  const record = {
    turnId,
    sessionId,
    terminal,
    user: hasRequest(turn) ? { text: turn.userText, files: turn.files as Attachment[] } : null,
    assistantText,
    thinkingText: streamed?.thinkingText ?? "",
    startedAt: createdAt,
    endedAt: streamed?.updatedAt ?? createdAt,
    ...work,
    meta,
  };
  const isWhole = terminal === "turn.completed" || terminal === "turn.interrupted";
  const answer = { turnId, failed: !isWhole, meta, record };
  sessionManager.pushMessageTo(sessionId, "assistant", assistantText, null, answer);
  return assistantText;
}

/** Turns that have their end, and whose changes nobody had found when the application closed. */
export function takeChangesLeftOver(core: TurnCore): void {
  const { sessionManager, workspace } = core.services;
  for (const { sessionId, turnId } of workspace.uncomparedTurns())
    try {
      const turn = sessionManager.turns.getTurnInputByTurnId(sessionId, turnId);
      if (!turn) continue;
      const work = workSoFar(core, turn);
      findChangesSoFar(core, turn, work);
      const messages = sessionManager.getTurnMessages(sessionId, turnId);
      const answer = messages.findLast(({ role }) => role === "assistant");
      if (!answer) continue;
      // Nobody was told as the application closed.
      const { meta = {} } = answer;
      tellLeftInGit(core, turn, { meta, assistantText: messageText(answer), tools: work.tools ?? [] });
    } catch (error) {
      log.warn("changes of a turn wait for the next start: turn=%s %s", turnId, errorMessage(error));
    }
}

function tellLeftInGit(
  core: TurnCore,
  { sessionId, turnId, createdAt: startedAt }: TurnInput,
  answer: Pick<TurnRecord, "meta" | "assistantText" | "tools">,
): void {
  noteLeftInGit({ core, sessionId }, { ...answer, turnId, startedAt }).catch((error) =>
    log.warn("what a lost turn has left open in git is not told: turn=%s %s", turnId, errorMessage(error)),
  );
}

function findChangesSoFar(core: TurnCore, turn: TurnInput, work: Work): void {
  const finding = takeChangesSoFar(core, turn, work);
  finding.catch((error) =>
    log.warn("changes of a lost turn left out: turn=%s %s", turn.turnId, errorMessage(error)),
  );
  closePrivateWork(core.services, turn.sessionId, finding);
}

/** What its commands had deleted and changed when they broke off is up for review, as after any other turn. */
async function takeChangesSoFar(
  { services }: TurnCore,
  { sessionId, turnId, userText }: TurnInput,
  work: Work,
): Promise<DoneWork> {
  // The application may die again before they are found.
  services.workspace.noteUncompared({ sessionId, turnId });
  const ran = (work.tools ?? []).filter(({ metadata }) => !metadata?.refused);
  const folder = workspaceFolderOf(services, sessionId);
  // The first may have waited for its card while others ran.
  const begunAt = Math.min(...ran.flatMap(({ startedAt }) => startedAt || []));
  const hasBegun = folder && Number.isFinite(begunAt);
  const found = hasBegun ? await services.workspace.versions.baselineAt(folder, begunAt, turnId) : null;
  // What has changed since then is the work of others.
  const tools = ran.map((tool) => ({ ...tool, endedAt: tool.endedAt ?? endOfRunAt(tool.startedAt ?? 0) }));
  const baseline = () => found;
  await takeFolderChanges(services, {
    sessionId,
    turnId,
    tools,
    baseline,
    isBrokenOff: true,
    hasEnded: true,
  });
  const fileChanges = [...services.workspace.getDiffsForTurn(sessionId, turnId)];
  return { turnId, tools, fileChanges, user: { text: userText, files: [] } };
}

/** The steps that the page had shown, with cards for the files that they made. The answer is kept without them, too. */
function workSoFar({ services }: TurnCore, { sessionId, turnId }: TurnInput): Work {
  const { sessionManager, mediaPreviewLabels, workspace } = services;
  try {
    const events = sessionManager.getEventsOfTurn(sessionId, turnId, STEP_EVENT_TYPES);
    const steps = stepsSoFar(events, mediaPreviewLabels());
    const workspacePath = workspaceFolderOf(services, sessionId);
    const fileChanges = workspace.getDiffsForTurn(sessionId, turnId);
    const done = { tools: steps.tools, workspacePath, fileChanges, isUncompared: true };
    const artifacts = buildTurnArtifacts(done, (...artifact) => workspace.registerArtifactPath(...artifact));
    return {
      ...steps,
      artifacts,
      artifactSchemaVersion: ARTIFACT_SCHEMA_VERSION,
      resultBlocks: buildTurnResultBlocks({ artifacts, extraBlocks: declaredBlocks(steps.tools) }),
      resultBlockSchemaVersion: RESULT_BLOCK_SCHEMA_VERSION,
    };
  } catch (error) {
    log.warn("steps of a lost turn left out: turn=%s %s", turnId, errorMessage(error));
    return { timeline: [] };
  }
}
