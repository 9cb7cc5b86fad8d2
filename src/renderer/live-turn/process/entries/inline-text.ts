import type { TextEntry } from "../../../../shared/records/index.ts";
import { el } from "../../../base/index.ts";
import { renderMarkdownContent } from "../../../content/index.ts";

/** What the agent said between two steps, or answered before a message was added. Null when that is nothing. */
export function renderInlineTextEntry(
  entry: TextEntry,
  live: boolean,
  isAnswer: boolean,
): HTMLElement | null {
  const text = entry.text.trim();
  if (!text) return null;
  const name = isAnswer ? "assistant-turn-earlier-answer" : "assistant-turn-inline-text";
  const block = el("div", `${name} markdown-body`, { "data-text-id": entry.id });
  block.dataset.live = String(live);
  renderMarkdownContent(block, text, { live });
  return block;
}

/** The words don't change any more; once the turn is over they get what only a complete text has. */
export function updateInlineTextEntry(block: HTMLElement, entry: TextEntry, live: boolean): void {
  if (block.dataset.live === String(live)) return;
  block.dataset.live = String(live);
  renderMarkdownContent(block, entry.text.trim(), { live });
}
