import { $, cssEscape, type ProjectSummary, store } from "../base/index.ts";

/** Stores a new list of workspaces and redraws the tree; the focus stays on the workspace that had it. */
export function setWorkspaceProjects(
  projects: readonly ProjectSummary[],
  renderProjectTree: () => void,
): void {
  const focused = document.activeElement?.closest<HTMLElement>(".project-group")?.dataset.projectId;
  store.set("projects", projects);
  renderProjectTree();
  if (!focused) return;
  const header = `.project-header-main[data-project-id="${cssEscape(focused)}"]`;
  $("projectTree")?.querySelector<HTMLElement>(header)?.focus({ preventScroll: true });
}
