import { getLogger, reportStartupProblem } from "../base/index.ts";
import { sessionsIndexPath } from "../config/index.ts";
import { cutTitle, type SessionLists, type SessionRecord } from "./session-record.ts";

/** A crash leaves out what was made in its last seconds. More lost entries mean that the index itself was lost. */
const LOST_IN_A_CRASH = 3;

/** A conversation as the message database knows it; times in milliseconds, 0 when unknown. */
export interface StoredHistory {
  sessionId: string;
  messageCount: number;
  createdAt: number;
  updatedAt: number;
}

export interface IndexRecoveryInput {
  activeProject: { id: string } | null;
  /** The ids of all conversations in the index, archived and hidden ones included, and of all deleted ones. */
  knownIds: ReadonlySet<string>;
  /** Changed in place. */
  sessions: SessionLists;
  /** The most recently active first. */
  histories: readonly StoredHistory[];
  /** Null when nobody knows it any more. */
  workspaceOf(sessionId: string): string | null;
  /** What the user said first, in one line. */
  firstWordsOf(sessionId: string): string;
  /** For a conversation without any. */
  title: string;
}

/**
 * Lists conversations again whose messages are stored, but which the index has lost: in their workspaces, and
 * where these are not known, in the active one.
 */
export function recoverIndexedMessageSessions(input: IndexRecoveryInput): number {
  const { activeProject, sessions, knownIds } = input;
  if (!activeProject) return 0;
  const lost = input.histories.filter(({ sessionId }) => !knownIds.has(sessionId));
  if (lost.length === 0) return 0;
  for (const history of lost) {
    const projectId = input.workspaceOf(history.sessionId) ?? activeProject.id;
    const found = restoredEntry(history, projectId, input);
    sessions.set(projectId, [...(sessions.get(projectId) ?? []), found]);
  }
  getLogger("sessions").info(
    "[sessions] recovered %d orphaned SQLite session history record(s)",
    lost.length,
  );
  if (lost.length > LOST_IN_A_CRASH) {
    reportStartupProblem({
      code: "CONVERSATIONS_FOUND_AGAIN",
      params: { count: lost.length },
      file: sessionsIndexPath(),
      reason: `${lost.length} conversations with messages were not listed.`,
    });
  }
  return lost.length;
}

function restoredEntry(
  { sessionId, ...history }: StoredHistory,
  projectId: string,
  { firstWordsOf, title }: IndexRecoveryInput,
): SessionRecord {
  const createdAt = history.createdAt || Date.now();
  return {
    id: sessionId,
    projectId,
    title: cutTitle(firstWordsOf(sessionId)) || title,
    createdAt: new Date(createdAt).toISOString(),
    updatedAt: new Date(history.updatedAt || createdAt).toISOString(),
    status: "idle",
    messageCount: history.messageCount,
    recoveredFromMessageStore: true,
  };
}
