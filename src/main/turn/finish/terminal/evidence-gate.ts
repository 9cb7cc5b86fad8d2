import type {
  ConversationMessage,
  ToolRecord,
  TurnRecord,
  VerificationPlan,
} from "../../../../shared/records/index.ts";
import { withinTime } from "../../../../shared/time-limit/index.ts";
import { extractLayerText } from "../../../engine-text/index.ts";
import {
  type AnswerEvidenceResult,
  type AnswerRequest,
  asWritten,
  whenToCheck,
} from "../../../evidence/index.ts";
import { buildLearnedSections } from "../../../memory/index.ts";
import { getLocale } from "../../../preferences/index.ts";
import { messageText } from "../../../store/index.ts";
import { type EvidenceRecoveryContext, isScene, type TurnCore } from "../../model/index.ts";
import { buildEvidenceRecoveryContext } from "../../recovery/evidence-context.ts";
import { isSecondPass } from "../../recovery/replaced-answer.ts";
import { addEvidenceViews, workspaceFolderOf } from "../archive/index.ts";
import { attempt, type Ending, log } from "./ending.ts";
import { toolsWithMailEnds } from "./late-mails.ts";
import { firstAnswerOf } from "./second-pass.ts";

/** Under the two minutes after which an end counts as stuck: a judge that hangs must not cost the user the answer. */
const JUDGE_LIMIT_MS = 90_000;

/**
 * Whatever its task, an answer is held against the disk when it reports a file, against files not read, and against the
 * calls when one was left undone, or it tells of something done that none of them shows.
 */
export function whenToCheckAnswerOf(ending: Ending): ReturnType<typeof whenToCheck> {
  const { core, sessionId, turnId, type, state, payload } = ending;
  // The application's own answers are true, and end their turn without a wait.
  if (type !== "turn.completed" || !state.enginePayload) return null;
  if (mayNeedMoreWork(ending)) return "now";
  const assistant = payload.assistant || state.assistantText;
  let earlier: ReturnType<typeof latestTurns> | undefined;
  const tools = [...(state.evidenceLedger?.delegatedTools() ?? []), ...state.tools.values()];
  const due = whenToCheck({
    ...{ assistant, userText: wordsOfUser(ending), tools, isScene: isScene(state) },
    inputFiles: state.enginePayload?.files ?? [],
    fileChanges: core.services.workspace.getDiffsForTurn(sessionId, turnId),
    workspacePath: workspaceFolderOf(core.services, sessionId),
    turnsSoFar() {
      earlier ??= latestTurns(core, sessionId);
      return [...earlier, {}];
    },
  });
  return due && isForPhone(ending) ? "now" : due;
}

/** A phone gets the answer as it stands at the end of the turn. */
const isForPhone = ({ state }: Ending): boolean => Boolean(state.admittedTurnInput?.externalCommandId);

/** With what nobody needs to wait for. */
export async function wholeCheck(check: Promise<AnswerEvidenceResult>): Promise<AnswerEvidenceResult> {
  const judgement = await check;
  return (await judgement.checkFurther?.()) ?? judgement;
}

/** As far as a check looks back, also where the user has added to requests. */
const LATEST = { limit: 30, isReadOnly: true };

const latestTurns = ({ services }: TurnCore, sessionId: string) =>
  attempt("answer before not read: %s", () =>
    turnsIn(services.sessionManager.getConversationPage(sessionId, LATEST).conversation),
  ) ?? [];

const turnsIn = (conversation: readonly ConversationMessage[]) =>
  conversation.flatMap(({ record }) => (record ? { ...record, tools: toolsWithMailEnds(record) } : []));

/** Whether more than a note below the answer may come of its check: another answer, or one more pass. */
export const mayNeedMoreWork = ({ state }: Ending): boolean =>
  state.taskContract?.evidencePolicy?.required === true ||
  state.evidenceLedger?.lacksSourceContent() === true ||
  isSecondPass(state.lastStartOptions?.recovery?.kind);

