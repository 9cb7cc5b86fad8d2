import { t } from "../../../base/index.ts";
import { classifyToolCategory, type ToolCategory } from "../../model/index.ts";
import type { ProcessTool } from "./entries.ts";

/** By kind of work, in the order in which each kind began. */
export function groupToolsByCategory(tools: readonly ProcessTool[]): Map<ToolCategory, ProcessTool[]> {
  const groups = new Map<ToolCategory, ProcessTool[]>();
  for (const tool of tools) {
    const category = classifyToolCategory(tool.name);
    groups.set(category, [...(groups.get(category) ?? []), tool]);
  }
  return groups;
}

/** "4 steps · 1 note" */
export function processGroupSummary(
  tools: readonly unknown[],
  notices: readonly unknown[],
  translate = t,
): string {
  return [
    tools.length > 0 && counted("timeline.stepsCompleted", tools.length, translate),
    notices.length > 0 && counted("timeline.processNotices", notices.length, translate),
  ]
    .filter(Boolean)
    .join(" · ");
}

const CATEGORY_KEYS: Readonly<Record<ToolCategory, string>> = {
  read: "timeline.summaryRead",
  write: "timeline.summaryWrite",
  search: "timeline.summarySearch",
  command: "timeline.summaryCommand",
  web: "timeline.summaryWeb",
  agent: "timeline.summaryAgent",
  other: "timeline.summaryOther",
};

export const categorySummaryKey = (category: ToolCategory): string => CATEGORY_KEYS[category];

/** A text with a number in it; for one thing the key's ".one" text stands. */
export const counted = (key: string, count: number, translate = t): string =>
  translate(count === 1 ? `${key}.one` : key, { count });
