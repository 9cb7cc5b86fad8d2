import { assistantMembers } from "../../../shared/channels/index.ts";
import { MEDIA_PREVIEW_LABELS } from "../../../shared/turn/index.ts";
import { LoopRounds } from "../../base/index.ts";
import { publish, registerSendChannels, registerTurnControlChannels } from "../../channels/index.ts";
import { characterWorlds } from "../../pending/character-worlds.ts";
import { context } from "../../pending/context.ts";
import { documents, runPreflight } from "../../pending/documents.ts";
import { evidence } from "../../pending/evidence.ts";
import { longTasks } from "../../pending/long-tasks.ts";
import { externalCommands } from "../../pending/phone.ts";
import { runtimePacks } from "../../pending/runtime-packs.ts";
import { scheduleDrafts, schedules } from "../../pending/schedules.ts";
import { support } from "../../pending/support.ts";
import { tasks } from "../../pending/tasks.ts";
import { usage } from "../../pending/usage.ts";
import { router } from "../../pending/web-systems.ts";
import { workspace } from "../../pending/workspace.ts";
import { workspaceIndex } from "../../pending/workspace-index.ts";
import { getLocale } from "../../preferences/index.ts";
import {
  buildDocumentFailureContext,
  buildVisionFailureContext,
  mergeDisplayFileMetadata,
} from "../../runtime/index.ts";
import { createTurns, RuntimeEventBus, type Turns } from "../../turn/index.ts";
import { TurnFileChanges } from "../../workspace/index.ts";
import type { Application } from "../application.ts";
import { readEventContext } from "../event-context.ts";
import type { CapabilitiesArea } from "./capabilities.ts";
import type { EngineArea } from "./engine.ts";
import type { HooksArea } from "./hooks.ts";
import type { ModelsArea } from "./models.ts";
import type { ProjectsArea } from "./projects.ts";
import type { SessionsArea } from "./sessions.ts";
import type { SkillsArea } from "./skills.ts";

export interface TurnsArea {
  readonly turns: Turns;
  /** Whoever only watches turns adds an observer here. */
  readonly eventBus: RuntimeEventBus;
  readonly fileChanges: TurnFileChanges;
}

type Needs = Application &
  SkillsArea &
  CapabilitiesArea &
  HooksArea &
  ModelsArea &
  ProjectsArea &
  SessionsArea &
  EngineArea;

export function wireTurns(app: Needs): TurnsArea {
  const { shell, lifeCycle, projects, sessions, engine } = app;
  const fileChanges = new TurnFileChanges({
    workspaceFolder: (id) => projects.find(sessions.findById(id)?.projectId)?.path ?? null,
    push: (change) => publish(shell.channels, assistantMembers.onFileDiff, change),
  });
  // Putting waiting messages back makes events already, before `createTurns` has answered.
  let standing: Turns | undefined;
  const eventBus = createEventBus(app, () => standing);
  app.connectHooks(eventBus);
  const turns = createTurns({
    sessionManager: sessions,
    projectManager: projects,
    runnerPool: engine.pool,
    eventBus,
    loopRounds: new LoopRounds(),
    mediaPreviewLabels: () => MEDIA_PREVIEW_LABELS[getLocale()],
    engine: {
      ...engine,
      runVisionPreflight: runPreflight,
      runDocumentPreflight: runPreflight,
      buildVisionFailureContext,
      buildDocumentFailureContext,
    },
    attachments: { mergeDisplayFileMetadata },
    models: app.models,
    tasks,
    evidence,
    context,
    capabilities: app.capabilities,
    workspaceIndex,
    runtimePacks,
    documents,
    skills: app.skills.services,
    workspace: {
      ...workspace,
      captureBeforeSnapshot: (...call) => fileChanges.captureBeforeSnapshot(...call),
      emitDiffForTool: (...call) => fileChanges.emitDiffForTool(...call),
      getDiffsForTurn: (...turn) => fileChanges.getDiffsForTurn(...turn),
    },
    hooks: app.hooks,
    schedules,
    longTasks,
    characterWorlds,
    externalCommands,
    usage,
    support,
  });
  standing = turns;
  app.followRunners((runner) => turns.bindRunner(runner));

  registerSendChannels({ ...app, turns, router, scheduleDrafts });
  registerTurnControlChannels({ ...app, turns });
  lifeCycle.when("windowOpen", "waiting messages", () => turns.startRecoveredTurns());
  lifeCycle.onStop("turns", () => turns.close());
  return { turns, eventBus, fileChanges };
}

function createEventBus({ shell, sessions, getWindow }: Needs, getTurns: () => Turns | undefined) {
  const sources = { sessions, tasks, factsOfTurn: (sessionId: string) => getTurns()?.facts(sessionId) };
  return new RuntimeEventBus({
    hasWindow: () => getWindow() !== null,
    push: (batch) => publish(shell.channels, assistantMembers.onRuntimeEvents, batch),
    persistEvents: (sessionId, batch) =>
      sessions.stores().db.writeOrKeep(() => sessions.appendRuntimeEvents(sessionId, batch)),
    inOneTransaction: (write) => sessions.stores().db.transaction(write)(),
    loadLastSeq: (sessionId) => sessions.getLastRuntimeEventSeq(sessionId),
    getEventContext: (sessionId) => readEventContext(sources, sessionId),
  });
}
