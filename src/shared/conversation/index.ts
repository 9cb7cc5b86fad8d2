export { recordRichness } from "./record-richness.ts";
export { type DraftHolder, type DraftSignature, scheduledDraftSignature } from "./scheduled-draft.ts";
