import type {
  NoticeEntry,
  SubagentRecord,
  ThinkingEntry,
  TimelineEntry,
  ToolEntry,
} from "../../../../shared/records/index.ts";
import { isSubagentTool } from "../../../../shared/turn/index.ts";
import { type LooseRecord, textOf } from "../../../../shared/values/index.ts";
import { isTodoTool } from "../../model/index.ts";

/** Files that were read one after the other, as one line. */
export interface ReadGroupEntry {
  readonly kind: "toolGroup";
  readonly id: string;
  readonly name: "read";
  readonly category: "read";
  readonly status: string;
  readonly startTs: number;
  readonly ts: number;
  readonly tools: readonly ToolEntry[];
}

export type ProcessTool = ToolEntry | ReadGroupEntry;
export type ProcessEntry = TimelineEntry | ReadGroupEntry;

/** The call that started a sub-agent, with what is known of the sub-agent. */
export type SubagentEntry = ToolEntry & { readonly subagent?: SubagentRecord };

export interface PartitionedTimeline {
  thinking: ThinkingEntry[];
  notices: NoticeEntry[];
  tools: ProcessTool[];
}

export const isTool = (entry: ProcessEntry): entry is ProcessTool =>
  entry.kind === "tool" || entry.kind === "toolGroup";

/** A call that waits for the user's permission, for its card or for what is looked at after both, or did not get it. */
export const isNotRun = (status: string): boolean =>
  [
    ...["waiting", "checking", "allowed", "refused", "unanswered", "answered"],
    ...["notTaken", "outdated", "staged", "private", "ruledOut"],
  ].includes(status);

export const isTodoEntry = (entry: ProcessEntry): entry is ToolEntry =>
  entry.kind === "tool" && isTodoTool(entry.name);

/** A question to the person. One that a sub-agent asked stands with its work. */
export const isQuestionEntry = (entry: ProcessEntry): boolean =>
  entry.kind === "tool" && entry.name.toLowerCase() === "question" && !entry.parentToolUseId;

/** The engine starts its sub-agents with a tool of this name. */
export const isSubagentEntry = (entry: ProcessEntry): entry is ToolEntry =>
  entry.kind === "tool" && isSubagentTool(entry);

export function partitionTimeline(timeline: readonly ProcessEntry[]): PartitionedTimeline {
  return {
    thinking: timeline.filter((entry) => entry.kind === "thinking"),
    notices: timeline.filter((entry) => entry.kind === "notice"),
    tools: timeline.filter(isTool),
  };
}

/** The engine session that a sub-agent runs in. */
export function childSessionId(metadata: LooseRecord | undefined): string {
  const id = metadata?.sessionId || metadata?.sessionID;
  return textOf(id);
}
