import "./styles/workspaces.css";
import "./texts/index.ts";
import type { ImportedPack } from "../../shared/channels/index.ts";
import { $, createLatest, el, onLocaleChange, pageElement, store, t } from "../base/index.ts";
import { attempt, goOnWriting, type TreeContext } from "./context.ts";
import { showAddMenu, showProjectMenu, showSessionMenu } from "./menus.ts";
import { initNothingOpen } from "./nothing-open.ts";
import { completeWorkspaceImport } from "./pack-actions.ts";
import { renameProject } from "./project-actions.ts";
import { nameControl } from "./project-header.ts";
import { createSession, createSessionOpener, renameSessionById } from "./session-actions.ts";
import { withSessionUsed } from "./session-usage.ts";
import type { TreePage } from "./surroundings.ts";
import { createTreeView } from "./tree-view.ts";

/** The workspaces and conversations in the side panel. */
export interface ProjectTree {
  /** Draws the store's workspaces and conversations: after any change of their list, names or order. */
  renderProjectTree(): void;
  /** Marks the selection, the status dots and the message counts anew, which is cheap. */
  updateProjectTreeChrome(): void;
  updateProjectTreeSelection(): void;
  /** For every change of what runs, and of what ended unseen. */
  updateSessionRunningIndicators(): void;
  updateSessionMetaCounts(): void;
  /** Lets a conversation rise to the top at once; the next refresh brings the stored time. */
  touchSessionUsage(sessionId: string, time?: number | string): boolean;
  /** Unfolds a workspace. */
  expandProjectGroup(projectId: string): void;
  /** Asks for a title, then makes the conversation and shows it. */
  createSession(projectId: string): Promise<void>;
  /** Asks for a new title. Answers whether it was stored. */
  renameSessionById(sessionId: string, currentTitle: string): Promise<boolean>;
  completeWorkspaceImport(
    imported: Pick<ImportedPack, "projectId" | "projectName" | "missingSkills">,
  ): Promise<void>;
}

/** Builds the tree, its menus, the "+" above it and the title in the top bar. It draws nothing before it is asked. */
export function initProjectTree(page: TreePage): ProjectTree {
  const container = pageElement("projectTree", HTMLElement);
  const context: TreeContext = {
    page,
    switches: createLatest(),
    render: () => view.render(),
    expandProjectGroup: (projectId) => view.expand(projectId),
  };
  const openSession = createSessionOpener(context);
  const rename = (sessionId: string, title: string) =>
    attempt("toast.renameSessionFailed", () => renameSessionById(context, sessionId, title));
  const view = createTreeView(container, {
    openSession: async (session, projectId, isByPointer) => {
      await openSession(session.id, projectId);
      // By keyboard one may go on through the tree.
      if (isByPointer) goOnWriting();
    },
    renameSession: (session) => void rename(session.id, session.title),
    showSessionMenu: (event, session) => showSessionMenu(context, event, session),
    createSession: (project) => void createSession(context, project),
    renameProject: (project) => void renameProject(context, project),
    showProjectMenu: (button, project) =>
      showProjectMenu(context, button, project, container.dataset.filterActive === "true"),
    showVersions: page.showWorkspaceVersionDialog,
    canReorder: Boolean(page.reorderWorkspaceByCommand),
    statusOf: page.peekSessionRuntimeStatus,
    searchAgain: page.searchAgain,
  });

  addEventListener("workspace-version-changed", (event) => {
    const projectId = event instanceof CustomEvent ? event.detail?.projectId : null;
    if (typeof projectId === "string") view.versionsChanged(projectId);
  });
  initAddProject(context);
  store.on("readFailure", view.render);
  initNothingOpen({
    readAgain: () => void page.refreshState(),
    createSession: (project) => void createSession(context, project),
    addProject: (button) => showAddMenu(context, button),
  });
  initTopbarSessionRename(rename);
  const searchRow = $("searchRow");
  if (searchRow) searchRow.hidden = false;

  return {
    renderProjectTree: view.render,
    updateProjectTreeSelection: view.updateSelection,
    updateSessionRunningIndicators: view.updateStatusDots,
    updateSessionMetaCounts: view.updateCounts,
    updateProjectTreeChrome() {
      view.updateSelection();
      view.updateStatusDots();
      view.updateCounts();
    },
    touchSessionUsage(sessionId, time) {
      const projects = withSessionUsed(store.get("projects"), sessionId, time);
      if (!projects) return false;
      store.set("projects", projects);
      view.render();
      return true;
    },
    expandProjectGroup: context.expandProjectGroup,
    async createSession(projectId) {
      const project = store.get("projects").find(({ id }) => id === projectId);
      if (project) await createSession(context, project);
    },
    renameSessionById: (sessionId, title) => renameSessionById(context, sessionId, title),
    completeWorkspaceImport: (imported) => completeWorkspaceImport(context, imported),
  };
}

/** Shows the row above the tree. Until there is a switcher of workspaces, a heading has its place. */
function initAddProject(context: TreeContext): void {
  const row = $("workspaceRow");
  const button = $("addProjectBtn");
  if (!row || !button) return;
  const switcher = $("workspaceSwitcherBtn");
  if (switcher && !switcher.textContent) {
    switcher.hidden = true;
    row.prepend(
      el("h2", "workspace-row-title", {
        "data-i18n": "sidebar.workspaces",
        textContent: t("sidebar.workspaces"),
      }),
    );
  }
  const label = () => nameControl(button, t("sidebar.addWorkspace"));
  label();
  onLocaleChange(label);
  button.addEventListener("click", () => showAddMenu(context, button));
  row.hidden = false;
}

function initTopbarSessionRename(rename: (sessionId: string, title: string) => Promise<void>): void {
  const title = $("projectTitle");
  title?.classList.add("session-title-editable");
  title?.addEventListener("click", () => {
    const active = store.get("activeSessionId");
    if (!active) return;
    const sessions = store.get("projects").flatMap((project) => project.sessions);
    const found = sessions.find(({ id }) => id === active);
    void rename(active, found?.title ?? t("prompt.newSession"));
  });
}
