import { showToast, store, t } from "../base/index.ts";
import { type Composer, initComposer, syncWorkbenchEmptyState } from "../composer/index.ts";
import {
  applySessionSwitch,
  connectPageParts,
  hasPendingUserQuestion,
  hideAllSessionMessages,
  initConversation,
  refreshState,
  refreshStateLight,
  removeSessionMessages,
  renderConversation,
  respondPendingUserQuestionFromComposer,
  syncComposerForActiveSession,
  updateTopbarTitles,
  wireMessageIpc,
} from "../conversation/index.ts";
import { clearDiffEntries, patchLiveToolClocks, runtimeStore, turnArticles } from "../live-turn/index.ts";
import { initProjectTree, type ProjectTree } from "../workspaces/index.ts";

/** Long enough to note down the path that it names. */
const SETUP_HINT_MS = 60_000;

/** Conversations, composer and tree each know the others by a few functions, which are joined here. */

export function startConversations(): void {
  initConversation({ ...turnArticles, patchLiveToolClocks });
  wireMessageIpc();
}

export function startProjectTree(searchAgain: () => void): ProjectTree {
  const tree = initProjectTree({
    refreshState,
    applySessionSwitch,
    updateTopbarTitles,
    removeSessionMessages(sessionId) {
      removeSessionMessages(sessionId);
      clearDiffEntries(sessionId);
    },
    hideAllSessionMessages,
    peekSessionRuntimeStatus: runtimeStore.peekSessionRuntimeStatus,
    searchAgain,
  });
  connectPageParts({
    updateSessionRunningIndicators: tree.updateSessionRunningIndicators,
    touchSessionUsage: tree.touchSessionUsage,
    updateProjectTreeChrome: tree.updateProjectTreeChrome,
  });
  return tree;
}

/** People can write and send even when the tree could not be built. */
export function startComposer(tree: ProjectTree | null): Composer {
  const composer = initComposer({
    hasPendingUserQuestion,
    respondPendingUserQuestionFromComposer,
    syncComposerForActiveSession,
    renderConversation(options) {
      const sessionId = store.get("activeSessionId");
      if (sessionId) renderConversation(sessionId, options);
    },
    refreshStateLight,
    touchSessionUsage: (sessionId) => tree?.touchSessionUsage(sessionId),
    createSession: async (projectId) => tree?.createSession(projectId),
  });
  connectPageParts({
    refreshSendEnabled: composer.refreshSendEnabled,
    renderMessageQueue: composer.renderMessageQueue,
    refreshSessionPermissionSelect: composer.refreshSessionPermissionSelect,
    syncWorkbenchEmptyState,
  });
  return composer;
}

/** Reads everything and shows the active conversation. */
export async function showFirstState(): Promise<void> {
  const state = await refreshState();
  if (state && !state.agent.ready) showToast(state.agent.error || t("app.agentNotReady"));
  if (state?.setupHint) showToast(state.setupHint, "warning", SETUP_HINT_MS);
}
