/*
 * Starts the control server once the application works and announces it in files through which
 * other programs find it. The server exists only after that step, so announcing and the idle check
 * both allow for its absence. In a run without a window a timer ends the process when no work is
 * left.
 */
import path from "node:path";
import { CONTROL_FILE_NAME } from "../../../shared/control/index.ts";
import { userDataPath } from "../../config/index.ts";
import {
  announce,
  type ControlServer,
  createAgentRuntimeControlServer,
  discoveryPath,
} from "../../control/index.ts";
import { directConnectionOf } from "../../models/index.ts";
import type { Application } from "../application.ts";
import type { CheckpointsArea } from "./checkpoints/index.ts";
import type { EngineArea } from "./engine.ts";
import type { ModelsArea } from "./models.ts";
import type { ProjectsArea } from "./projects.ts";
import type { SessionsArea } from "./sessions.ts";
import type { TasksArea } from "./tasks.ts";
import type { TurnsArea } from "./turns.ts";

/** Long enough for the runner to find the server, and for a script's next run to find the engine warm. */
const LINGER_MS = 3_000;
/**
 * The quiet time is checked at this interval, so the process ends up to about 250 ms after the
 * 3,000 are over.
 */
const LOOK_MS = 250;

type Needs = Application &
  EngineArea &
  ProjectsArea &
  SessionsArea &
  ModelsArea &
  TurnsArea &
  TasksArea &
  CheckpointsArea;

export function wireControl(app: Needs): void {
  const { lifeCycle, turns } = app;
  let server: ControlServer | undefined;
  // Does nothing before the server exists. What announce returns is kept as the step that runs at
  // the stop.
  const announceIn = (file: string) => server && lifeCycle.onStop("discovery file", announce(file, server));

  lifeCycle.when("working", "control server", async () => {
    server = await createAgentRuntimeControlServer({
      ...app,
      hasWindow: () => app.getWindow() !== null,
      refuseWorkspace: (folder) => app.engine.pool.refuseWorkspace(folder),
      configuredModel: () => directConnectionOf(app.models.resolveTovixEnv()).model,
      listModels: () => app.models.router.listModelSelectionPublic().models,
      // The task lookup knows only the conversation's current turn. Without the comparison, an
      // older turn would be given the run of the current one, so it gets "" instead.
      taskRunIdOf: (sessionId, turnId) =>
        (turns.facts(sessionId).turnId === turnId && app.tasks.taskOfTurn(sessionId).taskRun?.id) || "",
    });
    // Registered before the discovery files, and so stopped after they have been dealt with.
    lifeCycle.onStop("control server", server.stop);
    announceIn(path.join(userDataPath(), CONTROL_FILE_NAME));
  });
  // Without a window the process may end at any moment, so programs that look for the desktop must not find it.
  lifeCycle.when("windowOpen", "discovery file", () => announceIn(discoveryPath()));

  const isAtWork = () => Boolean(server?.unattendedRuns()) || turns.busyConversations().some(turns.isAtWork);
  if (app.isWindowless()) lifeCycle.when("working", "end of the runs", () => quitWhenIdle(app, isAtWork));
}

function quitWhenIdle({ isWindowless, quit }: Application, isAtWork: () => boolean): void {
  let idleSince = performance.now();
  const timer = setInterval(() => {
    // Work seen at 10,000 ms restarts the count: a look at 12,750 still waits, one at 13,000 goes
    // on to quit. If a window has opened meanwhile, the timer ends for good and the application
    // stays.
    if (isAtWork()) idleSince = performance.now();
    if (isWindowless() && performance.now() - idleSince < LINGER_MS) return;
    clearInterval(timer);
    if (isWindowless()) quit();
  }, LOOK_MS);
}
