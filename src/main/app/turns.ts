/*
 * Builds the engine host, the turn orchestrator, the runtime event bus and the tracker of file
 * changes, and ties them together. The engine binds its runners through the orchestrator and the
 * orchestrator works with the engine's pool, so one side has to be reached through functions that
 * look it up only when called. Snapshots and diffs go from the orchestrator to the tracker, which
 * pushes changes to the page. Runtime events go through the bus to the page and into the session
 * store. The pool is prepared last, when both sides exist.
 */
import { MEDIA_PREVIEW_LABELS } from "../../shared/turn/index.ts";
import { isArchiveFilePath, resolveLiveFilePath } from "../files/index.ts";
import { capabilities } from "../pending/capabilities.ts";
import { characterWorlds } from "../pending/character-worlds.ts";
import { context } from "../pending/context.ts";
import { documents, runPreflight } from "../pending/documents.ts";
import { engineNeighbours } from "../pending/engine-neighbours.ts";
import { evidence } from "../pending/evidence.ts";
import { hooks } from "../pending/hooks.ts";
import { longTasks } from "../pending/long-tasks.ts";
import { models } from "../pending/models.ts";
import { externalCommands } from "../pending/phone.ts";
import { runtimePacks } from "../pending/runtime-packs.ts";
import { schedules } from "../pending/schedules.ts";
import { skills } from "../pending/skills.ts";
import { support } from "../pending/support.ts";
import { tasks } from "../pending/tasks.ts";
import { usage } from "../pending/usage.ts";
import { workspace } from "../pending/workspace.ts";
import { getLocale } from "../preferences/index.ts";
import type { ProjectManager } from "../projects/index.ts";
import { buildDocumentFailureContext, buildVisionFailureContext } from "../runtime/prompt/index.ts";
import { createEngineHost, type EngineHost, mergeDisplayFileMetadata } from "../runtime/provision/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import { createTurnOrchestrator, RuntimeEventBus, type TurnOrchestrator, turnParts } from "../turn/index.ts";
import { TurnFileChanges } from "../workspace/index.ts";
import type { Application } from "./application.ts";
import { askAboutWorkspace } from "./ask-about-workspace.ts";
import { readEventContext } from "./context/event-context.ts";
import { modelSetupHint } from "./model-setup-hint.ts";

export interface Turns {
  engine: EngineHost;
  fileChanges: TurnFileChanges;
  orchestrator: TurnOrchestrator;
}

/** Puts the engine and the turns together. Messages that waited for the last end of the application still wait. */
export function createTurns(app: Application, projects: ProjectManager, sessions: SessionManager): Turns {
  const fileChanges = new TurnFileChanges({
    // Goes from the session to its project and to that project's path. When the project lookup
    // finds nothing, the tracker gets null instead of an error.
    workspaceFolder: (id) => projects.find(sessions.findById(id)?.projectId)?.path ?? null,
    push: (change) => app.shell.channels.push("assistant:file-diff", change),
  });
  const engine = createEngineHost({
    sessions,
    projects,
    // The constant `orchestrator` is set further down, so it may be read only when a runner is
    // bound. Passing its method directly, or binding a runner while the host is still being made,
    // would throw a ReferenceError.
    bindRunner: (runner) => orchestrator.bindRunner(runner),
    neighbours: {
      ...engineNeighbours,
      getActiveModelConnectionStatus: (env) => {
        const status = engineNeighbours.getActiveModelConnectionStatus(env);
        // The hint is spread in last and so replaces whatever detail a failed status had; a good
        // status passes unchanged.
        return status.ok ? status : { ...status, detail: modelSetupHint() ?? undefined };
      },
      prompt: { ...engineNeighbours.prompt, resolveLiveFilePath, isArchiveFilePath },
      askAboutWorkspace: (review) => askAboutWorkspace(app.shell.dialogs, review),
    },
  });
  // The type is written out because the initializer refers to the constant itself, through the
  // event bus, and TypeScript cannot infer a type from such a circle.
  const orchestrator: TurnOrchestrator = createTurnOrchestrator(
    {
      sessionManager: sessions,
      projectManager: projects,
      runnerPool: engine.pool,
      eventBus: createEventBus(app, sessions, () => orchestrator),
      // Looks up the locale at each call, so a changed language takes effect without a new
      // orchestrator.
      mediaPreviewLabels: () => MEDIA_PREVIEW_LABELS[getLocale()],
      engine: {
        ...engine,
        runVisionPreflight: runPreflight,
        runDocumentPreflight: runPreflight,
        buildVisionFailureContext,
        buildDocumentFailureContext,
      },
      attachments: { mergeDisplayFileMetadata },
      models,
      tasks,
      evidence,
      context,
      capabilities,
      runtimePacks,
      documents,
      skills,
      workspace: {
        ...workspace,
        // These three follow the spread and so win over members of the same name in `workspace`.
        // The arrows keep `this` bound to the tracker.
        captureBeforeSnapshot: (...call) => fileChanges.captureBeforeSnapshot(...call),
        emitDiffForTool: (...call) => fileChanges.emitDiffForTool(...call),
        getDiffsForTurn: (...turn) => fileChanges.getDiffsForTurn(...turn),
      },
      hooks,
      schedules,
      longTasks,
      characterWorlds,
      externalCommands,
      usage,
      support,
    },
    turnParts,
  );
  // Must stay below the orchestrator's creation: a runner bound during preparation calls back into
  // it.
  engine.pool.prepare();
  return { engine, orchestrator, fileChanges };
}

function createEventBus(
  app: Application,
  sessions: SessionManager,
  getTurns: () => TurnOrchestrator,
): RuntimeEventBus {
  // Takes a getter for the orchestrator because the bus is itself one of the arguments from which
  // the orchestrator is made.
  return new RuntimeEventBus({
    // Asked anew each time, since the window may be opened or closed while the bus lives on.
    hasWindow: () => app.window !== null,
    push: (batch) => app.shell.channels.push("assistant:runtime-events", batch),
    persistEvents: (sessionId, batch) => sessions.appendRuntimeEvents(sessionId, batch),
    loadLastSeq: (sessionId) => sessions.getLastRuntimeEventSeq(sessionId),
    getEventContext: (sessionId) =>
      readEventContext({ sessions, getState: (id) => getTurns()._state(id) }, sessionId),
  });
}
