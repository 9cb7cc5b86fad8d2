/*
 * Builds the checkpoint store and service on the sessions' database and offers creation in two
 * ways: through the registered runtime channels and as the function the area returns. Both go
 * through the same context and service.
 */
import { type ChannelContext, registerAgentRuntimeChannels } from "../../../channels/index.ts";
import type { ControlContext } from "../../../control/index.ts";
import { RuntimeCheckpointStore } from "../../../store/index.ts";
import type { HooksArea } from "../hooks.ts";
import type { TasksArea } from "../tasks.ts";
import type { TurnsArea } from "../turns.ts";
import { createRuntimeCheckpointForSession } from "./creation.ts";
import { type CheckpointContext, createCheckpointService } from "./service.ts";

export type CheckpointsArea = Pick<ControlContext, "createRuntimeCheckpointForSession">;

export function wireCheckpoints(app: ChannelContext & HooksArea & TasksArea & TurnsArea): CheckpointsArea {
  const { db } = app.sessions.stores();
  const store = new RuntimeCheckpointStore(db);
  const context: CheckpointContext = {
    ...app,
    store,
    graphs: app.agentTaskGraphStore,
    getDiffsForTurn: (...turn) => app.fileChanges.getDiffsForTurn(...turn),
  };
  // Keep this the only instance: the service remembers in memory which conversations it took back
  // in the engine, and a second one would refuse to undo a restore made by the first.
  const service = createCheckpointService(context);
  const area: CheckpointsArea = {
    createRuntimeCheckpointForSession: (sessionId, request) =>
      createRuntimeCheckpointForSession(context, service, sessionId, request),
  };
  registerAgentRuntimeChannels({
    ...app,
    ...area,
    runtimeCheckpointStore: store,
    runtimeCheckpointService: service,
  });
  return area;
}
