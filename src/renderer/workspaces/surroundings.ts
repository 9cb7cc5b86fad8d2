import type { SaidHit } from "../../shared/channels/index.ts";

/** How a conversation's turn stands, and what ended unseen. */
export interface SessionStatus {
  running: boolean;
  /** Its turn goes on only when the user has answered a card. */
  asking?: boolean;
  attention?: "done" | "failed" | null;
}

/** What the main process said when a conversation was to become the active one. */
export interface SwitchAnswer {
  ok: boolean;
  error?: string;
}

/** What the tree needs of the page around it; the start of the page fills it in. */
export interface TreePage {
  /** Reads the whole state anew, into the store and onto the screen. */
  refreshState(): Promise<unknown>;
  /** Shows the conversation, or tells why it could not become the active one. */
  applySessionSwitch(answer: SwitchAnswer, sessionId: string, projectId: string | null): unknown;
  updateTopbarTitles(): void;
  /** Forgets a conversation's messages on the page. */
  removeSessionMessages(sessionId: string): void;
  hideAllSessionMessages(): void;
  /** Must not create a runtime record: the tree asks for every conversation there is. */
  peekSessionRuntimeStatus(sessionId: string): SessionStatus;
  /** What was written or attached there and is not sent yet. Null where there is nothing. */
  draftOf(sessionId: string): string | null;
  /** Calls the listener whenever a status may have changed. Answers a function that removes it. */
  subscribeRuntime(listener: () => void): () => void;
  /** Leads to the place of the conversation on screen where the words were said, and marks them. */
  showSaid(place: SaidHit, words: string): void;
  /** Applies the search field's query to rows that were drawn after it was typed. */
  searchAgain(): void;
  /** Offers a dropped file as a character card. True when its preview has opened. */
  previewCharacterSource?(path: string): Promise<boolean>;
}
