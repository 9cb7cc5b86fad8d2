/*
 * Builds the header row of one workspace in the tree and passes each gesture on to the callbacks
 * it was given. The elements and listeners are made once; show then fills in the ids, position and
 * texts, and can be called again after a rename, a move or a change of language. Until its first
 * call the row has neither a name nor labels.
 */
import chevron from "lucide-static/icons/chevron-down.svg?raw";
import more from "lucide-static/icons/ellipsis.svg?raw";
import grip from "lucide-static/icons/grip-vertical.svg?raw";
import plus from "lucide-static/icons/plus.svg?raw";
import shield from "lucide-static/icons/shield-check.svg?raw";
import { el, icon, type ProjectSummary, t, writeWords } from "../base/index.ts";
import type { MenuPlace } from "./menu-place.ts";

/** What the header's controls do; the header itself does nothing. */
export interface ProjectHeaderActions {
  onToggleCollapsed(): void;
  onRename(): void;
  onCreateSession(): void;
  /** Gets where the menu opens. */
  onShowMenu(place: MenuPlace): void;
  onShowVersion(): void;
}

/**
 * position and total are used for the spoken label and the data attributes; they do not move the
 * row.
 */
export interface ShownProject {
  project: Pick<ProjectSummary, "id" | "name">;
  /** From 1. */
  position: number;
  total: number;
}

/**
 * The two buttons are handed out so that the owner of the header can reach them without searching
 * the DOM.
 */
export interface ProjectHeader {
  element: HTMLElement;
  mainButton: HTMLButtonElement;
  versionButton: HTMLButtonElement;
  /** Writes all texts, in the language of now. */
  show(shown: ShownProject): void;
}

export function createWorkspaceProjectHeader(actions: ProjectHeaderActions): ProjectHeader {
  const name = el("span", "project-name project-name-editable", {
    onDblclick: (event) => {
      // The name lies inside mainButton, so the double click would otherwise go on to the elements
      // around it.
      event.stopPropagation();
      actions.onRename();
    },
  });
  // Lets the name's own letters decide its direction, so a right-to-left name reads properly in a
  // left-to-right page.
  const info = el("span", "project-info", { dir: "auto" });
  info.append(name);
  const collapse = el("span", "project-collapse-icon");
  collapse.append(icon(chevron));
  const mainButton = el("button", "project-header-main", {
    type: "button",
    onClick: actions.onToggleCollapsed,
  });
  mainButton.append(collapse, info);

  // Makes an icon button whose click stays with it and does not reach handlers further up. run
  // receives the button itself, which is how the menu learns its place; without run, as for the
  // drag handle, a click does nothing more.
  const button = (className: string, drawing: string, run?: (button: HTMLElement) => void) => {
    const created = el("button", className, {
      type: "button",
      onClick: (event) => {
        event.stopPropagation();
        run?.(created);
      },
    });
    created.append(icon(drawing));
    return created;
  };
  const handle = button("workspace-drag-handle", grip);
  // Starts with is-loading, and show leaves that class alone: whoever holds versionButton has to
  // take it off.
  const versionButton = button("project-action-btn workspace-version-entry is-loading", shield, () =>
    actions.onShowVersion(),
  );
  const newSession = button("project-action-btn", plus, () => actions.onCreateSession());
  const moreActions = button("project-action-btn", more, actions.onShowMenu);
  moreActions.setAttribute("aria-haspopup", "menu");
  const group = el("span", "project-actions");
  group.append(newSession, moreActions);

  const element = el("div", "project-header", {
    // Key presses bubble, so F2 renames whichever of the header's buttons has the focus.
    onKeydown: ({ key }) => key === "F2" && actions.onRename(),
    onContextmenu: (event) => {
      // Keeps the browser's own menu away. Here the event is the place of the menu, where the
      // "more" button passes itself.
      event.preventDefault();
      actions.onShowMenu(event);
    },
  });
  element.append(mainButton, handle, versionButton, group);
  return {
    element,
    mainButton,
    versionButton,
    show({ project, position, total }) {
      // The id is on all three, so code that holds just one of them can tell which workspace it
      // belongs to.
      for (const part of [element, mainButton, versionButton]) part.dataset.projectId = project.id;
      mainButton.dataset.position = String(position);
      mainButton.dataset.total = String(total);
      mainButton.setAttribute(
        "aria-label",
        t("workspaceOrder.position", { name: project.name, position, total }),
      );
      // Writes the name only when it differs, which leaves the existing nodes alone on a repeated
      // show. The labels below are set each time, since the language may have changed.
      if (name.textContent !== project.name) writeWords(name, project.name);
      name.title = t("sidebar.renameFolderHint");
      nameControl(handle, t("workspaceOrder.dragHandle"));
      nameControl(newSession, t("sidebar.newSession"));
      nameControl(moreActions, t("sidebar.moreActions"));
    },
  };
}

/**
 * A button with only an icon has no text, so the same words serve as tooltip and as accessible
 * name.
 */
export function nameControl(control: HTMLElement, text: string): void {
  control.title = text;
  control.setAttribute("aria-label", text);
}
