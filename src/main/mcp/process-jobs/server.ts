/*
 * Assembles the tool server for background jobs. One job backend is chosen when the server is
 * created, and the five tools pass their calls to it. The database-backed runtime is taken if its
 * settings are complete, else the file registry, whose folder is looked for in several places.
 * Environment variables are read at creation, so later changes to them do not reach a server that
 * exists.
 */
import { tmpdir } from "node:os";
import path from "node:path";
import type { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { longTaskDbPath } from "../../config/index.ts";
import { jobsDirBeside } from "../../process-jobs/index.ts";
import { createToolServer } from "../serve-tools.ts";
import { DurableProcessJobRuntime, type DurableSettings } from "./durable/runtime.ts";
import {
  LIST_FIELDS,
  LOGS_FIELDS,
  type ProcessJobs,
  START_FIELDS,
  STATUS_FIELDS,
  STOP_FIELDS,
} from "./inputs.ts";
import { LegacyProcessJobs } from "./legacy/legacy-jobs.ts";

export interface ProcessJobsOptions {
  /** Stands in for the two variables of the environment. */
  readonly durable?: DurableSettings;
  /**
   * Matters for the file registry alone; with durable settings it is not read.
   */
  readonly registryDir?: string;
}

/**
 * The healthcheck is turned into JSON twice on purpose: the tool takes it as a string inside the
 * arguments, and the example shows the escaped quotes that this needs.
 */
const START_EXAMPLE = JSON.stringify({
  command: "npm run dev",
  cwd: "/path/to/project",
  waitForHealthMs: 15_000,
  healthcheck: JSON.stringify({ type: "http", url: "http://127.0.0.1:3000" }),
});

export function createProcessJobsMcpServer(options: ProcessJobsOptions = {}): McpServer {
  // Shared by all tools below, so a job started through one is looked up by the others in the same
  // place. The methods are bound because the server calls each as `tool.handler(...)`, where
  // `this` would be the tool and not the backend.
  const jobs = createProcessJobDispatch(options);
  return createToolServer("tovix-process-jobs", [
    {
      name: "job_start",
      description: `Start a long-running local process as a Tovix-managed background job. Returns job id, pid, log paths, and optional health status; use for servers/watchers instead of ad-hoc shell detaching. With an http or tcp healthcheck, otherDevices in the answer says whether the user's phone and others in their network reach the server, and how they could. Example call: ${START_EXAMPLE} (healthcheck is a JSON string)`,
      inputSchema: START_FIELDS,
      annotations: { destructiveHint: true, openWorldHint: true },
      handler: jobs.start.bind(jobs),
    },
    {
      name: "job_status",
      description:
        "Check a Tovix-managed background job by id, including process liveness, log sizes, and health.",
      inputSchema: STATUS_FIELDS,
      annotations: { readOnlyHint: true },
      handler: jobs.status.bind(jobs),
    },
    {
      name: "job_logs",
      description:
        "Read stdout/stderr logs for a Tovix-managed background job. Supports tail reads or explicit offsets.",
      inputSchema: LOGS_FIELDS,
      annotations: { readOnlyHint: true },
      handler: jobs.logs.bind(jobs),
    },
    {
      name: "job_stop",
      description:
        "Stop a Tovix-managed background job by pid, using SIGTERM then SIGKILL unless force is false.",
      inputSchema: STOP_FIELDS,
      annotations: { destructiveHint: true },
      handler: jobs.stop.bind(jobs),
    },
    {
      name: "job_list",
      description:
        "List recent Tovix-managed background jobs, and those that run in this workspace for other conversations.",
      inputSchema: LIST_FIELDS,
      annotations: { readOnlyHint: true },
      handler: jobs.list.bind(jobs),
    },
  ]);
}

/** The registry of earlier versions serves only where the engine was given no database or no secret. */
function createProcessJobDispatch({ durable, registryDir }: ProcessJobsOptions): ProcessJobs {
  // An empty variable counts as missing, and one without the other is not enough.
  const { TOVIX_LONG_TASK_DB: dbPath, TOVIX_PROCESS_JOBS_SCOPE_SECRET: secret } = process.env;
  // Settings passed in by the caller win over the environment.
  const settings = durable ?? (dbPath && secret ? { dbPath, secret } : null);
  if (settings) return new DurableProcessJobRuntime(settings);
  return new LegacyProcessJobs(
    path.resolve(registryDir || process.env.TOVIX_PROCESS_JOBS_DIR || usualJobsDir()),
  );
}

/**
 * The last choice, after `registryDir` and the environment variable; those two are skipped when
 * empty. This is not evaluated if either is given, so a missing data folder does not matter then.
 */
function usualJobsDir(): string {
  try {
    // `longTaskDbPath` may throw, and the catch turns that into a folder under the system's
    // temporary one.
    return jobsDirBeside(longTaskDbPath());
  } catch {
    // This process was not told where the data folder is.
    return path.join(tmpdir(), "tovix-process-jobs");
  }
}
