import type { EngineNotice } from "../runtime-events/index.ts";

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

/** The only notices of the level "progress" that show in the process panel. */
export const LIVE_PROGRESS_PANEL_CODES: ReadonlySet<string> = new Set([
  "compactBoundary",
  "waitingForFirstResponse",
  "longWait",
  "taskProgress",
  "taskCompleted",
  "subagentSlow",
  "subagentVerySlow",
  "subagentCompleted",
  "toolProgress",
  "workProgress",
  "shellLongRunning",
  "documentPreparing",
]);

function isNotice(value: unknown): value is Partial<EngineNotice> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function noticeVisibleInPanel(notice: unknown): boolean {
  if (!isNotice(notice) || notice.panel === false) return false;
  const code = notice.code ?? "";
  if (PANEL_HIDDEN_CODES.has(code)) return false;
  if (notice.level === "progress" && !LIVE_PROGRESS_PANEL_CODES.has(code)) return false;
  return notice.panel === true || notice.level === "warning";
}

/** Marks a notice that the panel leaves out. It still goes on: the turn is stored with it. */
export function sanitizeNoticeForIngest<Notice>(notice: Notice): Notice {
  if (!isNotice(notice) || noticeVisibleInPanel(notice)) return notice;
  return { ...notice, panel: false };
}
