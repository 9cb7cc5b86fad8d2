/*
 * Renders the thoughts of a turn as folds: one for a single thought, and one as a stack for
 * several. A single thought is created with an empty body and filled by the same function that
 * later updates it, so both paths agree on text, label and live state.
 */
import type { ThinkingEntry } from "../../../../shared/records/index.ts";
import { el, writeWords } from "../../../base/index.ts";
import { buildThinkingGroupSummary, buildThinkingSummaryLabel } from "../../status/index.ts";
import { createFold, writeFoldText } from "../fold.ts";

const summaryClass = "assistant-process-thinking-summary";

/**
 * Once the turn is no longer live, a thought counts as over even if its status never became
 * "done".
 */
const isStillGoing = ({ status }: ThinkingEntry, live: boolean): boolean => live && status !== "done";

/** One thought, closed. Null when it has no words yet. */
export function renderThinkingEntry(entry: ThinkingEntry, live: boolean): HTMLElement | null {
  if (!entry.text.trim()) return null;
  const text = buildThinkingSummaryLabel(entry, isStillGoing(entry, live));
  const body = el("pre", "assistant-process-thinking", { dir: "auto" });
  const attributes = { "data-thinking-id": entry.id };
  const block = createFold("assistant-process-thinking-group", { summaryClass, text, body }, attributes);
  updateThinkingEntry(block, entry, live);
  return block;
}

export function updateThinkingEntry(block: HTMLElement, entry: ThinkingEntry, live: boolean): void {
  const isLive = isStillGoing(entry, live);
  block.classList.toggle("is-live", isLive);
  writeFoldText(block, buildThinkingSummaryLabel(entry, isLive));
  const words = block.lastElementChild;
  const text = entry.text.trim();
  // Unchanged words are not written again, and the scroll position then stays where the reader
  // left it.
  if (!words || words.textContent === text) return;
  writeWords(words, text);
  // The newest thought stays in sight.
  if (isLive) words.scrollTop = words.scrollHeight;
}

/** The line behind which the finished thoughts of a turn stand. */
export function renderThinkingStack(entries: readonly ThinkingEntry[]): HTMLElement {
  // The entries serve for the summary alone; the body is returned empty.
  return createFold(
    "assistant-process-thinking-group assistant-process-thinking-stack",
    {
      summaryClass,
      text: buildThinkingGroupSummary(entries),
      body: el("div", "assistant-process-thinking-stack-body"),
    },
    { "data-thinking-group": "true" },
  );
}
