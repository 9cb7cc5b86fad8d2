import type { TaskContract } from "../../shared/records/index.ts";
import type { TurnFacts } from "../../shared/turn/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import type { TurnInput } from "../store/index.ts";
import { createRegistryLoader } from "./classify/index.ts";
import {
  applyToolTurnContractRefinement,
  buildTaskContract,
  type ContractRefinementResult,
  type FinishedTool,
  type TaskQuestion,
} from "./contract/index.ts";
import { type CoreOfTurn, type CoreSources, type TaskCorePersistResult, TaskCores } from "./core/index.ts";
import type { TaskRun } from "./run/index.ts";
import type { TaskWork, TaskWorkServices } from "./work.ts";

/** What the tasks keep of a conversation's current turn. All null between turns. */
export interface TaskOfTurn {
  /** Null for plain talk. */
  readonly taskRun: TaskRun | null;
  readonly taskAdmission: CoreOfTurn["admission"] | null;
  readonly taskCore: CoreOfTurn["taskCore"];
}

export interface TaskServices extends TaskWorkServices {
  taskOfTurn(sessionId: string): TaskOfTurn;
  /** May throw; the caller goes on with a contract that demands nothing. */
  buildTaskContract(question: TaskQuestion): TaskContract;
  /** Sharpens the given contract itself, and the turn's task run with it. */
  applyToolTurnContractRefinement(
    sessionId: string,
    contract: TaskContract,
    finished: FinishedTool,
  ): ContractRefinementResult;
  /** The ledger has the turn's message. What is kept of it lasts as long as `turnNow` answers this turn. */
  bindTurnAdmission(turnNow: () => TurnFacts, admitted: TurnInput, startKind: "direct" | "local"): void;
  /** On a failure the caller ends the turn: without its task core no later turn could continue it. */
  captureAndPersistTaskCore(turn: TurnFacts, sources: CoreSources): TaskCorePersistResult;
}

export function createTaskServices(needs: {
  readonly sessions: Pick<SessionManager, "tasks" | "turns">;
  readonly work: TaskWork;
  /** The keywords that the service's configuration adds, unchecked. */
  readRemoteRegistry(): unknown;
}): TaskServices {
  const { sessions, work } = needs;
  const loadTaskIntelligenceRegistry = createRegistryLoader(needs.readRemoteRegistry);
  const cores = new TaskCores(sessions, work);
  return {
    ...work,
    buildTaskContract: (question) => buildTaskContract(question, loadTaskIntelligenceRegistry()),
    bindTurnAdmission: (...admission) => cores.bindTurnAdmission(...admission),
    captureAndPersistTaskCore: (turn, sources) => cores.captureAndPersistTaskCore(turn, sources),

    taskOfTurn(sessionId) {
      const kept = cores.of(sessionId);
      return {
        taskRun: work.taskRunOf(sessionId),
        taskAdmission: kept?.admission ?? null,
        taskCore: kept?.taskCore ?? null,
      };
    },

    applyToolTurnContractRefinement(sessionId, contract, finished) {
      const refinement = applyToolTurnContractRefinement(contract, finished);
      if (refinement.refinedIntent) work.refineTaskRun(sessionId, refinement.refinedIntent);
      return refinement;
    },
  };
}
