/*
 * Draws the tree of workspaces and their conversations from the store and redraws it on request.
 * render() is the full pass: it forgets what is no longer listed, updates or creates each group
 * and its rows, then brings selection, status, search and keyboard stop up to date. The other
 * methods change one aspect of what is already drawn. Groups and rows are kept in maps by id and
 * shared by all of them, and what the person does is passed on to the actions.
 */
import type { SessionSummary } from "../../shared/channels/index.ts";
import { client, el, type ProjectSummary, store, t, walkWithKeys } from "../base/index.ts";
import { arrange } from "./arrange.ts";
import type { MenuPlace } from "./menu-place.ts";
import { keepOneStop } from "./one-stop.ts";
import { createWorkspaceProjectHeader, type ProjectHeader } from "./project-header.ts";
import { sortSessionsByRecency } from "./search-model.ts";
import { createSessionRow, type SessionRow } from "./session-row.ts";
import type { SessionStatus } from "./surroundings.ts";
import { createVersionIndicators } from "./version-indicator.ts";

export interface TreeActions {
  openSession(session: SessionSummary, projectId: string, isByPointer: boolean): void;
  renameSession(session: SessionSummary): void;
  showSessionMenu(place: MenuPlace, session: SessionSummary): void;
  createSession(project: ProjectSummary): void;
  renameProject(project: ProjectSummary): void;
  showProjectMenu(place: MenuPlace, project: ProjectSummary): void;
  showVersions(project: ProjectSummary): void;
  statusOf(sessionId: string): SessionStatus;
  draftOf(sessionId: string): string | null;
  /** New rows were drawn while the search field holds a query. */
  searchAgain(): void;
}

export interface TreeView {
  render(): void;
  /** Brings the conversations of a workspace into their order, when nothing but the time of this one has changed. */
  sessionUsed(sessionId: string): void;
  /** Nothing is drawn until the answered function is called, which draws what has changed by then. */
  holdRedraws(): () => void;
  expand(projectId: string): void;
  updateSelection(): void;
  updateStatusDots(): void;
  updateCounts(): void;
  /** The workspace's versions have changed. */
  versionsChanged(projectId: string | null): void;
  /** Files that no version held may have been saved. */
  filesSaved(projectId: string | null): void;
}

/**
 * project is replaced at each drawing while the elements stay. Handlers therefore read
 * group.project when they run instead of holding on to the object of the first drawing.
 */
interface Group {
  project: ProjectSummary;
  element: HTMLElement;
  header: ProjectHeader;
  list: HTMLElement;
  notice: HTMLElement;
}

/**
 * Leaves out hidden groups, rows in folded lists and rows that the filter hides, so the keys never
 * land on something out of sight.
 */
const KEY_STOPS = `.project-group:not([hidden]) .project-header-main,
  .project-group:not([hidden]) .project-sessions:not([hidden]) .session-item:not([hidden]) .session-title`;

/**
 * Draws the store's workspaces and conversations. A group and a row keep their elements for as long as they are
 * listed, so that a click, the focus or an open menu survives whatever is drawn meanwhile.
 */
