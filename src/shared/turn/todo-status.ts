import { textOf } from "../values/index.ts";

export type TodoStatus = "completed" | "in_progress" | "pending" | "cancelled";

const STATUS_NAMES: ReadonlyMap<string, TodoStatus> = new Map([
  ["completed", "completed"],
  ["done", "completed"],
  ["in_progress", "in_progress"],
  ["in-progress", "in_progress"],
  ["running", "in_progress"],
  ["active", "in_progress"],
  ["cancelled", "cancelled"],
  ["canceled", "cancelled"],
]);

/** Models have several words for one status. An item with an unknown one waits. */
export function normalizeTodoStatus(status: unknown): TodoStatus {
  return STATUS_NAMES.get(textOf(status).trim().toLowerCase()) ?? "pending";
}
