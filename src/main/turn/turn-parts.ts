/*
 * Collects the factories and start functions of the dispatch, finish, intake, recovery and start
 * folders in one object, which `createTurns` hands to `createTurnOrchestrator` along with the
 * services. The orchestrator's module is imported for its type alone, so this direction leaves no
 * import at run time.
 */
import * as dispatch from "./dispatch/index.ts";
import * as finish from "./finish/index.ts";
import * as intake from "./intake/index.ts";
import { createTurnRecoveryMethods } from "./recovery/index.ts";
import { createTurnStartMethods, startStuckPhaseGuard } from "./start/index.ts";
import type { TurnParts } from "./turn-orchestrator.ts";

/** The folders of this area, as the orchestrator puts them together. */
export const turnParts: TurnParts = {
  createTranscriptStore: finish.createTranscriptStore,
  createTurnArchive: finish.createTurnArchive,
  createTurnFinishMethods: finish.createTurnFinishMethods,
  createTurnStartMethods,
  // Passes on the core and nothing else: a further argument from the caller would not reach the
  // guard.
  startStuckPhaseGuard: (core) => startStuckPhaseGuard(core),
  createTurnAdmissionMethods: intake.createTurnAdmissionMethods,
  createLocalTurnMethods: intake.createLocalTurnMethods,
  createTurnSteerMethods: intake.createTurnSteerMethods,
  createRunCoordinator: dispatch.createRunCoordinator,
  createTurnDispatchMethods: dispatch.createTurnDispatchMethods,
  createTurnQueueDispatchMethods: dispatch.createTurnQueueDispatchMethods,
  createTurnQueueRecoveryMethods: dispatch.createTurnQueueRecoveryMethods,
  createTurnQueueLifecycleMethods: dispatch.createTurnQueueLifecycleMethods,
  createTurnRecoveryMethods,
};
