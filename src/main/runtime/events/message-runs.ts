import { isPlainRecord } from "../../base/index.ts";
import type { HistoryConversationItem, HistoryTurnRecord, UsageCounts } from "./types.ts";
import { firstText, recordOf } from "./values.ts";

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
    if (first) merged.push(others.length ? mergeRun(first, run) : first);
    run = [];
  };
  for (const item of items) {
    if (item.role === "assistant") {
      run.push(item);
      continue;
    }
    endRun();
    merged.push(item);
  }
  endRun();
  return merged;
}

function mergeRun(
  first: HistoryConversationItem,
  run: readonly HistoryConversationItem[],
): HistoryConversationItem {
  const last = run.at(-1) ?? first;
  const { files: _, ...item } = last;
  const files = run.flatMap((member) => member.files ?? []);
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
  if (!first || !last) return null;

  const ranges = run.map(timeRange);
  const startedAt = earliest(ranges.map((range) => range.start)) ?? first.startedAt ?? null;
  const endedAt = latest(ranges.map((range) => range.end)) ?? last.endedAt ?? null;
  const known = typeof startedAt === "number" && typeof endedAt === "number" && endedAt >= startedAt;
  const costs = records.map((record) => record.totalCostUsd).filter((cost) => Number.isFinite(cost));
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
    usage: sumUsage(records),
    meta: {
      ...first.meta,
      ...last.meta,
      opencode: {
        ...recordOf(last.meta?.opencode),
        mergedAssistantMessageIds: run
          .map((member) => firstText(member.engineMessageId, member.id))
          .filter(Boolean),
      },
    },
  };
}

/** A text that repeats the one before it is a second report of the same answer. */
function joinTexts(texts: readonly (string | undefined)[]): string {
  return texts
    .map((text) => (text ?? "").trim())
    .filter(Boolean)
    .filter((text, index, all) => text !== all[index - 1])
    .join("\n\n");
}

function timeRange(item: HistoryConversationItem): { start: number | null; end: number | null } {
  const { startedAt, endedAt, durationMs } = item.record ?? {};
  const start = timeOf(startedAt) ?? timeOf(item.timestamp);
  const afterDuration = start !== null && typeof durationMs === "number" ? start + durationMs : null;
  return { start, end: timeOf(endedAt) ?? afterDuration ?? timeOf(item.timestamp) };
}

/** Date-time texts only: a record's numbers repeat what its item's timestamp and duration say. */
function timeOf(value: unknown): number | null {
  const time = typeof value === "string" ? Date.parse(value) : Number.NaN;
  return Number.isNaN(time) ? null : time;
}

const numbersIn = (values: readonly (number | null)[]) => values.filter((value) => value !== null);

function earliest(values: readonly (number | null)[]): number | null {
  const numbers = numbersIn(values);
  return numbers.length ? Math.min(...numbers) : null;
}

function latest(values: readonly (number | null)[]): number | null {
  const numbers = numbersIn(values);
  return numbers.length ? Math.max(...numbers) : null;
}

function sumUsage(records: readonly HistoryTurnRecord[]): UsageCounts | null {
  const usages = records.flatMap((record) => record.usage ?? []);
  if (!usages.length) return null;
  const sum = (field: keyof UsageCounts) => usages.reduce((total, usage) => total + (usage[field] ?? 0), 0);
  return {
    input_tokens: sum("input_tokens"),
    output_tokens: sum("output_tokens"),
    cache_read_input_tokens: sum("cache_read_input_tokens"),
    cache_creation_input_tokens: sum("cache_creation_input_tokens"),
  };
}

/** Nothing streams any more, and of the to-do lists only the latest holds. */
function closeTimeline(timeline: readonly unknown[]): unknown[] {
  const entries = timeline.filter(isPlainRecord).map((entry) => {
    const isText = entry.kind === "text" || entry.kind === "thinking";
    return isText && entry.status === "streaming" ? { ...entry, status: "done" } : entry;
  });
  const latestTodos = entries.findLast(isTodoEntry);
  return entries.filter((entry) => !isTodoEntry(entry) || entry === latestTodos);
}

function isTodoEntry(entry: Readonly<Record<string, unknown>>): boolean {
  return entry.kind === "tool" && firstText(entry.name).toLowerCase() === "todowrite";
}
