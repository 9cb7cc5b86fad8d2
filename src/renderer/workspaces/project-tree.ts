import "./styles/workspaces.css";
import "./texts/index.ts";
import type { RuntimeEventType } from "../../shared/runtime-events/index.ts";
import { $, client, createLatest, onLocaleChange, pageElement, store, t } from "../base/index.ts";
import { attempt, goOnWriting, type TreeContext, workspaceOf } from "./context.ts";
import { showAddMenu, showProjectMenu, showSessionMenu } from "./menus.ts";
import { initNothingOpen } from "./nothing-open.ts";
import { initWorkspaceOrder } from "./order/index.ts";
import { routeDrop, showWorkspace } from "./packs/actions.ts";
import { renameProject } from "./project-actions.ts";
import { nameControl } from "./project-header.ts";
import { initSaidList } from "./said-list.ts";
import {
  createSession,
  createSessionOpener,
  renameSessionById,
  untilSessionIsShown,
} from "./session-actions.ts";
import { withSessionUsed } from "./session-usage.ts";
import type { TreePage } from "./surroundings.ts";
import { initWorkspaceSwitcher } from "./switcher/index.ts";
import { createTreeView } from "./tree-view.ts";
import { initTypingAhead } from "./type-ahead.ts";
import { showWorkspaceVersionDialog, undoReject } from "./versions/index.ts";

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
  /** Of the workspace on screen. */
  showVersions(): void;
  /** Undoes a "Reject" of a conversation's changes to these files, with the version that it has begun with. */
  undoReject(sessionId: string, filePaths: readonly string[], revision: string): Promise<{ ok: boolean }>;
  /** Shows a new conversation, or one that nobody has used yet. */
  createSession(projectId: string): Promise<void>;
  /** Undefined when the conversation on screen is the one that the person has asked for. */
  untilSessionIsShown(): Promise<void> | undefined;
  /** Asks for a new title. Answers whether it was stored. */
  renameSessionById(sessionId: string, currentTitle: string): Promise<boolean>;
  /** Reads the workspaces anew, and shows the first conversation of the one that is named. */
  showWorkspace(projectId: string | null): Promise<void>;
  /** Offers to import the packs among dropped files, and hands the others to `attach`. */
  routeDrop(files: readonly File[], attach: (files: readonly File[]) => Promise<unknown>): Promise<void>;
}

const BROKEN_OFF = new Set<RuntimeEventType>(["turn.failed", "turn.interrupted", "turn.stalled"]);

/** Builds the tree, its menus, the "+" above it and the title in the top bar. It draws nothing before it is asked. */
export function initProjectTree(page: TreePage): ProjectTree {
  const container = pageElement("projectTree", HTMLElement);
  const context: TreeContext = {
    page,
    switches: createLatest(),
    render: () => view.render(),
    reorderWorkspaceByCommand: (projectId, command) => reorder(projectId, command),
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
    showSessionMenu: (place, session) => showSessionMenu(context, place, session),
    createSession: (project) => void createSession(context, project),
    renameProject: (project) => void renameProject(context, project),
    showProjectMenu: (place, project) =>
      showProjectMenu(context, place, project, container.dataset.filterActive === "true"),
    showVersions: showWorkspaceVersionDialog,
    statusOf: page.peekSessionRuntimeStatus,
    draftOf: page.draftOf,
    searchAgain: page.searchAgain,
  });

  const reorder = initWorkspaceOrder(container, view);

  addEventListener("workspace-version-changed", (event) => {
    const projectId = event instanceof CustomEvent ? event.detail?.projectId : null;
    if (typeof projectId === "string") view.versionsChanged(projectId);
  });
  client.onRuntimeEvents(({ sessionId, events }) => {
    for (const { type, payload } of events) {
      // Names its workspace, since the conversation may leave the list while its last version is saved.
      if (type === "workspace.version.changed") view.versionsChanged(payload.projectId);
      else if (type === "turn.started" || type === "turn.completed") view.filesSaved(workspaceOf(sessionId));
      // What a turn has changed that broke off is in no version until the next one starts.
      else if (BROKEN_OFF.has(type)) view.versionsChanged(workspaceOf(sessionId));
    }
  });
  initAddProject(context);
  initSaidList(context, container);
  initTypingAhead();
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
      view.sessionUsed(sessionId);
      return true;
    },
    expandProjectGroup: context.expandProjectGroup,
    showVersions() {
      const shown = store.get("projects").find(({ id }) => id === store.get("activeProjectId"));
      if (shown) showWorkspaceVersionDialog(shown);
    },
    async undoReject(sessionId, filePaths, revision) {
      const project = store.get("projects").find(({ id }) => id === workspaceOf(sessionId));
      if (!project) return { ok: false };
      const paths = filePaths.map((file) => file.slice(project.path.length + 1).replaceAll("\\", "/"));
      return undoReject(project.id, paths, revision);
    },
    async createSession(projectId) {
      const project = store.get("projects").find(({ id }) => id === projectId);
      if (project) await createSession(context, project);
    },
    untilSessionIsShown,
    renameSessionById: (sessionId, title) => renameSessionById(context, sessionId, title),
    showWorkspace: (projectId) => showWorkspace(context, projectId),
    routeDrop: (files, attach) => routeDrop(context, files, attach),
  };
}

/** Shows the row above the tree, with the switcher and the "+". */
function initAddProject(context: TreeContext): void {
  const row = $("workspaceRow");
  const button = $("addProjectBtn");
  if (!row || !button) return;
  const switcher = $("workspaceSwitcherBtn");
  if (switcher) initWorkspaceSwitcher(context, switcher);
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
