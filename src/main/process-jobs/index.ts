/*
 * Commands that outlive their turn, the engine and the application. This is what the tool server that starts them
 * (`mcp/process-jobs/`) and the supervisor that follows them (`long-tasks/`) share. The two never talk: they meet in
 * the long-task store and in the files that the launcher leaves.
 */

export * from "./disk-policy.ts";
export * from "./environment.ts";
export * from "./job-files.ts";
export * from "./job-logs.ts";
export * from "./job-network.ts";
export * from "./log-policy.ts";
export * from "./process-identity.ts";
export * from "./protocol-guidance.ts";
export * from "./reconcile.ts";
export * from "./secret.ts";
export * from "./served-page.ts";

export * from "./turn-scope.ts";
export {
  findJobsAtWork,
  findMakingJobs,
  findUnfinishedFiles,
  findUnreportedWork,
} from "./unreported-work.ts";
export { guardJobLogs } from "./withheld-logs.ts";
