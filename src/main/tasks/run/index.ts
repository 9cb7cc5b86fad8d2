export type { FollowedRun } from "./followed-run.ts";
export { applyIntentContractToTaskRun, compactTaskRun } from "./task-run.ts";
export {
  createTaskRunRuntime,
  shouldBeginTaskRunAtTurnStart,
  type TaskRunRuntime,
} from "./task-run-runtime.ts";
export type { TaskRun } from "./types.ts";
