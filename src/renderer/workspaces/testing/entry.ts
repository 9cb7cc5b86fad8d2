/*
 * Gathers what a test of the project tree needs and starts the tree on a bare page. The scripted
 * client is imported first, so its global is in place before the modules imported after it run.
 * Tests steer the page through the shared collections below, which outlive a single startTree
 * call.
 */
import { main, speakers } from "./scripted-main.ts";

export * from "../../base/index.ts";
export * from "../index.ts";
export { main, speakers };

import { initI18n, store } from "../../base/index.ts";
import { initProjectTree, type ProjectTree, type SessionStatus, type TreePage } from "../index.ts";

export const statuses: Record<string, SessionStatus> = {};
export const drafts = new Set<string>();
export const runtimeListeners = new Set<() => void>();

/** The tree on a page that shows nothing but which conversation is in sight. */
export async function startTree(more: Partial<TreePage> = {}): Promise<ProjectTree> {
  const panel = document.createElement("div");
  panel.className = "session-messages is-active";
  document.body.append(panel);
  // Uses tree, which is declared further down, so it must not run before initProjectTree has
  // returned.
  const show = (sessionId: string | null) => {
    store.set("activeSessionId", sessionId);
    panel.dataset.sessionId = sessionId ?? "";
    tree.updateProjectTreeChrome();
  };
  const refreshState = async () => {
    // The store gets a copy, so a change to main.state stays unseen in the tree until the next
    // refresh.
    const { activeProjectId, activeSessionId, projects } = structuredClone(main.state);
    store.set("projects", projects);
    store.set("activeProjectId", activeProjectId);
    show(activeSessionId);
  };
  await initI18n();
  const tree = initProjectTree({
    refreshState,
    applySessionSwitch: (_answer, sessionId, projectId) => {
      store.set("activeProjectId", projectId);
      show(sessionId);
    },
    updateTopbarTitles: () => undefined,
    removeSessionMessages: () => undefined,
    hideAllSessionMessages: () => undefined,
    peekSessionRuntimeStatus: (id) => statuses[id] ?? { running: false },
    draftOf: (id) => (drafts.has(id) ? "Call the bank\nabout the loan" : null),
    subscribeRuntime(listener) {
      runtimeListeners.add(listener);
      return () => runtimeListeners.delete(listener);
    },
    searchAgain: () => undefined,
    showSaid: (...place) => main.calls.push(["showSaid", place]),
    ...more,
  });
  await refreshState();
  tree.renderProjectTree();
  return tree;
}
