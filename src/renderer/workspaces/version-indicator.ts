import type { IpcResult, VersionStatus } from "../../shared/channels/index.ts";
import { type ProjectSummary, t } from "../base/index.ts";
import { nameControl } from "./project-header.ts";

/** An answer holds for this time. */
const VERSION_INDICATOR_CACHE_MS = 20_000;
/** Each question starts several git processes, which compare all files of the workspace. */
const QUESTIONS_AT_ONCE = 2;

const LABELS = {
  warning: "workspaceVersion.indicatorWarning",
  protected: "workspaceVersion.indicatorProtected",
  ready: "workspaceVersion.indicatorReady",
};
const MARKS = ["is-loading", "is-unavailable", ...Object.keys(LABELS).map((state) => `is-${state}`)];

interface Indicator {
  project: Pick<ProjectSummary, "id" | "name">;
  known: VersionStatus | "loading" | "unavailable";
  /** When the latest answer came that can be relied on. */
  readAt: number;
  isInSight: boolean;
  isWanted: boolean;
  isAsked: boolean;
}

/** The buttons that say whether the files of a workspace are protected by a saved version. */
export interface VersionIndicators {
  /** Shows on the button what is known, in the language of now. Asks nothing. */
  show(button: HTMLElement, project: Indicator["project"]): void;
  /** Asks anew for the workspaces in sight whose answer is old. One that comes into sight is asked for by itself. */
  refresh(): void;
  /** The workspace's versions have changed. */
  changed(projectId: string | null): void;
  /** Asks anew unless all files were protected already. */
  saved(projectId: string | null): void;
}

export function createVersionIndicators(
  getStatus: (projectId: string) => Promise<IpcResult<VersionStatus>>,
  /** Its workspace is asked for first. */
  activeProjectId: () => string | null,
): VersionIndicators {
  const indicators = new Map<HTMLElement, Indicator>();
  let running = 0;

  async function read(button: HTMLElement, indicator: Indicator): Promise<void> {
    Object.assign(indicator, { known: "loading", isWanted: false, isAsked: true });
    draw(button, indicator);
    running += 1;
    const answer = await getStatus(indicator.project.id).catch(() => null);
    running -= 1;
    indicator.isAsked = false;
    // A change that came meanwhile has made the answer out of date.
    if (!indicator.isWanted) {
      indicator.known = answer?.ok ? answer : "unavailable";
      if (answer?.ok) indicator.readAt = performance.now();
      draw(button, indicator);
    }
    ask();
  }

  function ask(): void {
    const waiting = [...indicators].filter(([, one]) => one.isWanted && one.isInSight && !one.isAsked);
    const isActive = ([, { project }]: (typeof waiting)[number]) => Number(project.id === activeProjectId());
    waiting.sort((one, other) => isActive(other) - isActive(one));
    for (const [button, indicator] of waiting.slice(0, QUESTIONS_AT_ONCE - running))
      void read(button, indicator);
  }

  function wantIfOld(indicator: Indicator): void {
    const isOld = performance.now() - indicator.readAt >= VERSION_INDICATOR_CACHE_MS;
    if (isOld && indicator.isInSight && !indicator.isAsked) indicator.isWanted = true;
  }

  function want(isMeant: (indicator: Indicator) => boolean): void {
    for (const indicator of indicators.values()) if (isMeant(indicator)) indicator.isWanted = true;
    ask();
  }

  const sight = new IntersectionObserver((entries) => {
    for (const { target, isIntersecting } of entries) {
      const button = target as HTMLElement;
      const indicator = indicators.get(button);
      if (!indicator) continue;
      indicator.isInSight = isIntersecting;
      wantIfOld(indicator);
      if (button.isConnected) continue;
      sight.unobserve(button);
      indicators.delete(button);
    }
    ask();
  });

  return {
    show(button, project) {
      const shown = indicators.get(button);
      const indicator = shown ?? {
        project,
        known: "loading",
        readAt: Number.NEGATIVE_INFINITY,
        isInSight: false,
        isWanted: false,
        isAsked: false,
      };
      indicator.project = project;
      draw(button, indicator);
      if (shown) return;
      indicators.set(button, indicator);
      sight.observe(button);
    },
    refresh() {
      for (const indicator of indicators.values()) wantIfOld(indicator);
      ask();
    },
    changed: (projectId) => want(({ project }) => project.id === projectId),
    saved: (projectId) => want(({ project, known }) => project.id === projectId && !isProtected(known)),
  };
}

const isProtected = (known: Indicator["known"]): boolean =>
  typeof known !== "string" && known.hasVersion && known.unprotectedCount === 0;

function draw(button: HTMLElement, { project, known }: Indicator): void {
  button.classList.remove(...MARKS);
  if (typeof known === "string") {
    const isLoading = known === "loading";
    button.classList.add(`is-${known}`);
    nameControl(button, t(isLoading ? "workspaceVersion.open" : "workspaceVersion.indicatorUnavailable"));
    return;
  }
  const saved = known.hasVersion ? "protected" : "ready";
  const state = known.unprotectedCount > 0 ? "warning" : saved;
  const label = t(LABELS[state]);
  button.classList.add(`is-${state}`);
  button.title = [t("workspaceVersion.open"), project.name, label].join(" · ");
  button.setAttribute("aria-label", [t("workspaceVersion.open"), label].join(" · "));
}
