import { listOf, recordOf, recordsOf, textOf } from "../../shared/values/index.ts";
import { store } from "../base/index.ts";
import type { runtimeStore } from "../live-turn/index.ts";
import { findConversation } from "./find-conversation.ts";

/** What a scheduled run has said, or why it failed. */
export interface Reminder {
  /** The turn that began it. */
  readonly id: string;
  readonly ok: boolean;
  readonly words: string;
}

/** What has ended in a conversation that nobody has opened since. */
export interface UnseenEnds {
  readonly sessionId: string;
  /** Of the latest. */
  readonly ok: boolean;
  /** Each until the user has closed it, the oldest first. */
  readonly reminders: readonly Reminder[];
}

const PREFIX = "tovix.unseen.";
const CLOSED = "tovix.closed-due-runs";
/** More never wait at once. */
const CLOSED_KEPT = 50;

/** Outlasts the page: whoever was to be reminded may open the application again before they look. */
export function keepUnseenEnd(sessionId: string, ok: boolean, reminder: Reminder | null): void {
  const reminders = read(sessionId)?.reminders ?? [];
  write({ sessionId, ok, reminders: reminder ? [...reminders, reminder] : reminders });
}

/** A run that a crash broke off is told of by its mark alone, which has to outlast the page as well. */
export function keepFailureMarks(
  runtime: Pick<
    typeof runtimeStore,
    "getCachedRuntimeSessionIds" | "peekSessionRuntimeStatus" | "subscribeRuntime"
  >,
): void {
  runtime.subscribeRuntime(() => {
    for (const sessionId of runtime.getCachedRuntimeSessionIds())
      if (
        runtime.peekSessionRuntimeStatus(sessionId).attention === "failed" &&
        sessionId !== store.get("activeSessionId") &&
        read(sessionId)?.ok !== false &&
        findConversation(store.get("projects"), sessionId)
      )
        keepUnseenEnd(sessionId, false, null);
  });
}

/** Once all are closed, only the conversation's mark is left. */
export function closeReminder(sessionId: string, id: string): void {
  const kept = read(sessionId);
  if (kept) write({ ...kept, reminders: kept.reminders.filter((reminder) => reminder.id !== id) });
}

export const forgetUnseenEnds = (sessionId: string): void => localStorage.removeItem(PREFIX + sessionId);

export const unseenEnds = (): UnseenEnds[] =>
  Object.keys(localStorage).flatMap((key) =>
    key.startsWith(PREFIX) ? (read(key.slice(PREFIX.length)) ?? []) : [],
  );

/** The run may wait longer than the page lasts, and whoever has closed its notice is not told again that it is due. */
export const noteClosedDue = (id: string): void => keep(CLOSED, [...closedDue(), id].slice(-CLOSED_KEPT));

export const wasClosedDue = (id: string): boolean => closedDue().includes(id);

function closedDue(): unknown[] {
  try {
    return listOf(JSON.parse(localStorage.getItem(CLOSED) ?? ""));
  } catch {
    return [];
  }
}

const write = ({ sessionId, ...kept }: UnseenEnds): void => keep(PREFIX + sessionId, kept);

function keep(key: string, value: unknown): void {
  try {
    localStorage.setItem(key, JSON.stringify(value));
  } catch (error) {
    console.error("[tasks] what was seen or not will not outlast the page:", error);
  }
}

function read(sessionId: string): UnseenEnds | null {
  try {
    const kept = recordOf(JSON.parse(localStorage.getItem(PREFIX + sessionId) ?? ""));
    const reminders = recordsOf(kept?.reminders).map(({ id, ok, words }) => ({
      ...{ id: textOf(id), ok: ok === true, words: textOf(words) },
    }));
    return kept && { sessionId, ok: kept.ok === true, reminders };
  } catch {
    return null;
  }
}
