/*
 * Words the summary of one thought or of a finished group, with the time taken where it is known.
 * Live thoughts show their newest words, finished ones only their duration. Blank thoughts are
 * filtered out the same way for deciding on a group and for summing it up, so both work on the
 * same entries.
 */
import type { ThinkingEntry, TimelineEntry } from "../../../shared/records/index.ts";
import { oneLine } from "../../../shared/values/index.ts";
import { t } from "../../base/index.ts";

/** The longest preview of a thought that is still going on. */
export const THINKING_SUMMARY_MAX = 72;

/** The end of a text, where the newest thought stands. */
export function thinkingSummaryPreview(text: string, limit = THINKING_SUMMARY_MAX): string {
  // The limit applies to the text once it is on one line, and includes the ellipsis: 72 leaves 71
  // code units.
  const line = oneLine(text);
  if (line.length <= limit) return line;
  // A character of two code units is not cut in half.
  return `…${line.slice(1 - limit).replace(/^[\uDC00-\uDFFF]/, "")}`;
}

export function buildThinkingSummaryLabel(
  thought: Pick<ThinkingEntry, "text" | "startTs" | "ts"> | string,
  live: boolean,
): string {
  // A bare string carries no times, so it gets the wording without seconds, as does anything under
  // half a second.
  const seconds = typeof thought === "string" ? 0 : Math.round(durationOf(thought) / 1000);
  if (!live) return seconds >= 1 ? t("turn.thinking.doneSummary", { seconds }) : t("turn.thinking.doneTitle");
  const preview = thinkingSummaryPreview(typeof thought === "string" ? thought : thought.text);
  if (!preview) return t("turn.thinking.title");
  return seconds >= 1
    ? t("turn.thinking.liveSummaryTimed", { seconds, preview })
    : t("turn.thinking.liveSummary", { preview });
}

export const renderableThinkingEntries = (entries: readonly TimelineEntry[]): ThinkingEntry[] =>
  entries.filter((entry) => entry.kind === "thinking").filter(({ text }) => text.trim() !== "");

/**
 * A single thought needs no group, and blank ones don't help to reach two.
 */
export const shouldGroupFinishedThinking = (entries: readonly TimelineEntry[], sealed: boolean): boolean =>
  sealed && renderableThinkingEntries(entries).length >= 2;

export function buildThinkingGroupSummary(entries: readonly TimelineEntry[]): string {
  const thoughts = renderableThinkingEntries(entries);
  // The times are added before rounding, so several short thoughts can still make up a second.
  const seconds = Math.round(thoughts.reduce((sum, thought) => sum + durationOf(thought), 0) / 1000);
  const count = thoughts.length;
  return seconds >= 1
    ? t("timeline.thinkingGroupTimed", { count, seconds })
    : t("timeline.thinkingGroup", { count });
}

/** Stored entries may lack their times. */
function durationOf({ startTs, ts }: { startTs?: number; ts?: number }): number {
  // An end before the start counts as 0, so it cannot shorten a group's sum.
  return typeof startTs === "number" && typeof ts === "number" ? Math.max(0, ts - startTs) : 0;
}
