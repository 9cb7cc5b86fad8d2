/* What every send and every turn needs of the area. It is loaded at the start, so it imports nothing of the library. */

export { isDomainCode } from "../limits/coded-error.ts";
export type { ReceiptActionName } from "./action-broker.ts";
export { CharacterDrafts } from "./character-drafts.ts";
export { type AuthoringIntent, buildCharacterAuthoringEngineText } from "./intent.ts";
export { AGENT_DRAFT_SOURCE_KIND, CharacterWorldsReceiptStore, isAuthoringKind } from "./receipt-store.ts";
