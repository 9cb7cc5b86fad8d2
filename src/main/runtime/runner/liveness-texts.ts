import { buildToolPreviewLabel } from "../../../shared/turn/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import type { ActiveTool } from "./types.ts";

/** From here on a running tool is said to be silent, not active. */
const TOOL_PROGRESS_STALE_MS = 10_000;

/** "1m 5s", "2h 3m": two units at most. */
export function formatDuration(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return `${seconds}s`;
  const hours = Math.floor(minutes / 60);
  const [large, small] =
    hours === 0 ? [`${minutes}m`, `${seconds % 60}s`] : [`${hours}h`, `${minutes % 60}m`];
  return small.startsWith("0") ? large : `${large} ${small}`;
}

/** A label in one line of at most `limit` characters. */
export function compactProgressText(text: string, limit = 96): string {
  return shorten(text, limit);
}

export function lastActivityOf(tool: ActiveTool): number {
  return tool.lastActivityAt || tool.startedAt;
}

/** What the running tools are at, told by the one that moved last; empty without a running tool. */
export function genericToolProgressDetail(tools: readonly ActiveTool[], now: number): string {
  const latest = tools.reduce<ActiveTool | null>(
    (best, tool) => (best && lastActivityOf(best) >= lastActivityOf(tool) ? best : tool),
    null,
  );
  if (!latest) return "";
  const label =
    compactProgressText(latest.title) ||
    compactProgressText(buildToolPreviewLabel(latest.name, latest.input)) ||
    latest.name ||
    "Tool";
  const ran = `已运行 ${formatDuration(now - latest.startedAt)}`;
  const silence = Math.max(0, now - lastActivityOf(latest));
  const activity = silence >= TOOL_PROGRESS_STALE_MS ? `最近活动 ${formatDuration(silence)} 前` : "仍有活动";
  return tools.length === 1
    ? `${label} 正在运行 · ${ran} · ${activity}`
    : `${tools.length} 个工具运行中 · 当前：${label} · ${ran} · ${activity}`;
}
