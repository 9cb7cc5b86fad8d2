import type { ConversationMessage } from "../../../shared/records/index.ts";
import type { LiveTurn } from "../../live-turn/index.ts";

/** Draws turns. Made by the live turn's area, which puts an article and what fills it together. */
export interface TurnArticleFunctions {
  createLiveTurnArticleShell(turn: LiveTurn): HTMLElement;
  /** Draws into an article that is there and keeps what did not change, also when the turn has just ended. */
  renderLiveTurnArticle(
    article: HTMLElement,
    turn: LiveTurn,
    context: { sessionId: string; failed?: boolean; sealed?: boolean },
  ): void;
  renderSealedTurnArticle(turn: LiveTurn, failed: boolean, sessionId: string): HTMLElement;
}

/** What the view of a conversation asks of the parts that connect it to the main process and to its surroundings. */
export interface ViewHooks {
  articles: TurnArticleFunctions;
  /** Loads the page of messages before the loaded ones, and draws it. False when nothing was added. */
  loadOlderConversationForSession(sessionId: string, panel: HTMLElement | null): Promise<boolean>;
  syncComposerForActiveSession(): void;
  updateTopbarTitles(): void;
  /** Adds the row of what can be done with an answer, if there is anything. */
  appendArticleActions(article: HTMLElement, sessionId: string, message: ConversationMessage): void;
  /** Puts a card with the given `data-message-key` into the conversation's list, at its end or before an element. */
  appendScheduledDraftArticle(
    sessionId: string,
    message: ConversationMessage,
    before: Element | null,
    key: string,
  ): void;
  /** Called whenever messages of a list were drawn. */
  arrangeScheduledDrafts(list: HTMLElement): void;
}

let connected: ViewHooks | null = null;

/** Called once, before the first conversation is drawn. */
export function connectView(hooks: ViewHooks): void {
  connected = hooks;
}

export function viewHooks(): ViewHooks {
  if (!connected) throw new Error("The view of conversations was used before it was connected.");
  return connected;
}
