export * from "./session-task-stores.ts";
