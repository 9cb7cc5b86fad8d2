import type { TurnRecord } from "../../../../shared/records/index.ts";
import type { AnswerEvidenceResult, AnswerRequest } from "../../../evidence/index.ts";
import { getLocale } from "../../../preferences/index.ts";
import type { TurnCore, TurnState } from "../../model/index.ts";
import { closeLeftOpen } from "../../recovery/left-open.ts";
import { workspaceFolderOf } from "../archive/index.ts";
import { attempt, type Ending } from "./ending.ts";
import { recordJudgement, wholeCheck } from "./evidence-gate.ts";

/** Opening a conversation, and the start of the application, go before. */
const RESUME_AFTER_MS = 2000;
const MESSAGES_LOOKED_AT = 6;

const resumed = new WeakSet<TurnState>();

/** Nobody waited for the check, so what it found wrong is put below the answer where that stands. */
export async function noteLateFaults(
  { core, sessionId }: Pick<Ending, "core" | "sessionId">,
  record: TurnRecord,
  check: Promise<AnswerEvidenceResult>,
): Promise<void> {
  const { turnId, assistantText: text } = record;
  const judgement = await wholeCheck(check);
  const { assistant } = judgement;
  // The answer still says that it awaits its check, which the next start makes up for.
  if (core.isClosed || (judgement.isUnsettled && assistant === text)) return;
  attempt("fault of an answer not noted: %s", () => {
    recordJudgement({ core }, record, judgement);
    record.meta.awaitsCheck = false;
    if (!core.transcriptStore.recordLateCheck(sessionId, record)) return;
    core.services.context.noteEvidenceGap(sessionId, record);
    if (judgement.leavesOpen) void closeLeftOpen(core, sessionId, turnId);
    if (assistant === text) return;
    const checked = { type: "assistant.checked", turnId, payload: { assistant } } as const;
    core.services.eventBus.emit(sessionId, { ...checked, source: "orchestrator" });
  });
}

/**
 * Checks the answer that the application's end, or its death, left unchecked. Its contract went with the turn, so it is
 * held against the calls and documents only.
 */
export async function resumeCheck(core: TurnCore, state: TurnState): Promise<void> {
  const { sessionId } = state;
  if (resumed.has(state)) return;
  resumed.add(state);
  const turnId = attempt("unchecked answer not found: %s", () => uncheckedTurnOf(core, sessionId));
  if (!turnId) return;
  await new Promise((resolve) => setTimeout(resolve, RESUME_AFTER_MS).unref());
  if (core.isClosed) return;
  const turns = attempt("answer stays unchecked: %s", () => turnsUpTo(core, sessionId, turnId));
  const answer = turns?.at(-1);
  if (!turns || !answer) return;
  // The user has gone on from it: one more try is enough, however it ends.
  if (core.services.sessionManager.getLastMessage(sessionId)?.turnId !== turnId) {
    answer.meta.awaitsCheck = false;
    attempt("old answer stays unchecked: %s", () => core.transcriptStore.recordLateCheck(sessionId, answer));
  }
  const request = requestOf(core, answer, turns);
  const check = core.services.evidence.evaluateAnswerEvidenceWithJudge(sessionId, request);
  await noteLateFaults({ core, sessionId }, answer, check);
}

function uncheckedTurnOf({ services }: TurnCore, sessionId: string): string | undefined {
  const newest = { limit: MESSAGES_LOOKED_AT, isReadOnly: true };
  const { conversation } = services.sessionManager.getConversationPage(sessionId, newest);
  return conversation.findLast(({ meta }) => meta?.awaitsCheck === true)?.turnId;
}

/** Empty when the answer has gone since, as with a rewind. */
function turnsUpTo({ services }: TurnCore, sessionId: string, turnId: string): TurnRecord[] {
  const turns = services.sessionManager
    .getConversation(sessionId)
    .flatMap(({ record }) => (record?.turnId && record.meta ? [record as TurnRecord] : []));
  return turns.slice(0, turns.findLastIndex((turn) => turn.turnId === turnId) + 1);
}

function requestOf({ services }: TurnCore, answer: TurnRecord, turns: readonly TurnRecord[]): AnswerRequest {
  const { user, tools = [], artifacts = [], fileChanges = [], meta } = answer;
  return {
    assistant: answer.assistantText,
    userText: user?.text ?? "",
    locale: getLocale(),
    taskContract: null,
    turnPolicy: null,
    evidenceSummary: meta.evidenceSummary ?? services.evidence.createEvidenceLedger().summary(),
    tools,
    fileChanges,
    inputFiles: [],
    artifacts,
    workspacePath: workspaceFolderOf(services, answer.sessionId),
    turnsSoFar: () => turns,
    scheduledTasks: () => services.schedules.describeComing(answer.sessionId),
    recoveryAttempt: true,
    isResumed: true,
  };
}
