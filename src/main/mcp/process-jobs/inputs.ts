/*
 * Defines what each job operation accepts, once for both uses: the zod fields validate a call and
 * carry the descriptions the model reads, and the input types are inferred from the same fields. A
 * changed field therefore changes the handlers' types with it. The schemas fill in no defaults, so
 * an omitted value reaches the operation as undefined and is settled there. The answer type and
 * the interface at the end are the contract that an implementation fulfils.
 */
import { z } from "zod";
import { MAX_LOG_READ_BYTES } from "../../process-jobs/index.ts";
import { MAX_OUTPUT_FILES, REPLAY_POLICIES } from "../../store/index.ts";

const text = (description: string) => z.string().optional().describe(description);
/**
 * Both bounds are included: whole(1, 200) takes 1 and 200, refuses 0, 201 and 1.5, and lets an
 * omitted value through.
 */
const whole = (least: number, most: number) => z.number().int().min(least).max(most).optional();
/**
 * Zero is allowed, as it is the start of a log; there is no upper bound, since a log can grow.
 */
const offset = z.number().int().min(0).optional();

const scopeToken = text(
  "Leave it out: Tovix fills it in. Only when your instructions have a Process Job Scope section, pass its value, and never print it.",
);
const jobId = z.string().describe("Job id returned by job_start.");
// A text, since some model gateways refuse tool schemas with nested records.
const healthcheck = text(
  'Health probe as a JSON string, e.g. {"type":"http","url":"http://127.0.0.1:3000/health","timeoutMs":2000}. type: none|process|tcp|http|log; other keys: host, port (tcp), url, minStatus, maxStatus (http), contains, tailBytes (log), timeoutMs.',
);

/**
 * A plain record of fields, not a z.object: the Input type below does the wrapping. A default
 * named in a description is a promise that the operation has to keep, as nothing here applies it.
 */
export const START_FIELDS = {
  scopeToken,
  launch: text("Leave it out: Tovix fills it in."),
  command: z.string().describe("Command line to run."),
  args: z
    .array(z.string())
    .optional()
    .describe(
      "Arguments when command is an executable path. When provided and shell is omitted, the process starts without a shell.",
    ),
  cwd: text("Working directory. Defaults to the MCP process cwd."),
  env: z.record(z.string(), z.string()).optional().describe("Additional environment variables."),
  jobId: text("Optional stable job id. Generated when omitted."),
  stdoutPath: text("Optional absolute stdout log path."),
  stderrPath: text("Optional absolute stderr log path."),
  shell: z
    .union([z.boolean(), z.string()])
    .optional()
    .describe("Shell option of the process launch: true, false or a shell's path. Defaults to true."),
  healthcheck,
  waitForHealthMs: whole(0, 120_000).describe("Wait up to this many ms for health before returning."),
  idempotencyKey: text(
    "Stable key for this logical job. Repeated starts with the same key return the original job.",
  ),
  replayPolicy: z
    .enum(REPLAY_POLICIES)
    .optional()
    .describe(
      "Whether you are told when the job ends. inspect: you get a new turn then, to look at the result and report it. Use it whenever the user waits for a result: with never they hear nothing. idempotent: the same, for a command that can be run again without harm. never: for servers and watchers. Default: inspect with outputFiles, else never.",
    ),
  outputFiles: z
    .array(z.string())
    .max(MAX_OUTPUT_FILES)
    .optional()
    .describe(
      "The files that the job will write or change. Only these are shown to the user when it ends, who can then take the changes back.",
    ),
};

/**
 * A healthcheck given here takes the place of the job's recorded one.
 */
export const STATUS_FIELDS = { scopeToken, jobId, healthcheck };

/**
 * Each stream has its own offset, so a reader can go on in stdout and stderr independently.
 */
export const LOGS_FIELDS = {
  scopeToken,
  jobId,
  tailBytes: whole(1, MAX_LOG_READ_BYTES).describe(
    "Bytes to tail when offsets are omitted. One answer holds about 24,000 characters; go on at nextOffset.",
  ),
  stdoutOffset: offset.describe("Read stdout from this byte offset."),
  stderrOffset: offset.describe("Read stderr from this byte offset."),
};

/**
 * The lower bound of 100 ms leaves the process some time to end by the first signal.
 */
export const STOP_FIELDS = {
  scopeToken,
  jobId,
  signal: text("Signal to send first, default SIGTERM."),
  timeoutMs: whole(100, 60_000).describe("Wait before force kill."),
  force: z.boolean().optional().describe("Whether to force kill after timeout. Defaults to true."),
};

/**
 * The limit stays undefined when omitted; the registry implementation then lists 50.
 */
export const LIST_FIELDS = { scopeToken, limit: whole(1, 200) };

/**
 * Optional fields become optional properties, so handlers have to cope with their absence.
 */
type Input<Fields extends z.ZodRawShape> = z.infer<z.ZodObject<Fields>>;
export type StartInput = Input<typeof START_FIELDS>;
export type StatusInput = Input<typeof STATUS_FIELDS>;
export type LogsInput = Input<typeof LOGS_FIELDS>;
export type StopInput = Input<typeof STOP_FIELDS>;
export type ListInput = Input<typeof LIST_FIELDS>;

/** What the agent reads. A refusal has its code in `error`; beside `ok` true, `error` is the job's own. */
export interface Answer {
  readonly ok: boolean;
  /**
   * Further fields are unknown, so a reader must check their type before use.
   */
  readonly [field: string]: unknown;
}

/** The five operations, as the durable runtime and the earlier registry both serve them. */
export interface ProcessJobs {
  /**
   * An expected refusal resolves with `ok` false, yet a call can also reject: the registry
   * implementation throws JOB_ID_CONFLICT for an id in use.
   */
  start(input: StartInput): Promise<Answer>;
  status(input: StatusInput): Promise<Answer>;
  logs(input: LogsInput): Promise<Answer>;
  stop(input: StopInput): Promise<Answer>;
  list(input: ListInput): Promise<Answer>;
}
