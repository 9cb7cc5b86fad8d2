import type { FullState, Refusal } from "../../../shared/channels/index.ts";
import { client, refusalSentence, showToast, store, t } from "../../base/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import { pageParts } from "../page-parts.ts";
import { hideAllSessionMessages, isSessionViewAtBottom, showSessionMessages } from "../view/index.ts";
import { syncComposerForActiveSession } from "../wiring/composer-sync.ts";
import { loadNewestPage } from "./conversation-pages.ts";
import { revealConversation } from "./reveal.ts";
import { sinceLastSwitch, whileShown } from "./switches.ts";
import { updateTopbarTitles } from "./top-bar.ts";

export interface RefreshOptions {
  /** Also draws the conversation on screen anew, where it has changed. */
  reRenderActive?: boolean;
}

/**
 * Reads workspaces, conversations and the newest messages anew. Answers the state, or null when it could not be
 * read. A conversation that the person opens meanwhile stays on screen.
 */
export async function refreshStateLight({
  reRenderActive = false,
}: RefreshOptions = {}): Promise<FullState | null> {
  const isLatest = sinceLastSwitch();
  try {
    const state = await readState();
    if (!state) return null;
    const shown = store.get("activeSessionId");
    takeState(state, isLatest());
    const sessionId = store.get("activeSessionId");
    if (sessionId) await refreshShown(sessionId, reRenderActive || sessionId !== shown);
    else {
      hideAllSessionMessages();
      syncComposerForActiveSession();
    }
    updateTopbarTitles();
    pageParts.updateProjectTreeChrome();
    await pageParts.refreshSessionPermissionSelect();
    return state;
  } catch (error) {
    console.error("[session] the state could not be shown:", error);
    return null;
  }
}

export const refreshState = (): Promise<FullState | null> => refreshStateLight({ reRenderActive: true });

/** Any channel may answer with a refusal, and that must not pass for a state without workspaces. */
async function readState(): Promise<FullState | null> {
  const answer: FullState | Refusal = await client.getFullState().catch((error: unknown): Refusal => {
    console.error("[session] the state could not be read:", error);
    return { ok: false, error: "" };
  });
  if ("projects" in answer) return answer;
  if (store.get("projects").length > 0)
    showToast(refusalSentence(answer, t("toast.refreshFailed")), "warning");
  else {
    store.set("readFailure", answer);
    updateTopbarTitles();
  }
  return null;
}

function takeState(state: FullState, isLatest: boolean): void {
  const { projects, activeProjectId, activeSessionId, permissions } = state;
  store.set("setupHint", state.setupHint);
  store.set("homeFolder", state.homeFolder);
  store.set("projects", projects);
  if (store.get("readFailure")) store.set("readFailure", null);
  store.set("permissionModeId", permissions.activeModeId);
  if (isLatest) {
    store.set("activeProjectId", activeProjectId);
    store.set("activeSessionId", activeSessionId);
  }
  runtimeStore.hydrateRuntimeFromState(state);
  for (const { id, status } of projects.flatMap(({ sessions }) => sessions))
    if (status === "cut_off") runtimeStore.markTaskEnd(id, false);
}

async function refreshShown(sessionId: string, isRedrawn: boolean): Promise<void> {
  const isCurrent = whileShown(sessionId);
  // The panel follows the composer at once; what is missing in it comes behind.
  if (isRedrawn) revealConversation(sessionId, isSessionViewAtBottom(sessionId));
  else showSessionMessages(sessionId);
  syncComposerForActiveSession();
  await loadNewestPage(sessionId, isCurrent);
  if (isCurrent() && isRedrawn) revealConversation(sessionId, isSessionViewAtBottom(sessionId));
}
