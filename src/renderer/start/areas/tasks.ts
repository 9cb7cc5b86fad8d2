/*
 * Connects the ends of turns with task marks and alerts, and sets up the plan strip, scheduled
 * tasks, running jobs and task centre. They share runtimeStore and one set of alerts.
 */
import { store } from "../../base/index.ts";
import { focusSession } from "../../conversation/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import {
  createCompletionAlerts,
  createTaskEnds,
  initLiveTaskStrip,
  initRunningJobs,
  initScheduledTasks,
  initTaskCenter,
  keepFailureMarks,
  knowsPrivate,
  scheduledRequestOf,
  watchDueRuns,
} from "../../tasks/index.ts";
import type { Page } from "../page.ts";

export function wireTasks(page: Page): void {
  const openSession = (sessionId: string) => void focusSession(sessionId);
  const alerts = createCompletionAlerts(openSession);
  runtimeStore.onTurnEnd(
    createTaskEnds((task) => {
      // The end is marked before the alert goes out.
      runtimeStore.markTaskEnd(task.sessionId, task.ok);
      alerts.alertTaskDone(task);
    }),
  );

  keepFailureMarks(runtimeStore);
  watchDueRuns(runtimeStore, scheduledRequestOf, alerts.alertTaskDue, alerts.takeBackDue, knowsPrivate);

  const renderLiveTaskStrip = initLiveTaskStrip();
  const showActivePlan = () =>
    renderLiveTaskStrip(
      runtimeStore.peekRuntimeSession(store.get("activeSessionId") ?? "")?.liveTurn ?? null,
    );
  // wireSettings reads page.tasks once, when it is called, so this must be set before then for the
  // settings to receive the alerts.
  page.tasks = { alerts, renderLiveTaskStrip };
  store.on("activeSessionId", showActivePlan);

  initScheduledTasks({
    readComposer: () => page.composer?.readText() ?? "",
    clearComposer: () => page.composer?.clearText(),
    openAccountSettings: () => page.settings?.openSettingsPage("account"),
  });

  // The two need each other. The arrow function reads renderTaskCenter only when it runs, which
  // must not be before the next line has set it.
  const jobs = initRunningJobs(() => renderTaskCenter());
  const renderTaskCenter = initTaskCenter(runtimeStore, jobs, openSession);
  page.afterLanguageChange.push(
    { name: "plan", run: showActivePlan },
    { name: "running jobs", run: jobs.render },
    { name: "task centre", run: renderTaskCenter },
  );
}
