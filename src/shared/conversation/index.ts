export { isSteering, ownText } from "./message-text.ts";
export { recordRichness } from "./record-richness.ts";
export { type DraftHolder, scheduledDraftSignature } from "./scheduled-draft.ts";
export {
  ASK_FOR_SILENCE,
  buildTaskPrompt,
  isSilentAnswer,
  NOBODY_ANSWERS_NOW,
  readTaskPrompt,
  requestIn,
  type ScheduledRequest,
  SILENT_ANSWERS,
  saysMore,
  workIn,
} from "./scheduled-run.ts";
