export { hasScheduledTaskNegation, localIdentityAssistantResponse, PLAIN_TALK } from "./classify/index.ts";
export {
  LEFT_TO_MESSAGE,
  type ParentClosureHost,
  type ParentClosureRecovery,
  type ParentClosureSource,
  refuseParentClosure,
} from "./closure/index.ts";
export { archivedTaskContract, taskContractEventPayload, withTaskContractPrefix } from "./contract/index.ts";
export { trustedSourceTaskCore } from "./core/index.ts";
export {
  compactTaskRun,
  shouldBeginTaskRunAtTurnStart,
  type TaskRun,
  type TaskRunRuntime,
} from "./run/index.ts";
export { createTaskServices, type TaskOfTurn, type TaskServices } from "./services.ts";
export {
  buildSubagentIsolationHint,
  buildSubagentTelemetry,
  type SubagentProjection,
} from "./subagents/index.ts";
export type { TaskTurn } from "./task-turn.ts";
export { createTaskWork } from "./work.ts";
