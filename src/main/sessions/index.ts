export {
  ARTIFACT_SCHEMA_VERSION,
  backfillMessageArtifacts,
  type TurnResultBuilder,
} from "./artifact-backfill.ts";
export type { MigrationProgress } from "./background-work.ts";
export type { ConversationPage, MessageExtra, MetaUpdater } from "./conversation-messages.ts";
export { defaultSessionTitle } from "./default-title.ts";
export {
  hasResumeArtifacts,
  migrateGlobalResumeArtifacts,
  resetSessionEngineCache,
} from "./engine-cache.ts";
export type { DeleteResult, SessionSummary } from "./lifecycle.ts";
export type { SessionProjects } from "./load-sessions.ts";
export { buildResumeBinding, type ResumeBinding, stableHash, verifyResumeBinding } from "./resume-binding.ts";
export {
  type ContinuityAnswer,
  classifyResumeContinuity,
  verifyRunnerResumeContinuity,
} from "./resume-continuity.ts";
export type { ResumeClaim } from "./resume-links.ts";
export type { ConversationLeftovers } from "./session-context.ts";
export { SessionManager, type SessionManagerOptions } from "./session-manager.ts";
export type { SessionRecord } from "./session-record.ts";
export type { SessionStores } from "./session-stores.ts";
export type { OwnerScopeAnswer, SessionTurnInputs } from "./session-turn-inputs.ts";
export * from "./tasks/index.ts";
