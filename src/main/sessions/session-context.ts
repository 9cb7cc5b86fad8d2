import type { SessionCatalogue } from "./catalogue.ts";
import type { SessionIndex } from "./session-index.ts";
import type { SessionRecord } from "./session-record.ts";
import type { SessionStores } from "./session-stores.ts";

/** What other areas keep about a conversation and forget with it. */
export interface ConversationLeftovers {
  /** Removes the conversation's summary file. */
  clearSessionSummary(sessionId: string): void;
  /** Removes what the workspace's memory has taken from the conversation without being told to keep it. */
  forgetLessons(sessionId: string): void;
  /** Told once it is certain that the conversations go. Never throws. */
  discardEngineSessions?(conversations: readonly { id: string; engineSessionIds: string[] }[]): void;
  /** Removes world-book checkpoints, which point at message numbers; gives their number. */
  deleteWorldBookCheckpointsForSession(ownerScope: string, sessionId: string): number;
}

/** What the parts of the session manager share. */
export interface SessionContext {
  readonly catalogue: SessionCatalogue;
  readonly index: SessionIndex;
  readonly leftovers: ConversationLeftovers;
  /** Opened on first use; fails as long as the database cannot be opened. */
  stores(): SessionStores;
  /** Moves a conversation's old history into the message database before its rows are read or changed. */
  ensureImported(session: SessionRecord): void;
  /** Whose rows the conversation's turns are, asked afresh on each call. Null when nobody can tell. */
  ownerScopeOf(session?: SessionRecord): string | null;
}
