import "./styles/status.css";
import "./texts/index.ts";

export { renderTurnMemoryChip } from "./memory-chip.ts";
export { permissionLabelForView } from "./permission-label.ts";
export { applyStatusDisplay } from "./status-display.ts";
export {
  buildLiveStatusText,
  buildStatusFooterText,
  buildStatusText,
  liveElapsedSeconds,
  resolveLiveStatusActivity,
} from "./status-line.ts";
export {
  type SubagentEntry,
  subagentCurrentToolForView,
  subagentDescriptionForView,
  subagentLabelForView,
  subagentMetadataLineForView,
  subagentPanelOpenForView,
  subagentPanelSummaryForView,
  subagentPhaseLabelForView,
  subagentStatsLineForView,
  subagentStatusTextForView,
  subagentTranscriptTextForView,
} from "./subagents.ts";
export { renderTaskRunSummary, taskRunSummaryForView } from "./task-run-summary.ts";
export {
  buildThinkingGroupSummary,
  buildThinkingSummaryLabel,
  renderableThinkingEntries,
  shouldGroupFinishedThinking,
  thinkingSummaryPreview,
} from "./thinking.ts";
export { buildToolDurationSuffix, buildToolStatusLabel, progressPercent } from "./tools.ts";
export { formatTokenCount, summarizeTurnUsage, type UsageSummary } from "./usage.ts";
