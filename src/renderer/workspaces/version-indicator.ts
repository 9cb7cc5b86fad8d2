import type { IpcResult, VersionStatus } from "../../shared/channels/index.ts";
import { type ProjectSummary, t } from "../base/index.ts";
import { nameControl } from "./project-header.ts";

/** Asking compares all files of the workspace, so that drawing the tree asks only once in this time. */
const VERSION_INDICATOR_CACHE_MS = 20_000;

const LABELS = {
  warning: "workspaceVersion.indicatorWarning",
  protected: "workspaceVersion.indicatorProtected",
  ready: "workspaceVersion.indicatorReady",
};
const MARKS = ["is-loading", "is-unavailable", ...Object.keys(LABELS).map((state) => `is-${state}`)];

type Workspace = Pick<ProjectSummary, "id" | "name">;

export interface VersionIndicators {
  /** Shows on the button whether the workspace's files are protected by a saved version. */
  refresh(button: HTMLElement, project: Workspace, options?: { force?: boolean }): Promise<void>;
}

export function createVersionIndicators(
  getStatus: (projectId: string) => Promise<IpcResult<VersionStatus>>,
  now: () => number = () => performance.now(),
): VersionIndicators {
  const cache = new Map<string, { at: number; status: VersionStatus }>();
  /** The latest question for each workspace: an answer to an earlier one is out of date. */
  const asked = new Map<string, symbol>();

  return {
    async refresh(button, project, { force = false } = {}) {
      const known = cache.get(project.id);
      if (!force && known && now() - known.at < VERSION_INDICATOR_CACHE_MS) {
        applyStatus(button, project, known.status);
        return;
      }
      if (!force && asked.has(project.id)) return;
      const question = Symbol(project.id);
      asked.set(project.id, question);
      cache.delete(project.id);
      mark(button, "is-loading");
      nameControl(button, t("workspaceVersion.open"));
      const answer = await getStatus(project.id).catch(() => null);
      if (asked.get(project.id) !== question) return;
      asked.delete(project.id);
      if (answer?.ok) {
        cache.set(project.id, { at: now(), status: answer });
        applyStatus(button, project, answer);
      } else {
        mark(button, "is-unavailable");
        nameControl(button, t("workspaceVersion.indicatorUnavailable"));
      }
    },
  };
}

function mark(button: HTMLElement, state: string): void {
  button.classList.remove(...MARKS);
  button.classList.add(state);
}

function applyStatus(button: HTMLElement, { name }: Workspace, status: VersionStatus): void {
  const saved = status.hasVersion ? "protected" : "ready";
  const state = status.unprotectedCount > 0 ? "warning" : saved;
  const label = t(LABELS[state]);
  mark(button, `is-${state}`);
  button.title = [t("workspaceVersion.open"), name, label].join(" · ");
  button.setAttribute("aria-label", [t("workspaceVersion.open"), label].join(" · "));
}
