import type { NoticeEntry, ThinkingEntry, ToolEntry } from "../../../../shared/records/index.ts";
import type { ChangedFile } from "../../changes/index.ts";
import { earlierAnswersOf, type LiveTurn } from "../../model/index.ts";
import { shouldGroupFinishedThinking } from "../../status/index.ts";
import {
  isQuestionEntry,
  isSubagentEntry,
  isTodoEntry,
  type ProcessEntry,
  type ProcessTool,
  partitionTimeline,
  type SubagentEntry,
} from "./entries.ts";
import { shouldCollapseProcessGroups, timelineForProcessView } from "./process-timeline.ts";
import { collectSubagentEntries } from "./subagents.ts";

/** What drawing any entry may need to know. */
export interface EntryContext {
  readonly sessionId: string;
  readonly turnId: string;
  readonly sealed: boolean;
  /** By the user, in the middle of its work. */
  readonly isStopped: boolean;
  /** By the id of the call that they ran under. */
  readonly childTools: ReadonlyMap<string, readonly ToolEntry[]>;
}

/** What one drawing of the process section needs to know. */
export interface ProcessRenderView {
  readonly timeline: readonly ProcessEntry[];
  readonly thinking: readonly ThinkingEntry[];
  readonly notices: readonly NoticeEntry[];
  readonly collapsed: boolean;
  /** Finished thoughts stand in one stack. */
  readonly groupThinking: boolean;
  readonly childToolIds: ReadonlySet<string>;
  /** By their ids: texts that are no remarks, however short. */
  readonly earlierAnswers: ReadonlySet<string>;
  /** The tools that go into the folded group. */
  readonly processTools: readonly ProcessTool[];
  readonly entryCtx: EntryContext;
  readonly diffEntries: readonly ChangedFile[];
  readonly hasContent: boolean;
  readonly subagents: readonly SubagentEntry[];
}

export interface ProcessSurroundings {
  diffEntries?: readonly ChangedFile[];
  sessionId?: string;
  /** It was on the page while the turn ran. What the reader has seen come stays as it is when the turn ends. */
  isWatched?: boolean;
}

export function prepareProcessRenderView(
  turn: LiveTurn,
  sealed: boolean,
  { diffEntries = [], sessionId = "", isWatched = false }: ProcessSurroundings = {},
): ProcessRenderView {
  const timeline = timelineForProcessView(turn, sealed);
  const { thinking, notices, tools } = partitionTimeline(timeline);
  const childTools = buildChildToolsMap(tools);
  const childToolIds = new Set([...childTools.values()].flat().map(({ id }) => id));
  return {
    timeline,
    thinking,
    notices,
    collapsed: !isWatched && shouldCollapseProcessGroups(turn, sealed),
    groupThinking: !isWatched && shouldGroupFinishedThinking(thinking, sealed),
    childToolIds,
    earlierAnswers: earlierAnswersOf(turn),
    processTools: tools.filter(
      (tool) =>
        !isTodoEntry(tool) &&
        !isQuestionEntry(tool) &&
        !shouldSkipProcessTimelineEntry(tool, { childToolIds }),
    ),
    entryCtx: {
      sessionId,
      turnId: turn.turnId,
      sealed,
      isStopped: turn.final?.type === "turn.interrupted",
      childTools,
    },
    diffEntries,
    hasContent: timeline.length > 0 || diffEntries.length > 0,
    subagents: collectSubagentEntries(timeline, turn),
  };
}

/** The calls that ran under another call that is shown, by that call's id. */
export function buildChildToolsMap(tools: readonly ProcessTool[]): Map<string, ToolEntry[]> {
  const ids = new Set(tools.map(({ id }) => id));
  const children = new Map<string, ToolEntry[]>();
  for (const tool of tools) {
    const parent = tool.kind === "tool" ? tool.parentToolUseId : null;
    if (tool.kind !== "tool" || !parent || parent === tool.id || !ids.has(parent)) continue;
    children.set(parent, [...(children.get(parent) ?? []), tool]);
  }
  return children;
}

/** Drawn elsewhere: in the row of its parent, or in the panel of sub-agents. */
export const shouldSkipProcessTimelineEntry = (
  entry: ProcessEntry,
  { childToolIds }: Pick<ProcessRenderView, "childToolIds">,
): boolean => (entry.kind === "tool" && childToolIds.has(entry.id)) || isSubagentEntry(entry);

/** Thoughts, words, questions and the to-do list keep their places when the steps stand apart by kind. */
export const shouldRenderEntryInCollapsedProcess = (entry: ProcessEntry): boolean =>
  entry.kind === "thinking" || entry.kind === "text" || isTodoEntry(entry) || isQuestionEntry(entry);

/** The stack stands in the place of the first thought, for all of them. */
export const shouldRenderThinkingStackForEntry = (
  entry: ProcessEntry,
  { groupThinking }: Pick<ProcessRenderView, "groupThinking">,
): boolean => groupThinking && entry.kind === "thinking";
