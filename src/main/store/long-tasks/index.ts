export { LongTaskStore } from "./long-task-store.ts";
export * from "./records.ts";
export { normalizeScope, type ProcessJobScope, REQUIRED_SCOPE_KEYS } from "./scope.ts";
