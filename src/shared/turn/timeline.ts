import type {
  EngineNotice,
  NoticeEntry,
  TextEntry,
  ThinkingEntry,
  TimelineEntry,
  TimelineTarget,
  TimelineTool,
  ToolEntry,
  TurnNotice,
} from "../records/index.ts";
import { setActivityLabel } from "./timeline-activity.ts";
import { hasKeys, type MediaPreviewLabels, toolPreview } from "./timeline-tool-preview.ts";

/*
 * Text and thinking arrive in thousands of small pieces, so a piece costs the same however long the timeline is.
 * That rests on one rule: among text and thinking entries the streaming ones stand last. Behind a sealed one,
 * none streams any more.
 */

type Block = TextEntry | ThinkingEntry;

const TODO_TOOL = "todowrite";

/** Ends the streaming entries of these kinds: what comes next begins an entry of its own. */
export function closeStreamingBlocks(
  target: TimelineTarget,
  ts = Date.now(),
  kinds: readonly Block["kind"][] = ["thinking", "text"],
): void {
  for (const block of streamingBlocks(target.timeline)) {
    if (!kinds.includes(block.kind)) continue;
    block.status = "done";
    block.ts = ts;
  }
}

export function appendTimelineText(target: TimelineTarget, text: string, ts = Date.now()): void {
  if (!text) return;
  closeStreamingBlocks(target, ts, ["thinking"]);
  const last = target.timeline.at(-1);
  if (last?.kind === "text" && last.status === "streaming") {
    last.text += text;
    last.ts = ts;
    return;
  }
  const id = `text_${countOf(target.timeline, "text") + 1}`;
  target.timeline.push({ kind: "text", id, text, status: "streaming", ts });
}

/** When the model ends a step: one that ends with words, and not with a call, has answered. */
export function noteStepEnd({ timeline }: TimelineTarget, stopReason: string | null | undefined): void {
  const last = timeline.findLast(({ kind }) => kind !== "notice");
  // The to-do list keeps its place, so the words before a later tick stand last.
  if (last?.kind === "text" && stopReason !== "tool-calls") last.isAnswer = true;
}

/** A notice in between does not split a thought; a tool call does. */
export function upsertTimelineThinking(target: TimelineTarget, text: string, ts = Date.now()): void {
  if (!text) return;
  closeStreamingBlocks(target, ts, ["text"]);
  for (const block of streamingBlocks(target.timeline)) {
    if (block.kind !== "thinking") continue;
    block.text += text;
    block.ts = ts;
    return;
  }
  const id = `think_${countOf(target.timeline, "thinking") + 1}`;
  target.timeline.push({
    kind: "thinking",
    id,
    startTs: ts,
    text,
    collapsed: true,
    status: "streaming",
    ts,
  });
}

/**
 * Adds a tool call, or takes over what an update brings. All to-do lists of a turn share one entry. Answers the
 * entry, to which the page adds what only its cards show.
 */
export function upsertTimelineTool(
  target: TimelineTarget,
  tool: TimelineTool,
  mediaLabels: MediaPreviewLabels,
  ts = Date.now(),
): ToolEntry | null {
  if (!tool.id) return null;
  let entry = findToolEntry(target.timeline, tool.id, tool.name);
  if (entry) {
    // The list keeps its place, but the words before a tick and after it are two texts.
    if (entry.name.toLowerCase() === TODO_TOOL) closeStreamingBlocks(target, ts);
    entry.ts = ts;
    updateToolEntry(entry, tool);
  } else {
    closeStreamingBlocks(target, ts);
    entry = newToolEntry(tool.id, tool, ts);
    target.timeline.push(entry);
  }
  entry.preview = toolPreview(entry, mediaLabels);
  if (entry.status === "running" && hasKeys(tool.input)) setActivityLabel(target, entry.preview);
  return entry;
}

/** Adds a notice, or puts it in the place of the one that it replaces. Answers the entry. */
export function appendTimelineNotice(
  target: TimelineTarget,
  notice: EngineNotice | null | undefined,
  ts = Date.now(),
): NoticeEntry | null {
  if (!notice || notice.panel === false) return null;
  const entry = noticeEntry(notice, ts);
  const { timeline } = target;
  const replaced = entry.replacesCode || entry.code;
  if (entry.replace && replaced) {
    const index = timeline.findLastIndex(
      (old) =>
        old.kind === "notice" &&
        (old.code === replaced || old.code === entry.code || old.replacesCode === replaced),
    );
    if (index >= 0) {
      const merged = { ...timeline[index], ...entry };
      timeline[index] = merged;
      return merged;
    }
  }
  timeline.push(entry);
  return entry;
}

