import type { StepEnd, TimelineEntry } from "../records/index.ts";

export const withStepEnd = (timeline: readonly TimelineEntry[], { id, ...end }: StepEnd): TimelineEntry[] =>
  timeline.map((entry) => (entry.kind === "tool" && entry.id === id ? { ...entry, ...end } : entry));
