/*
 * Turns the loosely typed to-do list that an engine reports into titles and statuses, counts what
 * is still open, and words the prompt that asks for the rest. The raw list passes through
 * nativeTodoSnapshot, and its result both tells whether work is left and fills the prompt. Nothing
 * here holds state: the caller keeps the list and the number of attempts.
 */
import { normalizeTodoStatus, type TodoStatus } from "../../../shared/turn/index.ts";
import { fieldsOf, listOf } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import { CONTINUATION_STARTS } from "../../engine-text/index.ts";

export const TODO_COMPLETION_GATE_MAX_ATTEMPTS = 3;
const MAX_TITLE_CHARS = 180;
const MAX_LISTED = 12;

export interface TodoSnapshot {
  readonly total: number;
  readonly completed: number;
  readonly unfinished: readonly { readonly title: string; readonly status: TodoStatus }[];
}

/** `position` counts from 0. */
export function todoTitle(todo: unknown, position: number): string {
  const { content, activeForm, title, text } = fieldsOf(todo);
  const chosen = [content, activeForm, title, text].find(
    (value) => typeof value === "string" && value !== "",
  );
  return String(chosen ?? `Todo ${position + 1}`)
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, MAX_TITLE_CHARS);
}

export function nativeTodoSnapshot(todos: unknown): TodoSnapshot {
  const items = listOf(todos)
    .map((todo: unknown, position) => ({
      title: todoTitle(todo, position),
      status: normalizeTodoStatus(isPlainRecord(todo) ? todo.status : undefined),
    }))
    // What the agent has dropped from its plan is no work left.
    .filter(({ title, status }) => title !== "" && status !== "cancelled");
  // Of five items, two completed and one cancelled, the total is 4, with 2 completed and 2
  // unfinished.
  const unfinished = items.filter((item) => item.status !== "completed");
  return { total: items.length, completed: items.length - unfinished.length, unfinished };
}

export function buildTodoContinuationPrompt(
  { total, completed, unfinished }: TodoSnapshot,
  attempt: number,
  maxAttempts = TODO_COMPLETION_GATE_MAX_ATTEMPTS,
): string {
  const lines = [
    CONTINUATION_STARTS.todos,
    `Progress: ${completed}/${total} completed. Continue from the current unfinished item and do not stop after a partial todo update.`,
    "Use tools as needed. When the requested work is genuinely complete, update every todo item to completed, then provide the final answer.",
    "The user keeps every answer that you have given in this turn, so add only what is new.",
    `Continuation attempt: ${attempt}/${maxAttempts}.`,
    "Unfinished todo items:",
    ...unfinished
      .slice(0, MAX_LISTED)
      .map(({ title, status }, index) => `${index + 1}. [${status}] ${title}`),
  ];
  // With 15 open items the prompt names 12 and ends with "...and 3 more".
  if (unfinished.length > MAX_LISTED) lines.push(`...and ${unfinished.length - MAX_LISTED} more`);
  return lines.join("\n");
}
