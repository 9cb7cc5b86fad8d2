export {
  compactionMemoryDir,
  removeCompactionMemoryFiles,
  writeCompactionMemoryFile,
} from "./compaction/compaction-memory.ts";
export type { CompactingRunner, ContextCompaction } from "./compaction/compaction-runtime.ts";
export { evaluateContextOsScorecard } from "./scorecard.ts";
export { type ContextServices, createContextServices } from "./services.ts";
export {
  forgetSummarizedTurns,
  markSessionCompacted,
  markSessionCompactionFailed,
} from "./summary/summary-marks.ts";
export { emptySummary, type SessionMemorySummary } from "./summary/summary-record.ts";
export { clearSessionSummary, readSessionSummary } from "./summary/summary-store.ts";
