export * from "./agent-task-graph.ts";

export * from "./agent-task-graph-store.ts";
export * from "./agent-task-operations.ts";
export { checked, textLine, wholeNumber } from "./checked-fields.ts";
export { CodedError } from "./coded-error.ts";
export { rowLimit } from "./columns.ts";
export * from "./parent-closure-recoveries.ts";
export * from "./task-context-registry.ts";
export * from "./task-lifecycle-statuses.ts";
export * from "./task-lifecycles.ts";
export * from "./task-results.ts";
export * from "./task-stores.ts";
