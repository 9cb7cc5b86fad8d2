/*
 * Brings the status label and duration of running tools up to date in rows that are already on the
 * page. Entries are found by the id that each row carries, and rows are neither added nor removed.
 */
import type { ToolEntry } from "../../../shared/records/index.ts";
import type { LiveTurn } from "../model/index.ts";
import { buildToolDurationSuffix, buildToolStatusLabel } from "../status/index.ts";
import { writeToolStatus } from "./entries/tool-line.ts";

/** Moves the clocks of running tools on and touches nothing else. Answers how many said something new. */
export function patchLiveToolClocks(
  article: HTMLElement | null,
  turn: LiveTurn | null,
  now = Date.now(),
): number {
  const running = new Map<string, ToolEntry>();
  for (const entry of turn?.timeline ?? [])
    if (entry.kind === "tool" && entry.status === "running") running.set(entry.id, entry);
  if (!article || running.size === 0) return 0;
  const rows = [...article.querySelectorAll<HTMLElement>(".assistant-tool-row")];
  return rows.filter((row) => {
    const entry = running.get(row.dataset.toolId ?? "");
    const status = row.querySelector(".assistant-tool-status");
    // Entry and row must both say running, so a row already drawn as finished is left alone. The
    // filter does the writing itself, and its length is the count.
    return entry && status && row.dataset.status === "running"
      ? writeToolStatus(status, buildToolStatusLabel(entry), buildToolDurationSuffix(entry, now))
      : false;
  }).length;
}
