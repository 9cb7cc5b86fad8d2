export { type DraftRequest, type DraftResult, parseDraftSmart } from "./drafts/drafts.ts";
export { looksLikeScheduledTaskIntent } from "./grammar/index.ts";
export { ScheduledTaskManager } from "./scheduled-task-manager.ts";
export * from "./templates.ts";
