export { closeTaskOfLostTurn } from "./lost-turns.ts";
export { type EmitEvent, TaskLifecycles } from "./task-lifecycles.ts";
export { markTaskResultDelivered, persistTaskResult } from "./task-results.ts";