/** Holds the answer against what the turn found out. The one thing that the end of a turn waits for. */
export function judgeAnswer(ending: Ending, text: string, record: TurnRecord): Promise<AnswerEvidenceResult> {
  const { core, sessionId, state } = ending;
  const { evidence } = core.services;
  const { taskContract, turnPolicy, enginePayload, inheritedEvidenceTools, tools } = state;
  const ledger = state.evidenceLedger ?? evidence.createEvidenceLedger();
  const workspacePath = workspaceFolderOf(core.services, sessionId);
  const projectId = core.services.sessionManager.findById(sessionId)?.projectId;
  /** Reading a long conversation takes its time, and many checks ask for it. */
  let turnsBefore: ReturnType<typeof turnsIn> | undefined;
  const request: AnswerRequest = {
    assistant: text,
    taskContract,
    turnPolicy,
    evidenceSummary: ledger.summary(),
    tools: [
      ...inheritedEvidenceTools,
      ...toolsOfFirstPass(ending),
      ...ledger.delegatedTools(),
      ...tools.values(),
    ],
    fileChanges: record.fileChanges,
    userText: wordsOfUser(ending),
    locale: getLocale(),
    isScene: isScene(state),
    attachmentText: extractLayerText(enginePayload?.text ?? "", "extracted_attachments"),
    inputFiles: enginePayload?.files ?? [],
    artifacts: record.artifacts,
    workspacePath,
    guidance: () =>
      [
        extractLayerText(enginePayload?.text ?? "", "platform_context"),
        projectId && attempt("guide not read: %s", () => buildLearnedSections(projectId, workspacePath)),
        extractLayerText(enginePayload?.text ?? "", "extracted_attachments"),
        extractLayerText(enginePayload?.text ?? "", "execution_constraints"),
      ]
        .filter(Boolean)
        .join("\n\n"),
    turnsSoFar() {
      // The turn may have ended by then.
      turnsBefore ??= turnsIn(core.services.sessionManager.getConversation(sessionId)).filter(
        (turn) => turn.turnId !== record.turnId,
      );
      return [...turnsBefore, record];
    },
    scheduledTasks: () => core.services.schedules.describeComing(sessionId),
    seesPictures: enginePayload?.allowImageFileParts === true || hasVisionService(core),
    recoveryAttempt: state.wasRescueAttempt,
  };
  const check = evidence.evaluateAnswerEvidenceWithJudge(sessionId, request);
  return withinTime(isForPhone(ending) ? wholeCheck(check) : check, JUDGE_LIMIT_MS, () => {
    log.warn("answer shown without its evidence check, which took too long: session=%s", sessionId);
    return asWritten(request);
  });
}

/** What the first pass has checked of a document need not be checked again. */
function toolsOfFirstPass(ending: Ending): readonly ToolRecord[] {
  const first = ending.state.documentDeliveryRecovery ? firstAnswerOf(ending) : null;
  return (first?.record?.tools ?? []) as readonly ToolRecord[];
}

/** Its scripts read pictures for a model that sees none. */
function hasVisionService({ services }: TurnCore): boolean {
  const env = attempt("vision settings not read: %s", () => services.models.resolveTovixEnv());
  return Boolean(env?.VISION_API_KEY || env?.DASHSCOPE_API_KEY);
}

/**
 * With what the user has added while the turn ran. The prompt of a turn that checks documents again is ours, and need
 * not be in the user's language.
 */
function wordsOfUser({ core, sessionId, turnId, state }: Ending): string {
  const { sessionManager } = core.services;
  const asked = state.documentDeliveryRecovery && sessionManager.getLastUserMessage(sessionId);
  const added = state.steerCount > 0 ? sessionManager.getConversation(sessionId) : [];
  return [
    asked ? messageText(asked) : (state.enginePayload?.rawText ?? ""),
    ...added.filter((message) => message.turnId === turnId && message.meta?.steer).map(messageText),
  ].join("\n\n");
}

export function recordJudgement(
  { core }: Pick<Ending, "core">,
  record: TurnRecord,
  judgement: AnswerEvidenceResult,
): void {
  const { assistant, assessment, documentDelivery, evidenceSummary } = judgement;
  record.assistantText = assistant;
  Object.assign(
    record.meta,
    assessment && { evidenceGate: assessment },
    documentDelivery && { documentDelivery },
    {
      evidenceSummary,
    },
  );
  // They were drawn before there was a verdict, and show what it found.
  if (assessment && (!assessment.ok || assessment.advisoryReasons)) addEvidenceViews(core.services, record);
}

/** Has the turn go over its answer once more, when the check asked for it. Called when the conversation is free. */
export function retryUnverifiedAnswer(
  { core, sessionId, turnId }: Ending,
  judgement: AnswerEvidenceResult,
  asked: {
    readonly userText: string;
    readonly verificationPlan: VerificationPlan | null;
    readonly evidenceRecoveryContext: EvidenceRecoveryContext | null;
  },
): void {
  const { triggerVerifyRetry, triggerDocumentVerifyRetry, assessment } = judgement;
  if (!triggerVerifyRetry && !triggerDocumentVerifyRetry) return;
  void core._maybeToolCallRescueRetry(sessionId, {
    ...asked,
    code: triggerDocumentVerifyRetry ? "DOCUMENT_DELIVERY_UNVERIFIED" : "EVIDENCE_UNVERIFIED",
    supersedesTurnId: turnId,
    documentDelivery: judgement.documentDelivery,
    evidenceReason: judgement.retryReason ?? assessment?.reason ?? "",
    evidenceSummary: judgement.evidenceSummary,
  });
}

/** Taken while the turn's tools are still those of the turn. */
export function recoveryContextOf({ core, state, turnId }: Ending): EvidenceRecoveryContext | null {
  const tools = [...state.inheritedEvidenceTools, ...state.tools.values()];
  return buildEvidenceRecoveryContext(core.services.evidence, { sourceTurnId: turnId, tools });
}
