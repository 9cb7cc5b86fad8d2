import type { QueuedMessage, ShownMessage } from "../../shared/channels/index.ts";
import type { LiveTurn } from "../live-turn/index.ts";

/**
 * What conversations ask of parts of the page that stand above them, or beside them. The start of the page
 * connects each; until then it does nothing.
 */
export interface PageParts {
  /** The composer. */
  refreshSendEnabled(): void;
  renderMessageQueue(sessionId: string, queue: readonly QueuedMessage[]): void;
  /** Shows or removes what an empty conversation offers. */
  syncWorkbenchEmptyState(list: HTMLElement): void;
  /** The tree of workspaces. */
  updateSessionRunningIndicators(): void;
  touchSessionUsage(sessionId: string, time: number): void;
  refreshProjectTree(): void;
  /** The strip with the running turn's plan. */
  renderLiveTaskStrip(turn: LiveTurn | null): void;
  /** The card in which a draft of a scheduled task is accepted or refused. */
  createScheduledDraftFromMessage(sessionId: string, messageId: string, button: HTMLButtonElement): unknown;
  rejectScheduledDraftFromMessage(sessionId: string, messageId: string, button: HTMLButtonElement): unknown;
  /** A line that says which character speaks from here on. */
  appendSwitchNoticeArticle(
    list: HTMLElement,
    message: ShownMessage,
    before: Element | null,
    key: string,
  ): void;
  /** Opens the diagnostics with a run of them; without it answers offer none. */
  openDiagnostics: (() => void) | null;
}

const nothing = () => undefined;

export const pageParts: PageParts = {
  refreshSendEnabled: nothing,
  renderMessageQueue: nothing,
  syncWorkbenchEmptyState: nothing,
  updateSessionRunningIndicators: nothing,
  touchSessionUsage: nothing,
  refreshProjectTree: nothing,
  renderLiveTaskStrip: nothing,
  createScheduledDraftFromMessage: nothing,
  rejectScheduledDraftFromMessage: nothing,
  appendSwitchNoticeArticle: nothing,
  openDiagnostics: null,
};

export function connectPageParts(parts: Partial<PageParts>): void {
  Object.assign(pageParts, parts);
}
