import { $, type ProjectSummary, store, t, writeWords } from "../../base/index.ts";
import { hasPendingPrompts, runtimeStore } from "../../live-turn/index.ts";
import { activeProject, activeSession } from "./active.ts";

export interface SessionStatus {
  state: "idle" | "running" | "waiting";
  label: string;
}

/** What a conversation is at, in one word. */
export function sessionStatus(sessionId: string | null): SessionStatus {
  const idle: SessionStatus = { state: "idle", label: t("topbar.statusIdle") };
  if (!sessionId) return idle;
  const turn = runtimeStore.peekRuntimeSession(sessionId)?.liveTurn;
  // Nothing goes on until the person has answered, be it a question or a permission.
  if (turn && !turn.final && hasPendingPrompts(turn))
    return { state: "waiting", label: t("topbar.statusWaiting") };
  if (runtimeStore.canSend(sessionId)) return idle;
  return { state: "running", label: t("topbar.statusRunning") };
}

/** Writes the title of the conversation, what it is at, and the workspace that it works in. */
export function updateTopbarTitles(): void {
  const project = activeProject();
  const title = $("projectTitle");
  if (title) {
    // From now on the title is the conversation's own, in whatever language.
    delete title.dataset.i18n;
    write(title, activeSession()?.title || project?.name || t("app.brand"));
  }
  const pill = $("sessionStatus");
  if (pill) showStatus(pill, store.get("activeSessionId"));
  const meta = $("sessionMeta");
  if (!meta) return;
  write(meta, workspaceLine(project));
  meta.title = project?.path ?? "";
  meta.hidden = false;
}

function showStatus(pill: HTMLElement, sessionId: string | null): void {
  const { state, label } = sessionStatus(sessionId);
  pill.hidden = !sessionId;
  pill.className = `session-status-pill is-${state}`;
  pill.dataset.state = state;
  write(pill, label);
}

function workspaceLine(project: ProjectSummary | null): string {
  if (project) return t("topbar.workspace", { name: project.name });
  if (store.get("readFailure")) return "";
  return t(store.get("projects").length === 0 ? "app.addWorkspace" : "topbar.statusHint");
}

/** A live region tells what is written into it, also when nothing has changed. */
function write(element: HTMLElement, text: string): void {
  if (element.textContent !== text) writeWords(element, text);
}
