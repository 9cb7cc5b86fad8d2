export type {
  AdmissionContext,
  AdmissionErrorCode,
  AdmissionInput,
  AdmissionResult,
  CurrentSnapshot,
} from "./admission.ts";
export type { AdmissionKeyColumn, ExternalIdentity } from "./admission-keys.ts";
export {
  type CompositionSnapshot,
  fallbackSnapshot,
  normalizeSnapshot,
  type TurnBinding,
  type TurnBindingSnapshot,
} from "./binding-snapshot.ts";
export type { DispatchClaim, DispatchClaimResult, DispatchRefusal, PromotionPatch } from "./dispatch.ts";
export {
  createQueueRecoveryEnvelope,
  normalizeQueueRecoveryEnvelope,
  type QueueRecoveryEnvelope,
  type QueueRecoveryOption,
} from "./queue-recovery-envelope.ts";
export type { TaskCoreResult } from "./task-core.ts";
export type { TerminalPatch, TerminalRefusal, TerminalResult, TurnTerminalClaim } from "./terminal.ts";
export {
  INHERITABLE_TURN_STATUSES,
  OUTCOME_UNKNOWN_TURN_STATUSES,
  TERMINAL_TURN_STATUSES,
  type TurnDelivery,
  type TurnInput,
  type TurnInputStatus,
  type TurnMetadata,
} from "./turn-input.ts";
export { TurnAdmissionError, TurnInputStore } from "./turn-input-store.ts";
export type { WorldBookBinding } from "./world-book-bindings.ts";
