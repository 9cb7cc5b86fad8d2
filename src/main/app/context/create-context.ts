/*
 * Puts together the record from which the page channels are served. The managers and turns come in
 * ready made, while the checkpoint store, task graphs, hook audit and file staging are created
 * here. All three stores use the sessions' own database, and the checkpoint service is built on
 * them before the record is returned. What may change later, such as the window and the agent's
 * bootstrap, is reached through functions.
 */
import type { ModelOverview } from "../../../shared/channels/index.ts";
import type {
  AgentRuntimeChannelContext,
  ApplicationChannelContext,
  ConversationChannelContext,
  FileChannelContext,
  MemoryChannelContext,
  TurnChannelContext,
  WorkspaceChannelContext,
} from "../../channels/index.ts";
import { fileStagingDir } from "../../config/index.ts";
import * as engineTexts from "../../engine-text/index.ts";
import { FileStagingManager } from "../../files/index.ts";
import type { ProjectManager } from "../../projects/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import { PublicHookAuditStore, RuntimeCheckpointStore } from "../../store/checkpoints/index.ts";
import { AgentTaskGraphStore } from "../../store/tasks/index.ts";
import type { Application } from "../application.ts";
import { resolveRuntimeIconDataUrl } from "../icon.ts";
import type { Turns } from "../turns.ts";
import { createRuntimeCheckpointForSession } from "./checkpoint-creation.ts";
import { createCheckpointService } from "./checkpoints.ts";
import { readFullState } from "./full-state.ts";

/** What the channels ask of areas that are built elsewhere, or not yet. */
export interface ChannelNeighbours
  extends Pick<ApplicationChannelContext, "policy">,
    Pick<TurnChannelContext, "router" | "scheduleDrafts">,
    Pick<MemoryChannelContext, "memory">,
    Pick<AgentRuntimeChannelContext, "publicHooks">,
    Pick<FileChannelContext, "inspectLocalMediaPath">,
    Pick<WorkspaceChannelContext, "workspaceVersionService"> {
  /**
   * May be an empty list in place of an overview, so a reader has to tell the two apart before
   * using its fields.
   */
  listPresetsPublic(): ModelOverview | [];
  getSetupHint(): string | null;
}

/**
 * Joins the needs of the seven groups, so that one record can be passed to any of their
 * registration functions. A field that a group adds must be supplied below or by the neighbours.
 */
export type ApplicationContext = ApplicationChannelContext &
  TurnChannelContext &
  ConversationChannelContext &
  MemoryChannelContext &
  AgentRuntimeChannelContext &
  FileChannelContext &
  WorkspaceChannelContext;

export interface ContextParts {
  readonly app: Application;
  readonly projects: ProjectManager;
  readonly sessions: SessionManager;
  readonly turns: Turns;
  readonly neighbours: ChannelNeighbours;
}

/** The one record that all page channels share, for as long as the application runs. */
export function createApplicationContext(parts: ContextParts): ApplicationContext {
  const { app, projects, sessions, neighbours } = parts;
  // The orchestrator goes by the name of turns from here on, since that is the field under which
  // the channels look for it.
  const { engine, fileChanges, orchestrator: turns } = parts.turns;
  const { eventBus, hooks, skills, workspace } = turns.services;
  // The same connection serves the checkpoints and the task graphs. A restore runs its work in a
  // transaction on it, so changes to both are kept or undone together.
  const { db } = sessions.stores();
  const managers = { projects, sessions, engine, turns };
  const store = new RuntimeCheckpointStore(db);
  const graphs = new AgentTaskGraphStore(db);
  const { getDiffsForTurn } = workspace;
  // One set of parts for both directions: the service restores and forks with it, and the function
  // that creates a checkpoint reads from it.
  const checkpoints = { ...managers, store, graphs, eventBus, hooks, getDiffsForTurn };
  const service = createCheckpointService(checkpoints);
  // Later entries win. A neighbour with a field named like a manager would replace it, while the
  // fields written out after the neighbours can't be replaced by them.
  return {
    ...managers,
    ...neighbours,
    shell: app.shell,
    // Asked for on each use, because the window at that time may not be the one that existed when
    // the record was made.
    getWindow: () => app.window,
    getIconUrl: resolveRuntimeIconDataUrl,
    // Reads the bootstrap anew for each full state, so its result reaches the page even if it came
    // after this record was built.
    getFullState: () =>
      readFullState({ ...managers, ...neighbours, getAgentBootstrap: () => app.agentBootstrap }),
    staging: new FileStagingManager(fileStagingDir()),
    fileChanges,
    hooks,
    skills,
    engineTexts,
    agentTaskGraphStore: graphs,
    runtimeCheckpointStore: store,
    runtimeCheckpointService: service,
    createRuntimeCheckpointForSession: (sessionId, request) =>
      createRuntimeCheckpointForSession(checkpoints, service, sessionId, request),
    publicHookAuditStore: new PublicHookAuditStore(db),
  };
}
