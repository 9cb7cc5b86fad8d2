import { errorMessage, getLogger } from "../../base/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import { jobToTellOf, type TurnCore } from "../model/index.ts";
import type { StartingTurn } from "./starting-turn.ts";

const log = getLogger("turn-orchestrator");

/** The user saves or restores a version of the conversation's workspace: its messages wait in the queue. */
export function isWorkspaceVersionBusy({ services }: TurnCore, session: SessionRecord): boolean {
  const folder = services.projectManager.find(session.projectId)?.path;
  return folder ? services.workspace.versions.holdsTurnsBack(folder) : false;
}

/**
 * Saves what the workspace holds before the turn changes it. The start does not wait for that, nor for the version of
 * the turn before: the engine's first change does.
 */
export function keepWorkspaceAsItIs(turn: StartingTurn): void {
  const { core, session, project, state, turnId, generation, options } = turn;
  if (!project?.path) return;
  const { workspace } = core.services;
  workspace.versions
    .captureBaseline(project.path, (file) => workspace.isLeftByTurn(file))
    .then(
      (baseline) => {
        if (state.turnGeneration === generation) state.workspaceVersionBaseline = baseline;
      },
      // The user hears of it when a command is about to change files.
      (error) => log.warn("the workspace has no version from before the turn: %s", errorMessage(error)),
    );
  const jobId = jobToTellOf(options);
  // Before the turn goes on with what the job has written.
  if (jobId) void workspace.takeJobChanges(session.id, turnId, [jobId]);
}
