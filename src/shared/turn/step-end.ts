import type { StepEnd, TimelineEntry, ToolEntry } from "../records/index.ts";

export const withStepEnd = (timeline: readonly TimelineEntry[], { id, ...end }: StepEnd): TimelineEntry[] =>
  timeline.map((entry) => (entry.kind === "tool" && entry.id === id ? { ...entry, ...end } : entry));

/** In a turn that was cut off: nobody knows yet whether it went out. */
export const isMailInDoubt = (entry: TimelineEntry): entry is ToolEntry =>
  entry.kind === "tool" && entry.name === "mail_send_mail" && entry.status === "failed" && !entry.result;
