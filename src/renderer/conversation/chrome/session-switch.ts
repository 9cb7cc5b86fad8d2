import { refusalSentence, showToast, store, t } from "../../base/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import { pageParts } from "../page-parts.ts";
import { isSessionViewAtBottom, showSessionMessages } from "../view/index.ts";
import { syncComposerForActiveSession } from "../wiring/composer-sync.ts";
import { loadNewestPage } from "./conversation-pages.ts";
import { revealConversation } from "./reveal.ts";
import { beginSwitch, whileShown } from "./switches.ts";

/** What the main process said when a conversation was to become the active one. */
export interface SwitchAnswer {
  ok: boolean;
  error?: string;
}

/**
 * Brings the conversation on screen that the main process has made the active one. It shows at once what is here
 * of it; stored messages follow, and are dropped when the person has gone on to another conversation.
 */
export function applySessionSwitch(
  answer: SwitchAnswer,
  sessionId: string,
  projectId: string | null = null,
): void {
  if (!answer.ok || !sessionId) {
    showToast(refusalSentence(answer, t("toast.switchSessionFailed")));
    return;
  }
  beginSwitch();
  const workspace = projectId || projectIdOf(sessionId);
  if (workspace) store.set("activeProjectId", workspace);
  store.set("activeSessionId", sessionId);
  runtimeStore.clearSessionAttention(sessionId);
  showSessionMessages(sessionId);
  // Its messages are read while the page around them is drawn.
  void completeConversation(sessionId);
  revealConversation(sessionId);
  syncComposerForActiveSession();
  pageParts.updateProjectTreeChrome();
  void pageParts.refreshSessionPermissionSelect();
}

/** The workspace that a conversation belongs to; null for one that is not listed. */
export const projectIdOf = (sessionId: string): string | null =>
  store.get("projects").find(({ sessions }) => sessions.some(({ id }) => id === sessionId))?.id ?? null;

async function completeConversation(sessionId: string): Promise<void> {
  const isCurrent = whileShown(sessionId);
  try {
    const messages = await loadNewestPage(sessionId, isCurrent);
    if (isCurrent() && messages.length > 0) revealConversation(sessionId, isSessionViewAtBottom(sessionId));
  } catch (error) {
    console.error("[session] a conversation could not be shown whole:", error);
  }
}
