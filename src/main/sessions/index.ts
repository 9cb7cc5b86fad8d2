export {
  ARTIFACT_SCHEMA_VERSION,
  type TurnResultBuilder,
} from "./artifact-backfill.ts";
export type { ConversationPage } from "./conversation-messages.ts";
export { defaultSessionTitle } from "./default-title.ts";

export {
  hasResumeArtifacts,
  migrateGlobalResumeArtifacts,
  resetSessionEngineCache,
} from "./engine-cache.ts";

export { persistedSessions } from "./index-file.ts";
export { mergeSessionMessages } from "./merge-messages.ts";
export { buildResumeBinding, type ResumeBinding, verifyResumeBinding } from "./resume-binding.ts";
export {
  classifyResumeContinuity,
  isEngineAheadOfClock,
  verifyRunnerResumeContinuity,
} from "./resume-continuity.ts";
export type { ResumeClaim } from "./resume-links.ts";

export { SessionManager, type SessionManagerOptions } from "./session-manager.ts";
export type { SessionRecord } from "./session-record.ts";
export * from "./tasks/index.ts";
export { deletedSessionIds } from "./tombstones.ts";