export function createTreeView(container: HTMLElement, actions: TreeActions): TreeView {
  const groups = new Map<string, Group>();
  const rows = new Map<string, SessionRow>();
  // Ids of folded workspaces. render() does not clear it, so a workspace that vanishes and comes
  // back is still folded.
  const collapsed = new Set<string>();
  const versions = createVersionIndicators(client.getProjectVersionStatus, () =>
    store.get("activeProjectId"),
  );
  const emptyNotice = el("p", "project-tree-empty", { role: "listitem" });

  const isSearching = () => container.dataset.filterActive === "true";
  /** A search shows what it finds in folded workspaces too. */
  const fold = ({ project, header, list }: Group) => {
    list.hidden = collapsed.has(project.id) && !isSearching();
    header.mainButton.setAttribute("aria-expanded", String(!list.hidden));
  };
  // Folding has no effect during a search, so the state from before it returns afterwards.
  // delete() answers whether the id was there, which makes the one line switch both ways.
  const toggle = (group: Group) => {
    if (isSearching()) return;
    if (!collapsed.delete(group.project.id)) collapsed.add(group.project.id);
    fold(group);
  };

  const createGroup = (project: ProjectSummary): Group => {
    // The callbacks refer to group, which is assigned only below, so the header must not call them
    // while it is being built.
    const header = createWorkspaceProjectHeader({
      onToggleCollapsed: () => toggle(group),
      onRename: () => actions.renameProject(group.project),
      onCreateSession: () => actions.createSession(group.project),
      onShowMenu: (place) => actions.showProjectMenu(place, group.project),
      onShowVersion: () => actions.showVersions(group.project),
    });
    const group: Group = {
      project,
      header,
      element: el("div", "project-group", { role: "listitem", "data-project-id": project.id }),
      list: el("div", "project-sessions", { role: "list" }),
      notice: el("p", "project-sessions-empty", { role: "listitem" }),
    };
    group.element.append(header.element, group.list);
    return group;
  };

  const showRow = (session: SessionSummary, projectId: string): HTMLElement => {
    const row =
      rows.get(session.id) ??
      createSessionRow(session, {
        // The row outlives many drawings, but this closure keeps the projectId of the first. The
        // id on the element is preferred, so that a conversation moved to another workspace opens
        // in the right one.
        onOpen: (shown, isByPointer) =>
          actions.openSession(shown, row.element.dataset.projectId ?? projectId, isByPointer),
        onRename: actions.renameSession,
        onMenu: actions.showSessionMenu,
        draftOf: actions.draftOf,
      });
    rows.set(session.id, row);
    row.show(session, projectId);
    return row.element;
  };

  // The notice takes the place of rows in an empty workspace and leaves the list once there is
  // one.
  const showSessions = ({ project, list, notice }: Group) => {
    const rows = sortSessionsByRecency(project.sessions).map((session) => showRow(session, project.id));
    arrange(list, rows.length > 0 ? rows : [notice]);
  };

  const showGroup = (project: ProjectSummary, index: number, total: number): HTMLElement => {
    const group = groups.get(project.id) ?? createGroup(project);
    groups.set(project.id, group);
    // Replaced before anything is drawn, since showSessions reads the conversations from it.
    // Positions count from one: the first of three workspaces gets position 1 and total 3.
    group.project = project;
    group.header.show({ project, position: index + 1, total });
    versions.show(group.header.versionButton, project);
    group.notice.textContent = t("sidebar.noSessions");
    showSessions(group);
    fold(group);
    return group.element;
  };

  const updateSelection = () => {
    const activeProject = store.get("activeProjectId");
    const activeSession = store.get("activeSessionId");
    for (const [id, { element }] of groups) element.classList.toggle("active", id === activeProject);
    for (const [id, row] of rows) row.markActive(id === activeSession);
  };
  const updateStatusDots = () => {
    for (const [id, row] of rows) row.showStatus(actions.statusOf(id));
  };

  const updateStop = keepOneStop(container);
  container.setAttribute("role", "list");
  walkWithKeys(container, KEY_STOPS);
  // A search opens folded lists, and its end folds them again, without a full redraw.
  container.addEventListener("workspace-filter-change", () => {
    for (const group of groups.values()) fold(group);
    // The filter hides rows right after this.
    queueMicrotask(updateStop);
  });

  // One flag and not a count, so holds do not nest: the first release ends the hold and draws.
  let isHeld = false;
  const view: TreeView = {
    updateSelection,
    updateStatusDots,
    holdRedraws() {
      isHeld = true;
      return () => {
        isHeld = false;
        view.render();
      };
    },
    render() {
      // Nothing needs to be remembered for later, because the release draws from the store as it
      // is then.
      if (isHeld) return;
      const projects = store.get("projects");
      // Ids of workspaces and conversations share one set, which serves to prune both maps.
      // Deleting from a Map while walking its keys is allowed in JavaScript.
      const listed = new Set(projects.flatMap(({ id, sessions }) => [id, ...sessions.map((one) => one.id)]));
      for (const known of [groups, rows]) {
        for (const id of known.keys()) if (!listed.has(id)) known.delete(id);
      }
      emptyNotice.textContent = t(store.get("readFailure") ? "sidebar.unreadable" : "sidebar.emptyWorkspace");
      container.dataset.nothingFound = t("sidebar.nothingFound");
      const shown = projects.map((project, index) => showGroup(project, index, projects.length));
      arrange(container, shown.length > 0 ? shown : [emptyNotice]);
      // These steps go through the maps, so they follow the drawing that fills them. The search
      // runs before updateStop, as it may hide the row that would otherwise become the stop.
      updateSelection();
      updateStatusDots();
      if (isSearching()) actions.searchAgain();
      updateStop();
      versions.refresh();
    },
    // Sorts the rows of a single workspace anew and leaves headers, selection and the other groups
    // alone. An unknown conversation, or one without a row, leads to a full render, which itself
    // respects a hold.
    sessionUsed(sessionId) {
      const project = store
        .get("projects")
        .find(({ sessions }) => sessions.some(({ id }) => id === sessionId));
      const group = project && groups.get(project.id);
      // The store may know of conversations that no row was drawn for.
      if (!group || !project.sessions.every(({ id }) => rows.has(id))) return view.render();
      if (isHeld) return;
      // The store may hold a new object for this workspace, and sorting the old one would keep the
      // old order.
      group.project = project;
      showSessions(group);
    },
    // Works for a workspace not yet drawn too: its id leaves the set, and its first drawing shows
    // it open.
    expand(projectId) {
      collapsed.delete(projectId);
      const group = groups.get(projectId);
      if (group) fold(group);
    },
    // Conversations without a row are passed over; the next render draws them.
    updateCounts() {
      for (const { sessions } of store.get("projects")) {
        for (const { id, messageCount } of sessions) rows.get(id)?.showCount(messageCount);
      }
    },
    versionsChanged: versions.changed,
    filesSaved: versions.saved,
  };
  return view;
}
