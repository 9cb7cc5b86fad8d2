import { errorMessage, getLogger } from "../../base/index.ts";
import {
  type ChannelContext,
  registerScheduledTaskHandlers,
  type ScheduleDrafts,
} from "../../channels/index.ts";
import { scheduledTasksDbPath, scheduledTasksPath } from "../../config/index.ts";
import { resolveCurrentPrincipal } from "../../identity/index.ts";
import { askModel } from "../../models/index.ts";
import {
  looksLikeScheduledTaskIntent,
  parseDraftSmart,
  ScheduledTaskManager,
} from "../../schedules/index.ts";
import { ScheduledTaskStore } from "../../store/index.ts";
import type { ScheduleServices, Turns } from "../../turn/index.ts";
import type { Application } from "../application.ts";
import type { ModelsArea } from "./models.ts";
import type { ProjectsArea } from "./projects.ts";
import type { ServiceArea } from "./service.ts";
import type { SessionsArea } from "./sessions.ts";

export interface SchedulesArea {
  /** Null when its database could not be opened: the application then runs without it. */
  readonly scheduler: ScheduledTaskManager | null;
  readonly schedules: ScheduleServices;
  readonly scheduleDrafts: ScheduleDrafts;
  connectSchedules(turns: Turns): void;
}

const nothing = () => undefined;
const NO_SCHEDULER: ScheduleServices = {
  canStartRun: () => "unknown",
  markRunStarted: nothing,
  completeRunById: nothing,
  completeQueuedRun: nothing,
};

/** Comes before the turns, and so stops after them: their last ends are still recorded. */
export function wireSchedules(
  app: Application & ProjectsArea & SessionsArea & ServiceArea & ModelsArea,
): SchedulesArea {
  const { lifeCycle, sessions, projects, models } = app;
  let standing: Turns | undefined;
  const turns = () => {
    if (!standing) throw new Error("The scheduler asked for the turns before they were wired.");
    return standing;
  };
  const store = openStore();
  const resolvePrincipal = () => resolveCurrentPrincipal(app.identity);
  const scheduler =
    store && new ScheduledTaskManager(store, { sessions, projects, turns, resolvePrincipal, now: Date.now });
  lifeCycle.onStop("scheduled tasks", () => store?.close());

  const scheduleDrafts: ScheduleDrafts = {
    looksLikeScheduledTaskIntent: (...message) =>
      scheduler !== null && looksLikeScheduledTaskIntent(...message),
    parseDraftSmart: (request) =>
      parseDraftSmart(
        {
          now: Date.now,
          async askModel(sessionId, question) {
            await models.openKeys();
            return askModel(models.environmentOf(sessionId), question);
          },
        },
        request,
      ),
  };
  return {
    scheduler,
    schedules: scheduler?.forTurns ?? NO_SCHEDULER,
    scheduleDrafts,
    connectSchedules(built) {
      standing = built;
    },
  };
}

/** Comes after the turns, which it sends its runs to. */
export function wireScheduledRuns(app: Application & ChannelContext & ServiceArea & SchedulesArea): void {
  const { shell, lifeCycle, scheduler } = app;
  app.connectSchedules(app.turns);
  registerScheduledTaskHandlers(app);
  if (!scheduler) return;
  app.service.onPrincipalChange(() => scheduler.handlePrincipalChange());
  lifeCycle.when("wired", "earlier scheduled tasks", () => scheduler.importLegacy(scheduledTasksPath()));
  lifeCycle.when("windowOpen", "schedules", () => scheduler.start());
  lifeCycle.onStop("schedules", () => scheduler.stop());
  lifeCycle.onStop(
    "schedules after sleep",
    shell.power.onResume(() => scheduler.tick()),
  );
}

function openStore(): ScheduledTaskStore | null {
  try {
    return new ScheduledTaskStore(scheduledTasksDbPath());
  } catch (error) {
    getLogger("scheduled-tasks").error("no schedule runs until the next start: %s", errorMessage(error));
    return null;
  }
}
