/*
 * Carries out what a person asks of a workspace: switch, rename, open, find, remove or add. Each
 * action runs inside attempt under its own failure text, asks the main process through client, and
 * reports a refusal with tellFailure. Those that alter the list or the selection then call
 * showChange, so that the tree follows what was stored.
 */
import { client, type ProjectSummary, showToast, t } from "../base/index.ts";
import { attempt, goOnWriting, showChange, type TreeContext, tellFailure } from "./context.ts";
import { promptProjectName } from "./name-prompt.ts";
import { confirmDeletion, tasksIn, worksIn } from "./session-actions.ts";

/** Makes the workspace the active one, with its first conversation. */
export function switchProject(context: TreeContext, project: ProjectSummary): Promise<void> {
  return attempt("toast.switchProjectFailed", async () => {
    // Begun before the request, so that an answer overtaken by a later switch does not bring its
    // workspace on screen.
    const isCurrent = context.switches.begin();
    const answer = await client.switchProject(project.id);
    if (!answer.ok) tellFailure("toast.switchProjectFailed", answer);
    if (isCurrent()) await showChange(context);
  });
}

export function renameProject(context: TreeContext, { id, name }: ProjectSummary): Promise<void> {
  return attempt("toast.renameProjectFailed", async () => {
    const wanted = await promptProjectName(name);
    // A dismissed prompt, an empty name and an unchanged one all end here, without a request.
    if (!wanted || wanted === name) return;
    const answer = await client.renameProject(id, wanted);
    if (!answer.ok) tellFailure("toast.renameProjectFailed", answer);
    await showChange(context);
  });
}

export function openProjectFolder(project: ProjectSummary): Promise<void> {
  return attempt("toast.openFolderFailed", async () => {
    const answer = await client.openProject(project.id);
    if (!answer.ok) tellFailure("toast.openFolderFailed", answer);
  });
}

/** For a folder that was moved or renamed outside. */
export function findProjectFolder(context: TreeContext, { id }: ProjectSummary): Promise<void> {
  return attempt("toast.findFolderFailed", async () => {
    const answer = await client.findProjectFolder(id);
    // Closing the folder picker comes back as not ok but canceled, which is no failure and is
    // passed over silently.
    if (answer.ok) await showChange(context);
    else if (!answer.canceled) tellFailure("toast.findFolderFailed", answer);
  });
}

export function removeProject(context: TreeContext, project: ProjectSummary): Promise<void> {
  return attempt("toast.removeProjectFailed", async () => {
    // Both are gathered before the question, because the confirmation has to tell what running
    // work and which tasks would be affected.
    const isAtWork = await worksIn(context, project.sessions);
    const tasks = await tasksIn(project.sessions);
    if (!(await confirmDeletion("project", project.name, isAtWork, tasks))) return;
    const answer = await client.removeProject(project.id);
    // Messages are hidden only once the removal has succeeded; after a refusal they stay.
    if (answer.ok) context.page.hideAllSessionMessages();
    else tellFailure("toast.removeProjectFailed", answer);
    await showChange(context);
  });
}

/** Lets the person choose a folder. The workspace that it becomes has its name until it is given another. */
export function addFolder(context: TreeContext): Promise<void> {
  return attempt("toast.addFolderFailed", async () => {
    const answer = await client.addProject();
    if (!answer.ok) {
      if (!answer.canceled) tellFailure("toast.addFolderFailed", answer);
      return;
    }
    // Claims the newest turn, so that a switch still waiting for its answer no longer counts as
    // current and cannot draw over the added folder.
    context.switches.begin();
    context.expandProjectGroup(answer.projectId);
    await showChange(context);
    // The folder was a workspace already. It is still unfolded and shown, but the person gets a
    // notice instead of being sent on to write.
    if (answer.existed) {
      showToast(t("toast.folderAlreadyWorkspace"), "info");
      return;
    }
    goOnWriting();
  });
}
