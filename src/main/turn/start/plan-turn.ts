import type { TaskCore } from "../../../shared/records/index.ts";
import { recordOf } from "../../../shared/values/index.ts";
import { emitLegalKnowledgeProgress, emitRuntimePackProgress } from "../events/index.ts";
import { factsOf } from "../model/index.ts";
import {
  buildDependencyAdvisoryForTurn,
  type CapabilityReadinessTrace,
  type DependencyAdvisory,
  prepareTurnCapabilityReadiness,
} from "./capability-readiness.ts";
import { failTurn, mustBeCurrent, type StartingTurn } from "./starting-turn.ts";
import { resolveTurnIntelligence, type TurnIntelligence } from "./turn-intelligence.ts";

const LEGAL_KNOWLEDGE_MISSING =
  "官方法律角色需要授权的法律知识库，当前未能准备完成。请检查账号权限和网络后重试。";

/** The legal character answers from its own sources or not at all. */
export async function prepareLegalKnowledge(turn: StartingTurn): Promise<void> {
  const { core, session, state } = turn;
  const legalKnowledge = await core.services.documents.prepareLegalKnowledgeForTurn({
    session,
    turn: factsOf(state),
    characterSnapshot: state.characterWorldsSnapshot,
    onProgress: (event) => emitLegalKnowledgeProgress(core, session.id, event),
  });
  mustBeCurrent(turn);
  if (legalKnowledge.required && !legalKnowledge.ready) {
    const code = "LEGAL_KB_UNAVAILABLE";
    const errorCode = legalKnowledge.error || code;
    await failTurn(
      turn,
      { failed: true, assistant: LEGAL_KNOWLEDGE_MISSING, code, errorCode, errorParams: { cause: code } },
      { error: code, detail: LEGAL_KNOWLEDGE_MISSING, legalKnowledge },
    );
  }
}

/** What an earlier turn left for this one, unless it is another conversation's or another owner's. */
export function trustedSourceTaskCore({ core, session, options, admitted }: StartingTurn): TaskCore | null {
  const { sourceTaskCore } = options;
  return sourceTaskCore
    ? core.services.tasks.trustedSourceTaskCore(session.id, admitted.ownerScope, sourceTaskCore)
    : null;
}

/** Works out what the turn must achieve and how thorough it must be, and follows it as a task if it is one. */
export function planTurn(turn: StartingTurn, sourceTaskCore: TaskCore | null): TurnIntelligence {
  const { core, session, project, rawText, files, displayFiles, state, turnId } = turn;
  const { services, taskRunRuntime } = core;
  const sourceContract = recordOf(sourceTaskCore?.contract);
  const intelligence = services.evidence.documentDeliveryTurnIntelligence(
    resolveTurnIntelligence(services, {
      session,
      project,
      text: rawText,
      files,
      turnId,
      previousIntentContract: recordOf(sourceContract?.intentContract),
    }),
    state.documentDeliveryRecovery,
  );
  const { taskContract, turnPolicy } = intelligence;
  state.pendingTaskContract = taskContract;
  state.taskContract = taskContract.active ? taskContract : null;
  state.turnPolicy = turnPolicy;

  const { priorSourceContentEvidence: prior } = taskContract;
  if (taskContract.taskType === "content_extraction" && prior) {
    state.evidenceLedger?.recordSourceContentObservation({
      sourceType: "conversation_context",
      method: "prior_turn_source_context",
      status: "available",
      sourceCount: prior.sourceCount || 1,
    });
  }
  const { scheduledTask } = state;
  if (services.tasks.shouldBeginTaskRunAtTurnStart({ taskContract, turnPolicy, scheduledTask })) {
    const intentContract = taskContract.intentContract ?? null;
    taskRunRuntime.begin(session.id, rawText, { displayFiles, scheduledTask, intentContract });
  }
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
  const { core, session, options, turnId, rawText: text, files } = turn;
  if (options.skipPreflight) {
    return { advisory: buildDependencyAdvisoryForTurn(core.services, text, files), readiness: null };
  }
  const readiness = await prepareTurnCapabilityReadiness(core.services, {
    sessionId: session.id,
    turnId,
    text,
    files,
    taskContract,
    turnPolicy,
    onProgress: (event) => emitRuntimePackProgress(core, session.id, event),
  });
  mustBeCurrent(turn);
  // Asked only now: the preparation may have installed what was missing.
  return { advisory: buildDependencyAdvisoryForTurn(core.services, text, files), readiness };
}