/** A call begins when it is allowed: the time that the user took to decide is not its own. */
export function restartToolClock({ timeline }: TimelineTarget, callId: string | undefined, ts: number): void {
  const index = timeline.findLastIndex((entry) => entry.kind === "tool" && entry.id === callId);
  const entry = timeline[index];
  if (entry?.kind === "tool" && entry.status === "running") timeline[index] = { ...entry, startTs: ts };
}

/** A turn as it was kept before there were timelines. */
export type LegacyTurn = {
  readonly startedAt?: number;
  readonly thinkingText?: string;
  readonly tools?: ReadonlyMap<string, TimelineTool> | readonly TimelineTool[];
  readonly notices?: readonly TurnNotice[];
};

export function buildTimelineFromLegacy(turn: LegacyTurn, mediaLabels: MediaPreviewLabels): TimelineEntry[] {
  const ts = turn.startedAt || Date.now();
  const text = turn.thinkingText?.trim();
  const thinking: TimelineEntry[] = text
    ? [{ kind: "thinking", id: "think_1", startTs: ts, text, collapsed: true, status: "done", ts }]
    : [];
  const tools = [...(turn.tools?.values() ?? [])].flatMap((tool) => {
    if (!tool.id) return [];
    const entry = newToolEntry(tool.id, { ...tool, status: tool.status ?? "done" }, ts);
    return [{ ...entry, preview: toolPreview(entry, mediaLabels) }];
  });
  const notices = (turn.notices ?? []).flatMap(({ payload: { notice }, ts: noticed = ts }) =>
    notice.panel === false ? [] : [noticeEntry(notice, noticed)],
  );
  return [...thinking, ...tools, ...notices];
}

function* streamingBlocks(timeline: readonly TimelineEntry[]): Generator<Block> {
  for (let index = timeline.length - 1; index >= 0; index -= 1) {
    const entry = timeline[index];
    if (entry?.kind !== "text" && entry?.kind !== "thinking") continue;
    if (entry.status !== "streaming") return;
    yield entry;
  }
}

function findToolEntry(
  timeline: readonly TimelineEntry[],
  id: string,
  name: string | undefined,
): ToolEntry | undefined {
  const isTodoList = name?.toLowerCase() === TODO_TOOL;
  const isMeant = (entry: TimelineEntry): entry is ToolEntry =>
    entry.kind === "tool" && (isTodoList ? entry.name.toLowerCase() === TODO_TOOL : entry.id === id);
  return timeline.findLast(isMeant);
}

function newToolEntry(id: string, tool: TimelineTool, ts: number): ToolEntry {
  return {
    kind: "tool",
    id,
    startTs: ts,
    name: tool.name || "Tool",
    preview: "",
    input: tool.input ?? {},
    partialJson: tool.partialJson ?? "",
    status: tool.status || "running",
    result: tool.result ?? null,
    parentToolUseId: tool.parentToolUseId ?? null,
    ts,
  };
}

function updateToolEntry(entry: ToolEntry, tool: TimelineTool): void {
  if (tool.name) entry.name = tool.name;
  if (tool.input) entry.input = tool.input;
  if (tool.partialJson) entry.partialJson = tool.partialJson;
  if (tool.status) entry.status = tool.status;
  if (tool.result !== undefined) entry.result = tool.result;
}

function noticeEntry(notice: EngineNotice, ts: number): NoticeEntry {
  return {
    kind: "notice",
    code: notice.code,
    ...(notice.params && { params: notice.params }),
    level: notice.level || "info",
    detail: notice.detail || notice.message || "",
    done: Boolean(notice.done),
    replace: Boolean(notice.replace),
    replacesCode: notice.replacesCode ?? "",
    ts,
  };
}

const countOf = (timeline: readonly TimelineEntry[], kind: TimelineEntry["kind"]): number =>
  timeline.reduce((count, entry) => count + Number(entry.kind === kind), 0);
