import { recordOf, textOf } from "../../shared/values/index.ts";

/** The end of a task in a conversation that nobody has opened since. */
export interface UnseenEnd {
  readonly sessionId: string;
  readonly ok: boolean;
  /** What a scheduled run has said, until the user has closed it. */
  readonly reminder: string;
}

const PREFIX = "tovix.unseen.";

/** Outlasts the page: whoever was to be reminded may open the application again before they look. */
export function keepUnseenEnd({ sessionId, ok, reminder }: UnseenEnd): void {
  try {
    localStorage.setItem(PREFIX + sessionId, JSON.stringify({ ok, reminder }));
  } catch (error) {
    console.error("[tasks] an end that was not seen will not outlast the page:", error);
  }
}

export const forgetUnseenEnd = (sessionId: string): void => localStorage.removeItem(PREFIX + sessionId);

export function unseenEnds(): UnseenEnd[] {
  return Object.keys(localStorage).flatMap((key) => {
    if (!key.startsWith(PREFIX)) return [];
    try {
      const kept = recordOf(JSON.parse(localStorage.getItem(key) ?? ""));
      const sessionId = key.slice(PREFIX.length);
      return kept ? { sessionId, ok: kept.ok === true, reminder: textOf(kept.reminder) } : [];
    } catch {
      return [];
    }
  });
}
