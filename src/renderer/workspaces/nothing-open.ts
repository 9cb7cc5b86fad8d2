/*
 * Fills the message area with a title, a lead and one button while no session is active. A change
 * of the active session, active project, project list, read failure or language throws the block
 * away and draws it anew from the store. The offer depends on that state: read again after a
 * failure, add a project when there is none, otherwise begin a session.
 */
import { $, el, onLocaleChange, type ProjectSummary, refusalSentence, store, t } from "../base/index.ts";

interface FirstSteps {
  readAgain(): void;
  createSession(project: ProjectSummary): void;
  /** Gets the button, at which a menu may open. */
  addProject(button: HTMLElement): void;
}

/** Says in the place of the messages that no conversation is open, and offers to begin one. */
export function initNothingOpen(steps: FirstSteps): void {
  let block: HTMLElement | null = null;
  // The old block goes first, so that repeated changes cannot stack up several. With an active
  // session nothing takes its place.
  const sync = () => {
    block?.remove();
    block = store.get("activeSessionId") ? null : drawNothingOpen(steps);
    if (block) $("sessionMessagesStack")?.append(block);
  };
  store.on("activeSessionId", sync);
  store.on("activeProjectId", sync);
  store.on("projects", sync);
  store.on("readFailure", sync);
  onLocaleChange(sync);
}

function drawNothingOpen({ createSession, addProject, readAgain }: FirstSteps): HTMLElement {
  const failure = store.get("readFailure");
  // Asked before the projects are looked at: after a failed read an empty list would otherwise
  // bring up the welcome for newcomers.
  if (failure)
    return drawOffer(
      t("nothingOpen.unreadable"),
      refusalSentence(failure),
      t("nothingOpen.readAgain"),
      readAgain,
    );
  const projects = store.get("projects");
  // An active id that is not in the list falls back to the first project; only an empty list
  // leaves this undefined.
  const project = projects.find(({ id }) => id === store.get("activeProjectId")) ?? projects[0];
  if (!project)
    return drawOffer(
      t("nothingOpen.welcome"),
      t("nothingOpen.welcomeLead"),
      t("sidebar.addWorkspace"),
      addProject,
    );
  const lead = t("nothingOpen.lead", { name: project.name });
  return drawOffer(t("nothingOpen.title"), lead, t("sidebar.newSession"), () => createSession(project));
}

function drawOffer(
  title: string,
  lead: string,
  step: string,
  take: (button: HTMLElement) => void,
): HTMLElement {
  const button = el("button", "btn btn-main", {
    type: "button",
    textContent: step,
    onClick: () => take(button),
  });
  const block = el("div", "nothing-open");
  block.append(
    el("h2", "nothing-open-title", { textContent: title }),
    el("p", "nothing-open-lead", { textContent: lead }),
    button,
  );
  return block;
}
