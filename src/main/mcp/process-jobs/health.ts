import { connect } from "node:net";
import { setTimeout as pause } from "node:timers/promises";
import { isLoopbackUrl, parseUrl } from "../../../shared/addresses/index.ts";
import { firstText, parseJson, recordOf, type Stored, textOf } from "../../../shared/values/index.ts";
import { errorCode, errorMessage } from "../../base/index.ts";
import { type JobLogs, readRange } from "../../process-jobs/index.ts";

const DEFAULT_HEALTH_TIMEOUT_MS = 2000;
const PROBE_PAUSE_MS = 100;

/** As the agent wrote it, so each value is read with care. */
export type HealthCheck = Stored<
  Record<
    "type" | "host" | "port" | "url" | "minStatus" | "maxStatus" | "contains" | "tailBytes" | "timeoutMs",
    never
  >
>;

export interface HealthResult {
  readonly ok: boolean;
  readonly type: string;
  readonly detail: string;
}

export interface ProbedJob extends JobLogs {
  isAlive(): boolean;
}

type Finding = Omit<HealthResult, "type">;

const passed = (detail: string): Finding => ({ ok: true, detail });
const failed = (detail: string): Finding => ({ ok: false, detail });
const timeoutOf = (check: HealthCheck) => Number(check.timeoutMs) || DEFAULT_HEALTH_TIMEOUT_MS;

/** Null for anything but the JSON of a record: the operation's own default then holds. */
export const parseHealthCheck = (text: string | undefined): HealthCheck | null => recordOf(parseJson(text));

/** The place on this machine where a server is asked; empty for any other check. */
export function addressOf(check: HealthCheck | null): string {
  const { type, url, host, port } = check ?? {};
  const address =
    type === "http" ? textOf(url) : type === "tcp" ? `http://${firstText(host, "127.0.0.1")}:${port}` : "";
  return isLoopbackUrl(address) ? address : "";
}

/** Never rejects: the job runs whatever becomes of its probe, and a failed call would have it started again. */
export async function evaluateHealth(job: ProbedJob, check: HealthCheck | null): Promise<HealthResult> {
  const type = String(check?.type || "process");
  const { ok, detail } = await probe(type, job, check ?? {}).catch((error) =>
    failed(errorCode(error) || errorMessage(error)),
  );
  return { ok, type, detail };
}

/** Whether any program answers there. False for a check that asks at no address. */
export async function isAnswered(check: HealthCheck): Promise<boolean> {
  const isAddress = check.type === "http" || check.type === "tcp";
  const nobody = { stdoutPath: "", stderrPath: "", isAlive: () => false };
  return isAddress && (await evaluateHealth(nobody, check)).ok;
}

/** Probes at least once, and again until the job is healthy, the time is over or there is nothing left to wait for. */
export async function waitForHealth(
  job: ProbedJob & { hasFailed(): boolean },
  check: HealthCheck | null,
  timeoutMs = 0,
): Promise<HealthResult> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const health = await evaluateHealth(job, check);
    if (health.ok || Date.now() >= deadline) return health;
    if (job.hasFailed()) return { ...health, detail: "process_exited_before_healthy" };
    await pause(PROBE_PAUSE_MS);
  }
}

async function probe(type: string, job: ProbedJob, check: HealthCheck): Promise<Finding> {
  switch (type) {
    case "none":
      return passed("not_required");
    case "process":
      return job.isAlive() ? passed("process_alive") : failed("process_not_running");
    case "tcp":
      return await probeTcp(check);
    case "http":
      return await probeHttp(check);
    case "log":
      return probeLog(job, check);
    default:
      return failed("unsupported_healthcheck");
  }
}

async function probeTcp(check: HealthCheck): Promise<Finding> {
  const [host, port] = [firstText(check.host, "127.0.0.1"), Number(check.port)];
  if (!Number.isInteger(port) || port <= 0) return failed("port_required");
  const socket = connect({ host, port, timeout: timeoutOf(check) });
  return await new Promise<Finding>((resolve, reject) => {
    socket.on("connect", () => resolve(passed(`${host}:${port}`)));
    socket.on("timeout", () => resolve(failed("timeout")));
    socket.on("error", reject);
  }).finally(() => socket.destroy());
}

/** Asks the address itself, past any proxy, and follows no redirection. */
async function probeHttp(check: HealthCheck): Promise<Finding> {
  if (!check.url) return failed("url_required");
  const url = parseUrl(textOf(check.url));
  if (!url) return failed("invalid_url");
  const { get } = url.protocol === "https:" ? await import("node:https") : await import("node:http");
  const request = get(url, { timeout: timeoutOf(check), agent: false });
  return await new Promise<Finding>((resolve, reject) => {
    request.on("response", ({ statusCode = 0 }) => {
      const ok =
        statusCode >= (Number(check.minStatus) || 200) && statusCode <= (Number(check.maxStatus) || 399);
      resolve({ ok, detail: `status_${statusCode}` });
    });
    request.on("timeout", () => resolve(failed("timeout")));
    request.on("error", reject);
  }).finally(() => request.destroy());
}

function probeLog(job: ProbedJob, check: HealthCheck): Finding {
  const wanted = String(check.contains ?? "");
  if (!wanted) return failed("contains_required");
  // Also in what the model doesn't get: else a server would seem dead once something became private.
  const bounds = { tailBytes: Number(check.tailBytes), isWhole: true };
  const isFound = [job.stdoutPath, job.stderrPath].some((log) =>
    readRange(log, bounds).text.includes(wanted),
  );
  return isFound ? passed("matched") : failed("not_found");
}
