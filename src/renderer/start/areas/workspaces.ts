import {
  applySessionSwitch,
  hideAllSessionMessages,
  refreshState,
  removeSessionMessages,
  updateTopbarTitles,
} from "../../conversation/index.ts";
import { clearDiffEntries, runtimeStore } from "../../live-turn/index.ts";
import { initProjectTree } from "../../workspaces/index.ts";
import { initGlobalSearch } from "../global-search.ts";
import type { Page } from "../page.ts";

export function wireWorkspaces(page: Page): void {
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
    searchAgain: initGlobalSearch(),
  });
  page.tree = tree;
  page.afterLanguageChange.push({ name: "workspaces", run: () => tree.renderProjectTree() });
}
