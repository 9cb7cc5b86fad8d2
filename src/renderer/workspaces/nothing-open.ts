import { $, el, onLocaleChange, type ProjectSummary, store, t } from "../base/index.ts";

interface FirstSteps {
  createSession(project: ProjectSummary): void;
  /** Gets the button, at which a menu may open. */
  addProject(button: HTMLElement): void;
}

/** Says in the place of the messages that no conversation is open, and offers to begin one. */
export function initNothingOpen(steps: FirstSteps): void {
  let block: HTMLElement | null = null;
  const sync = () => {
    block?.remove();
    block = store.get("activeSessionId") ? null : drawNothingOpen(steps);
    if (block) $("sessionMessagesStack")?.append(block);
  };
  store.on("activeSessionId", sync);
  store.on("activeProjectId", sync);
  store.on("projects", sync);
  onLocaleChange(sync);
}

function drawNothingOpen({ createSession, addProject }: FirstSteps): HTMLElement {
  const projects = store.get("projects");
  const project = projects.find(({ id }) => id === store.get("activeProjectId")) ?? projects[0];
  const button = el("button", "btn btn-main", {
    type: "button",
    textContent: t(project ? "sidebar.newSession" : "sidebar.addWorkspace"),
    onClick: () => (project ? createSession(project) : addProject(button)),
  });
  const block = el("div", "nothing-open");
  block.append(
    el("h2", "nothing-open-title", { textContent: t(project ? "nothingOpen.title" : "nothingOpen.welcome") }),
    el("p", "nothing-open-lead", {
      textContent: project ? t("nothingOpen.lead", { name: project.name }) : t("nothingOpen.welcomeLead"),
    }),
    button,
  );
  return block;
}
