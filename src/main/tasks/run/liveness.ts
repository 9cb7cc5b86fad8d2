/*
 * Turns an engine notice into values that a run can show. A known notice code decides the status
 * before the event type or level is looked at, and the notice's counters are reduced to one
 * percentage. Both functions depend on the notice alone and store nothing; that is left to the
 * caller.
 */
import type { EngineNotice } from "../../../shared/records/index.ts";
import { clamp } from "../../../shared/values/index.ts";
import { NO_VISIBLE_PROGRESS } from "./task-run.ts";
import type { RunRisk } from "./types.ts";

export type NoticeEventType = "engine.notice" | "engine.warning";

/** What an engine notice says of the run. */
export interface SignOfLife {
  readonly status: string;
  readonly noticeCode: string;
  readonly detail: string;
  readonly countsAsActivity: boolean;
  readonly phase?: string;
  readonly risk?: Pick<RunRisk, "code" | "level" | "message">;
}

export function signOfLife(notice: EngineNotice, eventType: NoticeEventType): SignOfLife {
  const noticeCode = notice.code.trim();
  const detail = (notice.detail || notice.message || "").trim();
  const sign = { noticeCode, detail, countsAsActivity: false };
  switch (noticeCode) {
    case "longWait":
    case "waitingForFirstResponse": {
      const code = NO_VISIBLE_PROGRESS;
      const risk = { code, level: "info", message: detail || code } as const;
      return { ...sign, status: "no_visible_progress", phase: "waiting", risk };
    }
    case "toolProgress":
    case "shellLongRunning":
      return { ...sign, status: "tool_running", phase: "tool_running" };
    case "workProgress":
      return { ...sign, status: "work_running", phase: "work_running", countsAsActivity: true };
  }
  // Only codes not handled above get here, so a "longWait" that arrives as engine.warning still
  // gives a risk of level info.
  if (eventType === "engine.warning" || notice.level === "warning") {
    const code = noticeCode || "ENGINE_WARNING";
    return { ...sign, status: "warning", risk: { code, level: "warning", message: detail || code } };
  }
  return { ...sign, status: notice.level === "progress" ? "running" : "runtime_notice" };
}

/** From 0 to 100; null when the notice doesn't say. */
export function progressValueFromNotice({ progress }: EngineNotice): number | null {
  if (!progress) return null;
  const stated = Number(progress.percent ?? progress.value);
  const current = Number(progress.current ?? progress.done ?? progress.writtenBytes ?? progress.currentBytes);
  const total = Number(progress.total ?? progress.max ?? progress.totalBytes);
  const share = total > 0 ? (current / total) * 100 : Number.NaN;
  // A stated percentage wins over the computed share. Missing numbers become NaN and are passed
  // over: current 5 of total 20 gives 25, a stated 150 is clamped to 100, and a total of 0 alone
  // gives null.
  const percent = [stated, share].find(Number.isFinite);
  return percent === undefined ? null : clamp(percent, 0, 100);
}
