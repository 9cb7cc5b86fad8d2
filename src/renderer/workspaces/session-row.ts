import more from "lucide-static/icons/ellipsis.svg?raw";
import type { SessionSummary } from "../../shared/channels/index.ts";
import { oneLine, shorten } from "../../shared/values/index.ts";
import { el, icon, t, writeWords } from "../base/index.ts";
import type { MenuPlace } from "./menu-place.ts";
import { nameControl } from "./project-header.ts";
import type { SessionStatus } from "./surroundings.ts";

export interface SessionRowActions {
  onOpen(session: SessionSummary, isByPointer: boolean): void;
  onRename(session: SessionSummary): void;
  /** Gets where the menu opens. */
  onMenu(place: MenuPlace, session: SessionSummary): void;
  draftOf(sessionId: string): string | null;
}

export interface SessionRow {
  element: HTMLElement;
  /** The row's one stop for the keyboard. */
  title: HTMLButtonElement;
  show(session: SessionSummary, projectId: string): void;
  showCount(messageCount: number): void;
  showStatus(status: SessionStatus): void;
  markActive(isActive: boolean): void;
}

const DRAFT_CHARS = 60;

const STATES = {
  asking: "sidebar.sessionAsking",
  running: "sidebar.processing",
  done: "sidebar.sessionDone",
  error: "sidebar.sessionFailed",
  idle: "",
};

/** Work in progress says more than how the last one ended. */
function stateOf({ running, asking, attention }: SessionStatus): keyof typeof STATES {
  if (asking) return "asking";
  if (running) return "running";
  if (attention === "failed") return "error";
  return attention === "done" ? "done" : "idle";
}

export function applySessionStatusDot(dot: HTMLElement, status: SessionStatus): void {
  const state = stateOf(status);
  const label = STATES[state] && t(STATES[state]);
  // Told of everything that runs, it writes only what is new.
  if (dot.ariaLabel === label && dot.classList.contains(state)) return;
  // Setting a class anew would begin its animation again.
  if (!dot.classList.contains(state)) dot.className = `session-status ${state}`;
  if (dot.title !== label) dot.title = label;
  dot.setAttribute("aria-label", label);
  dot.ariaHidden = label ? null : "true";
}

/** A conversation in the tree. The row stays the same element for as long as the conversation is listed. */
export function createSessionRow(first: SessionSummary, actions: SessionRowActions): SessionRow {
  let session = first;
  const dot = el("span", "session-status", { role: "img" });
  const title = el("button", "session-title session-title-editable", {
    type: "button",
    dir: "auto",
    onDblclick: (event) => {
      event.stopPropagation();
      actions.onRename(session);
    },
  });
  const count = el("span", "session-meta");
  const element = el("div", "session-item", {
    role: "listitem",
    onClick: ({ detail }) => actions.onOpen(session, detail > 0),
    onKeydown: ({ key }) => key === "F2" && actions.onRename(session),
    onContextmenu: (event) => {
      event.preventDefault();
      actions.onMenu(event, session);
    },
  });
  element.append(dot, title, count);
  let menu: HTMLElement | null = null;
  /** When the pointer or the focus first comes here, since there may be thousands of rows. */
  const addMenu = () => {
    if (menu) return;
    menu = createMenuButton((button) => actions.onMenu(button, session));
    element.append(menu);
  };
  for (const visit of ["pointerenter", "focusin"]) element.addEventListener(visit, addMenu, { once: true });
  const showCount = (messageCount: number) => {
    const text = messageCount > 0 ? t("sidebar.messageCount", { count: messageCount }) : "";
    if (count.textContent !== text) count.textContent = text;
    count.title = text && t("sidebar.messageCountHint", { count: messageCount });
  };
  let isActive = false;
  /** Several new ones would look alike, and only opening them would tell which has what the user began to write. */
  const showTitle = () => {
    const isNew = session.messageCount === 0 && session.title === t("prompt.newSession");
    const draft = isNew && !isActive ? oneLine(actions.draftOf(session.id) ?? "") : "";
    const text = draft ? t("sidebar.draft", { words: shorten(draft, DRAFT_CHARS) }) : session.title;
    if (title.textContent !== text) writeWords(title, text);
  };
  return {
    element,
    title,
    showCount,
    show(shown, projectId) {
      session = shown;
      element.dataset.sessionId = shown.id;
      element.dataset.projectId = projectId;
      showTitle();
      title.title = t("sidebar.renameSessionHint");
      if (menu) nameControl(menu, t("sidebar.sessionActions"));
      showCount(shown.messageCount);
    },
    showStatus: (status) => applySessionStatusDot(dot, status),
    markActive(isShown) {
      isActive = isShown;
      showTitle();
      element.classList.toggle("active", isActive);
      title.ariaCurrent = isActive ? "true" : null;
    },
  };
}

function createMenuButton(open: (button: HTMLElement) => void): HTMLElement {
  const button = el("button", "project-action-btn session-menu", {
    type: "button",
    "aria-haspopup": "menu",
    tabindex: -1,
    onClick: (event) => {
      event.stopPropagation();
      open(button);
    },
  });
  button.append(icon(more));
  nameControl(button, t("sidebar.sessionActions"));
  return button;
}
