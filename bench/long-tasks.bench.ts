/*
 * Measures the processor time that the main process uses while it is left alone beside many
 * finished jobs and scheduled tasks. The jobs are written straight into the database before the
 * application gets the folders. The tasks are made through the running application, since they
 * need its active session and project. Only after the engine has come to rest does the idle
 * stretch begin, so the setup is not counted.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { jobFiles, jobsDirBeside } from "../src/main/process-jobs/index.ts";
import { fenceOf, LongTaskStore } from "../src/main/store/index.ts";
import { makeFolders, type RunningApplication } from "../test/bench/application.ts";
import { type Figure, rounded } from "./figures.ts";
import { costOf } from "./process-figures.ts";
import { untilEngineRests, withWorkbench } from "./workbench.ts";

const JOBS = 5000;
const TASKS = 200;
/** The supervisor's upkeep comes once a minute. */
const IDLE_MS = 62_000;

/** Each with all its files and a wake that was delivered: the most that the supervisor has to look past. */
function addFinishedJobs(dbPath: string): void {
  const store = new LongTaskStore({ filePath: dbPath });
  const { jobs, wakes } = store;
  // The jobs' folder is derived from the database's path, so both must come from the same user
  // data folder.
  const jobsDir = jobsDirBeside(dbPath);
  const scope = { ownerScope: "device", sessionId: "chat", projectId: "desk", turnId: "turn" };
  const ids = Array.from({ length: JOBS }, (_, index) => `job-${index}`);
  mkdirSync(jobsDir, { recursive: true });
  for (const id of ids) for (const file of Object.values(jobFiles(jobsDir, id))) writeFileSync(file, "");
  store.atomically(() => {
    for (const id of ids) {
      jobs.createJob({
        scope,
        id,
        idempotencyKey: id,
        command: "work",
        cwd: jobsDir,
        replayPolicy: "inspect",
      });
      // Claiming comes before the end is marked, because the fence that `markTerminal` takes is
      // made from the claimed job.
      const { job } = jobs.claimLease(scope, id, { holder: "bench" });
      if (job) jobs.markTerminal(scope, id, { ...fenceOf(job), status: "succeeded" });
      wakes.enqueueWakeForJob(id);
      // Claimed and completed right after being enqueued, job by job, so that no wake is left for
      // the application to deliver.
      for (const wake of wakes.claimPendingWakes({ holder: "bench" }))
        wakes.completeWake(wake.id, fenceOf(wake));
    }
  });
  // Closed before the application starts on the same file.
  store.close();
}

/** None is due within the day, so that the scheduler only looks at them. */
async function addScheduledTasks(app: RunningApplication): Promise<void> {
  const { activeSessionId, activeProjectId } = await app.client("getFullState");
  const scope = { sessionId: activeSessionId ?? "", projectId: activeProjectId ?? "" };
  for (let index = 0; index < TASKS; index += 1) {
    const schedule = { type: "interval", every: 2, unit: "day" } as const;
    const created = await app.client("createScheduledTask", { ...scope, prompt: `Task ${index}`, schedule });
    // A refused task ends the run; otherwise the figure would stand for fewer than 200.
    if (!created.ok) throw new Error(`No task was made: ${created.error}`);
  }
}

export function run(): Promise<Figure[]> {
  const folders = makeFolders();
  addFinishedJobs(path.join(folders.userData, "long-tasks.db"));
  return withWorkbench(async (app) => {
    await addScheduledTasks(app);
    await untilEngineRests(app);
    const { processorTime } = await costOf(app.process.pid, () => pause(IDLE_MS));
    // Share of one core over the idle stretch: 310 ms of processor time in 62,000 ms is 0.5
    // percent.
    const value = (100 * processorTime) / IDLE_MS;
    return rounded(
      [
        {
          name: "idle main process with 200 tasks and 5,000 finished jobs, % of a core (goal: under 1)",
          value,
        },
      ],
      2,
    );
  }, folders);
}
