/*
 * Draws the plan of a turn as an open fold with a count of finished items above a list. The list
 * is filled by a function of its own, which can be called again on the same element with newer
 * items.
 */
import type { ToolEntry } from "../../../../shared/records/index.ts";
import { el, t } from "../../../base/index.ts";
import { parseTodoEntries, type TodoItem } from "../../model/index.ts";
import { createFold } from "../fold.ts";

const MARKS: Readonly<Record<TodoItem["status"], string>> = {
  completed: "✓",
  in_progress: "▸",
  pending: "○",
  cancelled: "–",
};

/** The plan of a turn. Null when it has no items. */
export function renderTodoEntry(entry: ToolEntry): HTMLElement | null {
  const items = parseTodoEntries(entry);
  if (items.length === 0) return null;
  // Cancelled items stay in the total: one completed, one cancelled and one pending give 1 of 3.
  const done = items.filter(({ status }) => status === "completed").length;
  const text = t("todo.summary", { done, total: items.length });
  const body = el("ul", "assistant-todo-items");
  renderTodoItems(body, items);
  const content = { summaryClass: "assistant-todo-summary", text, body };
  const card = createFold("assistant-todo-card", content, { "data-tool-id": entry.id });
  card.open = true;
  return card;
}

export function renderTodoItems(list: HTMLElement, items: readonly TodoItem[]): void {
  const rows = items.map(({ status, content }) => {
    const item = el("li", `assistant-todo-item is-${status}`);
    const mark = el("span", "assistant-todo-mark", { textContent: MARKS[status] });
    item.append(mark, " ", el("bdi", "", { textContent: content }));
    return item;
  });
  // Replaces all rows at once, so a repeated call leaves no old ones behind.
  list.replaceChildren(...rows);
}
