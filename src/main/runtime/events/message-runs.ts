/*
 * Joins each unbroken run of assistant items into one and leaves all other items where they are.
 * The walk collects a run until another role or the end of the list closes it, then mergeRun joins
 * the items and mergeRecords their turn records. Identity comes from the last item of the run,
 * while texts, files, tools and costs are gathered from all of them. The items passed in are not
 * changed.
 */
import type { TimelineEntry } from "../../../shared/records/index.ts";
import { sumUsage } from "../../../shared/turn/index.ts";
import { firstText } from "../../../shared/values/index.ts";
import { isTodoTool } from "../../tools/index.ts";
import type { HistoryConversationItem, HistoryTurnRecord } from "./types.ts";

/**
 * A turn that uses tools leaves several assistant messages in the engine's history; the conversation shows
 * them as one.
 */
export function coalesceAssistantMessageRuns(
  items: readonly HistoryConversationItem[],
): HistoryConversationItem[] {
  const merged: HistoryConversationItem[] = [];
  let run: HistoryConversationItem[] = [];
  const endRun = () => {
    const [first, ...others] = run;
    // A single message passes through as it is, with its text untrimmed and its timeline
    // untouched. An empty run, as between two user messages, adds nothing.
    if (first) merged.push(others.length ? mergeRun(first, run) : first);
    run = [];
  };
  for (const item of items) {
    if (item.role === "assistant") {
      run.push(item);
      continue;
    }
    // The run has to be closed before the other item is added, or the answer would land behind the
    // message that followed it.
    endRun();
    merged.push(item);
  }
  // A list that ends with an assistant message still has an open run here.
  endRun();
  return merged;
}

function mergeRun(
  first: HistoryConversationItem,
  run: readonly HistoryConversationItem[],
): HistoryConversationItem {
  const last = run.at(-1) ?? first;
  // The last item's files are taken out because the list is built anew from every member.
  const { files: _, ...item } = last;
  const files = run.flatMap((member) => member.files ?? []);
  // A member without content of its own lends the text of its record.
  const content = joinTexts(run.map((member) => member.content || member.record?.assistantText));
  const record = mergeRecords(run, content);
  return {
    ...item,
    content,
    failed: run.some((member) => member.failed),
    ...(files.length > 0 && { files }),
    ...(record && { record }),
  };
}

function mergeRecords(run: readonly HistoryConversationItem[], content: string): HistoryTurnRecord | null {
  const records = run.flatMap((member) => member.record ?? []);
  const [first] = records;
  const last = records.at(-1);
  // With a single record both names mean the same one; with none the merged item gets no new
  // record.
  if (!first || !last) return null;

  // Ranges come from every item of the run, also from those without a record.
  const ranges = run.map(timeRange);
  const startedAt = earliest(ranges.map((range) => range.start)) ?? first.startedAt ?? null;
  const endedAt = latest(ranges.map((range) => range.end)) ?? last.endedAt ?? null;
  // The duration spans the run with its pauses: an item at 1000 lasting 500 and one at 3000
  // lasting 2000 give 1000 to 5000, so 4000 and not 2500.
  const known = typeof startedAt === "number" && typeof endedAt === "number" && endedAt >= startedAt;
  const usages = records.flatMap((record) => record.usage ?? []);
  // Unknown costs are left out before adding, so that a run without any known cost stays null and
  // doesn't look free.
  const costs = records.map((record) => record.totalCostUsd).filter((cost) => Number.isFinite(cost));
  // A field that isn't named below comes from the last record, even when its value there is null.
  return {
    ...first,
    ...last,
    assistantText: content,
    thinkingText: joinTexts(records.map((record) => record.thinkingText)),
    contentBlocks: records.flatMap((record) => record.contentBlocks),
    protocolUnknown: records.flatMap((record) => record.protocolUnknown),
    processEvents: records.flatMap((record) => record.processEvents),
    tools: records.flatMap((record) => record.tools),
    notices: records.flatMap((record) => record.notices),
    timeline: closeTimeline(records.flatMap((record) => record.timeline)),
    startedAt,
    endedAt,
    durationMs: known ? endedAt - startedAt : (last.durationMs ?? first.durationMs ?? null),
    totalCostUsd: costs.length
      ? costs.reduce<number>((sum, cost) => sum + (cost ?? 0), 0)
      : (last.totalCostUsd ?? first.totalCostUsd ?? null),
    usage: usages.length > 0 ? sumUsage(usages) : null,
    meta: {
      ...first.meta,
      ...last.meta,
      opencode: {
        ...last.meta.opencode,
        mergedAssistantMessageIds: run
          .map((member) => firstText(member.engineMessageId, member.id))
          .filter(Boolean),
      },
    },
  };
}

/** A text that repeats the one before it is a second report of the same answer. */
function joinTexts(texts: readonly (string | undefined)[]): string {
  // Empty texts go first, so a repeat is found across them: "A", "", "A", "B" becomes "A" and "B".
  // Only neighbours are compared; "A", "B", "A" keeps all three.
  return texts
    .map((text) => (text ?? "").trim())
    .filter(Boolean)
    .filter((text, index, all) => text !== all[index - 1])
    .join("\n\n");
}

function timeRange(item: HistoryConversationItem): { start: number | null; end: number | null } {
  const durationMs = item.record?.durationMs;
  const start = timeOf(item.timestamp);
  // Without a duration the item ends where it starts; without a readable timestamp both ends are
  // null.
  const afterDuration = start !== null && typeof durationMs === "number" ? start + durationMs : null;
  return { start, end: afterDuration ?? start };
}

function timeOf(timestamp: string): number | null {
  const time = Date.parse(timestamp);
  return Number.isNaN(time) ? null : time;
}

/**
 * Math.min and Math.max would read null as 0, which would move a start to 1970.
 */
const numbersIn = (values: readonly (number | null)[]) => values.filter((value) => value !== null);

function earliest(values: readonly (number | null)[]): number | null {
  const numbers = numbersIn(values);
  // Math.min of nothing is Infinity, hence null for an empty list.
  return numbers.length ? Math.min(...numbers) : null;
}

function latest(values: readonly (number | null)[]): number | null {
  const numbers = numbersIn(values);
  return numbers.length ? Math.max(...numbers) : null;
}

/** Nothing streams any more, and of the to-do lists only the latest holds. */
function closeTimeline(timeline: readonly TimelineEntry[]): TimelineEntry[] {
  const entries = timeline.map((entry): TimelineEntry => {
    const isText = entry.kind === "text" || entry.kind === "thinking";
    return isText && entry.status === "streaming" ? { ...entry, status: "done" } : entry;
  });
  // Searched in the new entries, since the filter below compares by identity and a streaming text
  // was replaced by a copy. Without a to-do entry nothing is dropped.
  const latestTodos = entries.findLast(isTodoEntry);
  return entries.filter((entry) => !isTodoEntry(entry) || entry === latestTodos);
}

function isTodoEntry(entry: TimelineEntry): boolean {
  return entry.kind === "tool" && isTodoTool(entry.name);
}
