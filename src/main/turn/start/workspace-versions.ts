import { withinTime } from "../../../shared/time-limit/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import type { TurnCore } from "../model/index.ts";
import { mustBeCurrent, type StartingTurn } from "./starting-turn.ts";

/** An automatic save may be waiting for git to be installed. */
const AUTOMATIC_SAVE_WAIT_MS = 3000;

const log = getLogger("turn-orchestrator");

/** The user saves or restores a version of the conversation's workspace: its messages wait in the queue. */
export function isWorkspaceVersionBusy({ services }: TurnCore, session: SessionRecord): boolean {
  const folder = services.projectManager.find(session.projectId)?.path;
  return folder ? services.workspace.versions.holdsTurnsBack(folder) : false;
}

/**
 * Notes what the workspace looks like, so that a version can be saved of what the turn changes. The turn waits for
 * the version of the turn before it, but not for this comparison: that is done long before a model writes a file,
 * and one that comes too late only means that no version is saved by itself.
 */
export async function captureWorkspaceBaseline(turn: StartingTurn): Promise<void> {
  const { core, project, state, generation } = turn;
  if (!project?.path) return;
  const { versions } = core.services.workspace;
  await withinTime(versions.whenUnchanging(project.path), AUTOMATIC_SAVE_WAIT_MS, () => undefined);
  mustBeCurrent(turn);
  versions.captureBaseline(project.path).then(
    (baseline) => {
      if (state.turnGeneration === generation) state.workspaceVersionBaseline = baseline;
    },
    (error) => log.warn("workspace version baseline failed: %s", errorMessage(error)),
  );
}
