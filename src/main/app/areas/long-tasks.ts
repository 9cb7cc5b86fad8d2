import { getLogger } from "../../base/index.ts";
import { registerJobChannels } from "../../channels/index.ts";
import { longTaskDbPath } from "../../config/index.ts";
import { lookBesideJobs } from "../../files/index.ts";
import {
  createLongTaskWakeHandler,
  LongTaskSupervisor,
  migrateLegacyProcessJobs,
} from "../../long-tasks/index.ts";
import { jobsDirBeside, legacyRegistryPath } from "../../process-jobs/index.ts";
import type { Application } from "../application.ts";
import type { ProjectsArea } from "./projects.ts";
import type { SessionsArea } from "./sessions.ts";
import type { TurnsArea } from "./turns.ts";

const log = getLogger("long-task");

export function wireLongTasks(app: Application & ProjectsArea & SessionsArea & TurnsArea): void {
  const { shell, lifeCycle } = app;
  const dbPath = longTaskDbPath();
  const supervisor = new LongTaskSupervisor({
    dbPath,
    onWake: createLongTaskWakeHandler(app),
    isDeleted: (sessionId) => app.sessions.isDeleted(sessionId),
    onActiveJobs: (jobs) => {
      tellPage.running(jobs);
      lookBesideJobs(app.projects.getActive()?.path ?? "", jobs.length > 0);
    },
    onBrokenJob: (job) => tellPage.broken(job),
    // What it has half written is up for review as well.
    onStoppedJob: ({ id, sessionId, turnId }) => void app.fileChanges.takeJobChanges(sessionId, turnId, [id]),
  });
  const tellPage = registerJobChannels(shell, supervisor);

  // A step of its own: the supervisor starts whatever becomes of the import.
  lifeCycle.when("windowOpen", "earlier jobs", () => {
    const imported = migrateLegacyProcessJobs({
      legacyPath: legacyRegistryPath(jobsDirBeside(dbPath)),
      dbPath,
    });
    if (!imported.ok) log.warn("[long-task] legacy registry migration: %s", imported.error);
  });
  lifeCycle.when("windowOpen", "long tasks", () => {
    supervisor.start();
    const stopListening = shell.power.onResume(() => void supervisor.handleResume());
    lifeCycle.onStop("long tasks", () => {
      stopListening();
      supervisor.close();
      lookBesideJobs("", false);
    });
  });
}
