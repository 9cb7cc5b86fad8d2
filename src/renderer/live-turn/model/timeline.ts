import type { EngineNotice, NoticeEntry, TimelineTarget, ToolRecord } from "../../../shared/records/index.ts";
import {
  appendTimelineNotice as appendNotice,
  MODEL_WAIT_CODES,
  upsertTimelineTool as upsertTool,
} from "../../../shared/turn/index.ts";
import { isTokenCountDetail } from "./activity.ts";
import { mediaPreviewLabels } from "./tool-model.ts";

/* The page's copies of tools and notices carry more than the stored ones: what only its cards show. */

/** Notices that say only that the work goes on: each refresh takes the place of the one before. */
export const LIVENESS_NOTICE_CODES: ReadonlySet<string> = new Set(["toolProgress", ...MODEL_WAIT_CODES]);

export function upsertTimelineTool(target: TimelineTarget, tool: ToolRecord, ts: number): void {
  const entry = upsertTool(target, tool, mediaPreviewLabels(), ts);
  if (!entry) return;
  entry.metadata = tool.metadata ?? entry.metadata ?? {};
  entry.title = tool.title || entry.title || "";
}

export function appendTimelineNotice(
  target: TimelineTarget,
  notice: EngineNotice | null | undefined,
  ts: number,
): void {
  if (!notice || notice.code === "thinkingProgress" || isTokenCountDetail(notice.detail ?? "")) return;
  const entry = appendNotice(target, notice, ts);
  if (!entry) return;
  entry.progress = notice.progress ?? null;
  if (LIVENESS_NOTICE_CODES.has(entry.code)) moveToEnd(target, entry);
}

/** A refreshed sign of life is the newest thing that happened, and is shown only as long as it is that. */
function moveToEnd({ timeline }: TimelineTarget, entry: NoticeEntry): void {
  const index = timeline.lastIndexOf(entry);
  if (index === timeline.length - 1) return;
  timeline.splice(index, 1);
  timeline.push(entry);
}
