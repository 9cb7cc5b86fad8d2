export { isSteering, ownText } from "./message-text.ts";
export { recordRichness } from "./record-richness.ts";
export { type DraftHolder, scheduledDraftSignature } from "./scheduled-draft.ts";
export { buildTaskPrompt, readTaskPrompt, requestIn, type ScheduledRequest } from "./scheduled-run.ts";
