import type { Attachment, ConversationMessage, QueuedMessage } from "../../shared/records/index.ts";
import type { LiveTurn } from "../live-turn/index.ts";

/**
 * What conversations ask of parts of the page that stand above them, or beside them.
 */
export interface PageParts {
  /** The composer. */
  refreshSendEnabled(): void;
  renderMessageQueue(sessionId: string, queue: readonly QueuedMessage[]): void;
  /** Puts an earlier message, with its files, before what is written now. */
  writeAgain(
    sessionId: string,
    message: { readonly text: string; readonly files: readonly Attachment[] },
  ): void;
  /** Reads the permission mode of the conversation on screen anew. */
  refreshSessionPermissionSelect(): unknown;
  /** Shows or removes what an empty conversation offers. */
  syncWorkbenchEmptyState(list: HTMLElement): void;
  /** The tree of workspaces. */
  renderProjectTree(): void;
  updateSessionRunningIndicators(): void;
  touchSessionUsage(sessionId: string, time: number): void;
  /** The selection, the status dots and the message counts. */
  updateProjectTreeChrome(): void;
  /** The strip with the running turn's plan. */
  renderLiveTaskStrip(turn: LiveTurn | null): void;
  /** A line that says which character speaks from here on. */
  appendSwitchNoticeArticle(
    list: HTMLElement,
    message: ConversationMessage,
    before: Element | null,
    key: string,
  ): void;
  /** Opens the diagnostics with a run of them; without it answers offer none. */
  openDiagnostics: (() => void) | null;
}

const nothing = () => undefined;

/** What holds until the page has started, and in tests of one area. */
export const NO_PAGE_PARTS: PageParts = {
  refreshSendEnabled: nothing,
  renderMessageQueue: nothing,
  writeAgain: nothing,
  refreshSessionPermissionSelect: nothing,
  syncWorkbenchEmptyState: nothing,
  renderProjectTree: nothing,
  updateSessionRunningIndicators: nothing,
  touchSessionUsage: nothing,
  updateProjectTreeChrome: nothing,
  renderLiveTaskStrip: nothing,
  appendSwitchNoticeArticle: nothing,
  openDiagnostics: null,
};

export const pageParts: PageParts = { ...NO_PAGE_PARTS };

/** All at once, so that a part that is forgotten does not compile. */
export function connectPageParts(parts: PageParts): void {
  Object.assign(pageParts, parts);
}
