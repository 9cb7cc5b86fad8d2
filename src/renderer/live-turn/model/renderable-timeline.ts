import {
  buildTimelineFromLegacy,
  type NoticeEntry,
  type TextEntry,
  type TimelineEntry,
} from "../../../shared/turn/index.ts";
import { t } from "../../base/index.ts";
import { isTokenCountDetail } from "./activity.ts";
import type { LiveTurn } from "./live-turn.ts";
import { mediaPreviewLabels } from "./tool-model.ts";

/**
 * The entries that make up the answer: the turn's last words. A notice in between, such as the sign of life of a
 * long answer, opens a new entry but does not end the answer; a tool call or a thought does.
 */
export function answerEntries(timeline: readonly TimelineEntry[]): TextEntry[] {
  const end = timeline.findLastIndex(({ kind }) => kind === "text");
  const before = timeline.slice(0, end + 1);
  const start = before.findLastIndex(({ kind }) => kind === "tool" || kind === "thinking");
  return before.slice(start + 1).filter((entry) => entry.kind === "text");
}

/** What the agent said before the step that it is at stands above that step, like all that it did in that order. */
function isBackAtWork({ timeline, final }: Pick<LiveTurn, "timeline" | "final">): boolean {
  const latest = timeline.findLast(({ kind }) => kind !== "notice");
  return !final && (latest?.kind === "tool" || latest?.kind === "thinking");
}

/**
 * The answer as far as the timeline tells it: "" while the agent works on after its last words, null when it has not
 * said anything.
 */
export function lastTimelineText(turn: Pick<LiveTurn, "timeline" | "final">): string | null {
  const entries = answerEntries(turn.timeline);
  if (entries.length === 0) return null;
  if (isBackAtWork(turn)) return "";
  return entries
    .map(({ text }) => text)
    .join("")
    .trim();
}

/** A turn that failed tells why in the answer's place. What the agent had said by then stays with its work. */
function isAnswerReplaced(turn: LiveTurn): boolean {
  const told = turn.final?.type === "turn.failed" ? turn.final.payload.assistant : undefined;
  return typeof told === "string" && !told.includes(lastTimelineText(turn) ?? "");
}

/** What the process section shows: all that happened but the answer, which stands for itself. */
export function getRenderableTimeline(turn: LiveTurn): TimelineEntry[] {
  const timeline =
    turn.timeline.length > 0 ? turn.timeline : buildTimelineFromLegacy(turn, mediaPreviewLabels());
  const isWork = isAnswerReplaced(turn) || isBackAtWork(turn);
  const answer = new Set<TimelineEntry>(isWork ? [] : answerEntries(timeline));
  return timeline.filter((entry) => {
    if (entry.kind === "text") return !answer.has(entry) && entry.text.trim() !== "";
    return entry.kind !== "notice" || isShown(entry);
  });
}

const isShown = (entry: NoticeEntry): boolean =>
  entry.code !== "thinkingProgress" && !isTokenCountDetail(entry.detail) && resolveNoticeDetail(entry) !== "";

/** The words of a notice; "" when there is nothing to show. */
export function resolveNoticeDetail({ code, detail }: Pick<NoticeEntry, "code" | "detail">): string {
  const words = detail.trim();
  if (code === "turnSteered") return [t("message.steerBadge"), words].filter(Boolean).join(": ");
  if (words || !code.trim()) return words;
  const key = `engine.${code.trim()}`;
  const text = t(key);
  return text === key ? "" : text;
}
