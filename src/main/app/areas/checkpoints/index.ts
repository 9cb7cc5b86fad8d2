import { type ChannelContext, registerAgentRuntimeChannels } from "../../../channels/index.ts";
import { tasks } from "../../../pending/tasks.ts";
import { AgentTaskGraphStore, RuntimeCheckpointStore } from "../../../store/index.ts";
import type { HooksArea } from "../hooks.ts";
import type { TurnsArea } from "../turns.ts";
import { createRuntimeCheckpointForSession } from "./creation.ts";
import { type CheckpointContext, createCheckpointService } from "./service.ts";

export function wireCheckpoints(app: ChannelContext & HooksArea & TurnsArea): void {
  const { db } = app.sessions.stores();
  const store = new RuntimeCheckpointStore(db);
  const graphs = new AgentTaskGraphStore(db);
  const context: CheckpointContext = {
    ...app,
    store,
    graphs,
    tasks,
    getDiffsForTurn: (...turn) => app.fileChanges.getDiffsForTurn(...turn),
  };
  const service = createCheckpointService(context);
  registerAgentRuntimeChannels({
    ...app,
    agentTaskGraphStore: graphs,
    runtimeCheckpointStore: store,
    runtimeCheckpointService: service,
    createRuntimeCheckpointForSession: (sessionId, request) =>
      createRuntimeCheckpointForSession(context, service, sessionId, request),
  });
}
