import type { LooseRecord, MessageParams } from "../values/index.ts";
import type { NoticeProgress } from "./notices.ts";

/** Answer prose between two tool calls. `ts` is, in every entry, the time of its last change. */
export type TextEntry = {
  readonly kind: "text";
  readonly id: string;
  text: string;
  status: "streaming" | "done";
  /** The model has ended with it, and not gone on to a call. */
  isAnswer?: boolean;
  ts: number;
};

export type ThinkingEntry = {
  readonly kind: "thinking";
  readonly id: string;
  readonly startTs: number;
  text: string;
  collapsed: boolean;
  status: "streaming" | "done";
  ts: number;
};

export type ToolEntry = {
  readonly kind: "tool";
  /** The call's id; of the to-do list, the id of the turn's first to-do call. */
  readonly id: string;
  readonly startTs: number;
  name: string;
  preview: string;
  input: LooseRecord;
  partialJson: string;
  status: string;
  result: unknown;
  parentToolUseId: string | null;
  /** These two only in the page's live copy. */
  metadata?: LooseRecord;
  title?: string;
  ts: number;
};

/** How a call ended that was under way when its turn did. */
export type StepEnd = Pick<ToolEntry, "id" | "status" | "result">;

export type NoticeEntry = {
  readonly kind: "notice";
  code: string;
  params?: MessageParams;
  level: string;
  detail: string;
  done: boolean;
  replace: boolean;
  replacesCode: string;
  /** Only in the page's live copy. */
  progress?: NoticeProgress | null;
  ts: number;
};

/** One line of what happened in a turn, in the order in which it began. */
export type TimelineEntry = TextEntry | ThinkingEntry | ToolEntry | NoticeEntry;

/** Whatever holds a timeline: the turn in the main process, its live view in the page. */
export interface TimelineTarget {
  timeline: TimelineEntry[];
  activityLabel: string | null;
}

/** A tool call as far as it is known; updates bring only what changed. */
export type TimelineTool = {
  readonly id?: string | null;
  readonly name?: string;
  readonly input?: LooseRecord | null;
  readonly partialJson?: string;
  readonly status?: string;
  readonly result?: unknown;
  readonly parentToolUseId?: string | null;
};
