export type {
  AdmissionInput,
  AdmissionResult,
  CurrentSnapshot,
} from "./admission.ts";
export type { ExternalIdentity } from "./admission-keys.ts";
export {
  fallbackSnapshot,
  isWholeNumber,
  normalizeSnapshot,
  optionalId,
  type TurnBinding,
} from "./binding-snapshot.ts";
export { deepFreeze, isBoundedText, MAX_CHARACTER_BINDING_BYTES } from "./bounded-json.ts";
export { currentConversationSnapshot, type Guest, latestGuest } from "./conversation-snapshot.ts";
export type { DispatchClaim, DispatchClaimResult, PromotionPatch } from "./dispatch.ts";
export { speakerOfLatestAnswer } from "./latest-speaker.ts";
export {
  createQueueRecoveryEnvelope,
  normalizeQueueRecoveryEnvelope,
  type QueueRecoveryEnvelope,
  type QueueRecoveryOption,
} from "./queue-recovery-envelope.ts";
export { MAX_TASK_CORE_BYTES } from "./rows.ts";
export type { TaskCoreResult } from "./task-core.ts";
export type { TerminalPatch, TerminalResult, TurnTerminalClaim } from "./terminal.ts";
export {
  hasTurnEnded,
  OUTCOME_UNKNOWN_TURN_STATUSES,
  type TurnDelivery,
  type TurnInput,
} from "./turn-input.ts";
export { TurnInputStore } from "./turn-input-store.ts";
export { BOOK_SCOPES, normalizeWorldBookBindings, type WorldBookBinding } from "./world-book-bindings.ts";
