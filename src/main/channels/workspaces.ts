/*
 * Answers the requests about the workspace list and keeps the active conversation matched to the
 * active workspace. Handlers that touch both `projects` and `sessions` do so synchronously inside
 * one `undoOnFailure`, and turn to the engine only once that has succeeded. A change to the list
 * is answered with the whole new app state, while a refusal comes back as a value with `ok:
 * false`. `removeWorkspace` is exported on its own and can leave a workspace active with no
 * conversation on show.
 */
import { z } from "zod";
import { assistantMembers, type Refusal } from "../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { isUsableFolder } from "../projects/index.ts";
import type { TurnFileChanges } from "../workspace/index.ts";
import type { ChannelContext } from "./context.ts";
import { refuseOnFailure, serve, text } from "./serve.ts";
import { isProjectBusy, registerVersionChannels, type VersionChannelContext } from "./workspaces-versions.ts";

export interface WorkspaceChannelContext extends VersionChannelContext {
  /**
   * Removing a workspace also drops the stored diffs of its conversations, which needs one method
   * more than the version channels do.
   */
  readonly fileChanges: VersionChannelContext["fileChanges"] & Pick<TurnFileChanges, "clearDiffsForSession">;
}

const NOT_FOUND: Refusal<"NOT_FOUND"> = { ok: false, error: "NOT_FOUND" };
const log = getLogger("workspaces");

/**
 * The list of workspaces. The active workspace and the active conversation belong together at every moment, since
 * the next message works on the files of the one and is kept in the other.
 */
export function registerWorkspaceChannels(context: WorkspaceChannelContext): void {
  const { shell, projects, sessions, engine } = context;
  const { channels } = shell;
  const members = assistantMembers;
  // Reads the state when called, so call it after the change it is to report.
  const changed = () => ({ ok: true, state: projects.getAppState() }) as const;

  serve(channels, members.listProjects, []).with(() => projects.getAppState());
  serve(channels, members.addProject, []).with(async () => {
    const folder = (await shell.dialogs.open({ files: false, folders: true }))?.[0];
    if (!folder) return { ok: false, canceled: true };
    if (!isUsableFolder(folder)) return { ok: false, error: "INVALID_WORKDIR" };
    // Asked before `add`, since afterwards the path would be on the list either way.
    const existed = projects.hasPath(folder);
    // Adding and choosing the conversation share one undo, so a failure in `showFirstConversation`
    // fails the whole addition.
    const id = projects.undoOnFailure(() => {
      const added = projects.add(folder);
      showFirstConversation(context, added.id);
      return added.id;
    });
    return { ...changed(), existed, projectId: id };
  });
  serve(channels, members.switchProject, [text]).with((projectId) => {
    if (!projects.find(projectId)) return NOT_FOUND;
    const listed = sessions.listForProject(projectId);
    // A workspace without conversations gives null, and the switch below then leaves none active.
    // Unlike `addProject`, this creates no first one.
    const first = listed[0]?.id ?? null;
    projects.undoOnFailure(() => {
      projects.switchTo(projectId);
      sessions.switchTo(first);
    });
    // Stands outside the undo, because the switch is complete whether or not a runner can be
    // prepared.
    if (first) prepareRunner(context, first);
    return { ...changed(), sessions: listed };
  });
  serve(channels, members.renameProject, [text, text]).with((projectId, name) =>
    projects.rename(projectId, name.trim()) ? changed() : { ok: false, error: "INVALID" },
  );
  serve(channels, members.findProjectFolder, [text]).with(async (projectId) => {
    if (!projects.find(projectId)) return NOT_FOUND;
    const folder = (await shell.dialogs.open({ files: false, folders: true }))?.[0];
    if (!folder) return { ok: false, canceled: true };
    // Asked after the dialog, because work can begin while the dialog is open. Nothing is awaited
    // between this check and `relocate`, so keep the two together.
    if (isProjectBusy(context, projectId)) return { ok: false, error: "WORKSPACE_BUSY" };
    const answer = projects.relocate(projectId, folder);
    if (answer !== "OK") return { ok: false, error: answer };
    // Sessions end only once the new folder is accepted. A refusal returns above and leaves them
    // running.
    for (const { id } of sessions.listForProject(projectId)) engine.pool.terminateSession(id);
    return changed();
  });
  serve(channels, members.reorderProjects, [z.array(z.string())]).with((projectIds) =>
    refuseOnFailure("PROJECT_ORDER_NOT_SAVED", () => {
      projects.reorder(projectIds);
      return changed();
    }),
  );
  serve(channels, members.openProject, [text]).with(async (projectId) => {
    const project = projects.find(projectId);
    if (!project) return NOT_FOUND;
    try {
      await shell.system.openPath(project.path);
      return { ok: true };
    } catch (error) {
      return { ok: false, error: errorMessage(error) };
    }
  });
  serve(channels, members.removeProject, [text]).with((projectId) => {
    if (!projects.find(projectId)) return NOT_FOUND;
    removeWorkspace(context, projectId);
    return changed();
  });
  registerVersionChannels(context);
}

/** Takes a workspace off the list, with its conversations and whatever runs in them. Its folder stays. */
export function removeWorkspace(context: WorkspaceChannelContext, projectId: string): void {
  const { projects, sessions, engine, turns, fileChanges } = context;
  // The purge hands back the ids of the conversations it took away. They are kept here because the
  // cleanup below needs them.
  const removed = projects.undoOnFailure(() => {
    projects.remove(projectId);
    return sessions.purgeProject(projectId);
  });
  // Ending sessions and forgetting turns is not covered by the undo, so it waits until the removal
  // has succeeded.
  for (const id of removed) {
    engine.pool.terminateSession(id);
    turns.forgetConversation(id);
    fileChanges.clearDiffsForSession(id);
  }

  const { activeProjectId } = projects;
  // Nothing is left to do when no workspace is active, or when the active conversation already
  // belongs to the active one. That is so when B is removed while a conversation of A is open in
  // A. A conversation that is no longer found matches no workspace, so the code goes on to choose
  // another.
  if (!activeProjectId || sessions.findById(sessions.activeSessionId)?.projectId === activeProjectId) return;
  try {
    showFirstConversation(context, activeProjectId);
  } catch (error) {
    // The removal stands. No conversation is on show until the user opens one.
    log.warn("no conversation shown after a workspace was removed: %s", errorMessage(error));
  }
}

/** A workspace without a conversation gets its first one. */
function showFirstConversation({ sessions }: ChannelContext, projectId: string): void {
  // Takes the first in the order of `listForProject`, the same choice that `switchProject` makes.
  const first = sessions.listForProject(projectId)[0];
  if (first) sessions.switchTo(first.id);
  else sessions.create(projectId);
}

/** So that the first message starts sooner. Starts no engine, and nobody waits for it. */
function prepareRunner({ engine }: ChannelContext, sessionId: string): void {
  // The promise is dropped here, so without this `catch` a failure would become an unhandled
  // rejection.
  engine
    .ensureSessionRunner(sessionId)
    .catch((error) => log.warn("runner of %s not prepared: %s", sessionId, errorMessage(error)));
}
