export type * from "./collaborators.ts";
export type { CompactionBody } from "./compaction.ts";
export { COMPACTION_MEMORY_DIRNAME } from "./dispatch.ts";
export type { HistoryPageRequest } from "./engine-history.ts";
export { normalizeRequiredTools, type RequiredToolEvidence } from "./required-tool-state.ts";
export { OpencodeAgentSession, type RunnerEvents } from "./runner.ts";
export { type RunnerTiming, readRunnerTiming } from "./timing.ts";
export type * from "./types.ts";
