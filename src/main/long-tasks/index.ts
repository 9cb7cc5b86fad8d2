/* The main process's side of background jobs: it follows them to their end, and then wakes their conversation. */

export { migrateLegacyProcessJobs } from "./legacy-migration.ts";
export { LongTaskSupervisor } from "./supervisor.ts";
export { createLongTaskWakeHandler } from "./wake-up.ts";
