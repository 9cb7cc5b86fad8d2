import { requestIn, workIn } from "../../../shared/conversation/index.ts";
import type { Attachment, TaskCore } from "../../../shared/records/index.ts";
import { fieldsOf, type Stored } from "../../../shared/values/index.ts";
import { shouldBeginTaskRunAtTurnStart } from "../../tasks/index.ts";
import { emitLegalKnowledgeProgress, emitRuntimePackProgress } from "../events/index.ts";
import { factsOf } from "../model/index.ts";
import { learnFromInheritedEvidence } from "../recovery/evidence-context.ts";
import {
  buildDependencyAdvisoryForTurn,
  type CapabilityReadinessTrace,
  type DependencyAdvisory,
  prepareTurnCapabilityReadiness,
} from "./capability-readiness.ts";
import { failTurn, type StartingTurn, unlessEnded } from "./starting-turn.ts";
import { resolveTurnIntelligence, type TurnIntelligence } from "./turn-intelligence.ts";

const LEGAL_KNOWLEDGE_MISSING =
  "官方法律角色需要授权的法律知识库，当前未能准备完成。请检查账号权限和网络后重试。";

/** For these, checking the account and the network is no advice. */
const LEGAL_KNOWLEDGE_CAUSES = new Map([
  ["NO_SERVICE_URL", "LEGAL_KB_NEEDS_SERVICE"],
  ["DISK_FULL", "DISK_FULL"],
]);

/** The legal character answers from its own sources or not at all. */
export async function prepareLegalKnowledge(turn: StartingTurn): Promise<void> {
  const { core, session, state } = turn;
  const legalKnowledge = await unlessEnded(turn, (notices) =>
    core.services.documents.prepareLegalKnowledgeForTurn({
      session,
      turn: factsOf(state),
      characterSnapshot: state.characterWorldsSnapshot,
      onProgress: (event) => emitLegalKnowledgeProgress(notices, session.id, event),
    }),
  );
  if (legalKnowledge.required && !legalKnowledge.ready) {
    const code = "LEGAL_KB_UNAVAILABLE";
    const errorCode = legalKnowledge.error || code;
    const params = { cause: LEGAL_KNOWLEDGE_CAUSES.get(errorCode) ?? code };
    await failTurn(
      turn,
      { failed: true, assistant: LEGAL_KNOWLEDGE_MISSING, code, errorCode, errorParams: params },
      { error: code, params, detail: LEGAL_KNOWLEDGE_MISSING, legalKnowledge },
    );
  }
}

/** Works out what the turn must achieve and how thorough it must be, and follows it as a task if it is one. */
export function planTurn(turn: StartingTurn, sourceTaskCore: Stored<TaskCore> | null): TurnIntelligence {
  const { core, session, project, rawText, files, state, turnId } = turn;
  const { services, taskRunRuntime } = core;
  // A check of documents goes on with what the user asked for, whatever its own prompt reads like.
  const source =
    state.documentDeliveryRecovery && turn.options.sourceTurnId
      ? services.sessionManager.turns.getTurnInputByTurnId(session.id, turn.options.sourceTurnId)
      : null;
  const intelligence = services.evidence.documentDeliveryTurnIntelligence(
    resolveTurnIntelligence(services, {
      session,
      project,
      text: source?.userText || workIn(rawText),
      files: (source?.files ?? files) as readonly Attachment[],
      turnId: source?.turnId ?? turnId,
      previousIntentContract: fieldsOf(sourceTaskCore?.contract).intentContract,
      isInCharacter: isInCharacter(turn),
    }),
    state.documentDeliveryRecovery,
  );
  const { taskContract, turnPolicy } = intelligence;
  state.pendingTaskContract = taskContract;
  state.taskContract = taskContract.active ? taskContract : null;
  learnFromInheritedEvidence(services, state);
  state.turnPolicy = turnPolicy;

  state.evidenceLedger?.recordPriorSourceContent(taskContract);
  const { scheduledTask } = state;
  if (shouldBeginTaskRunAtTurnStart({ taskContract, turnPolicy, scheduledTask }))
    taskRunRuntime.begin(session.id, requestIn(rawText));
  return intelligence;
}

export interface TurnAbilities {
  readonly advisory: DependencyAdvisory | null;
  /** Null when nobody asked. */
  readonly readiness: CapabilityReadinessTrace | null;
}

/** Installs what the request needs, and says what of it is missing. */
export async function prepareAbilities(
  turn: StartingTurn,
  { taskContract, turnPolicy }: TurnIntelligence,
): Promise<TurnAbilities> {
  const { core, session, options, turnId, files } = turn;
  const text = workIn(turn.rawText);
  if (options.skipPreflight) {
    return { advisory: buildDependencyAdvisoryForTurn(core.services, text, files), readiness: null };
  }
  const readiness = await unlessEnded(turn, (notices) =>
    prepareTurnCapabilityReadiness(core.services, {
      sessionId: session.id,
      turnId,
      text,
      files,
      taskContract,
      turnPolicy,
      onProgress: (event) => emitRuntimePackProgress(notices, session.id, event),
    }),
  );
  // Asked only now: the preparation may have installed what was missing.
  return { advisory: buildDependencyAdvisoryForTurn(core.services, text, files), readiness };
}

/** Whether a character of the user's own answers, and not an official role. */
export function isInCharacter({ core, state }: StartingTurn): boolean {
  const revisionId = state.characterWorldsSnapshot?.characterRevisionId;
  return revisionId ? core.services.characterDrafts.isOwnCharacter(revisionId) : false;
}
