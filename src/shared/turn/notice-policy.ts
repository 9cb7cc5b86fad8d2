import type { EngineNotice } from "../records/index.ts";

/** Never in the process panel, whatever else the notice says. */
export const PANEL_HIDDEN_CODES: ReadonlySet<string> = new Set([
  "sentToCli",
  "cliOutputReceived",
  "thinkingProgress",
  "rateLimit",
  "apiRetry",
  "shellDetached",
  "sessionReady",
  "orphanRuntimeEvent",
  "controlRequest",
  "unknownEvent",
  "toolSummary",
]);

/** Each says that the model is awaited, and why. They hold until the next step, and take each other's place. */
export const MODEL_WAIT_CODES: ReadonlySet<string> = new Set([
  "longWait",
  "retryUnreachable",
  "retryUnanswered",
  "retryRateLimited",
  "retryUsedUp",
  "retryOverloaded",
  "retryAfterError",
]);

/** The only notices of the level "progress" that show in the process panel. */
export const LIVE_PROGRESS_PANEL_CODES: ReadonlySet<string> = new Set([
  "compactBoundary",
  "waitingForFirstResponse",
  ...MODEL_WAIT_CODES,
  "taskProgress",
  "taskCompleted",
  "subagentSlow",
  "subagentVerySlow",
  "subagentCompleted",
  "toolProgress",
  "workProgress",
  "shellLongRunning",
  "documentPreparing",
  "scanReading",
  "legalKnowledgePackProgress",
]);

export function noticeVisibleInPanel(notice: EngineNotice): boolean {
  if (notice.panel === false) return false;
  const { code } = notice;
  if (PANEL_HIDDEN_CODES.has(code)) return false;
  if (notice.level === "progress" && !LIVE_PROGRESS_PANEL_CODES.has(code)) return false;
  return notice.panel === true || notice.level === "warning";
}

/** Marks a notice that the panel leaves out. It still goes on: the turn is stored with it. */
export function sanitizeNoticeForIngest(notice: EngineNotice): EngineNotice {
  return noticeVisibleInPanel(notice) ? notice : { ...notice, panel: false };
}
