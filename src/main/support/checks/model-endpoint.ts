import { askInTakenForm, type ModelConnection } from "../../../shared/model-question/index.ts";
import { fieldsOf, firstUnits, oneLine } from "../../../shared/values/index.ts";
import { errorCode, errorMessage } from "../../base/index.ts";
import type { ProductEnvironment } from "../../config/index.ts";
import {
  classifyModelRoute,
  directConnectionOf,
  probeCustomModelProfile,
  resolveOpencodeModelConfig,
} from "../../models/index.ts";
import { proxyAwareFetch } from "../../service/index.ts";
import { type Finding, type FindingCode, skippedBy } from "../finding.ts";
import { keysOf, redactText } from "../redact.ts";

const CONNECTIVITY_TIMEOUT_MS = 12_000;
const CONFORMANCE_TIMEOUT_MS = 15_000;
const SNIPPET_CHARS = 180;
const MOST_REFUSAL_BYTES = 16 * 1024;

/** The failures of the compatibility probe that prove a defect of the model. */
const MODEL_DEFECT_DETAILS: Readonly<Record<string, FindingCode>> = {
  MODEL_TOOL_CALLS_UNAVAILABLE: "DIAG_CONFORMANCE_NO_TOOLS",
  MODEL_STREAMING_NO_CONTENT: "DIAG_CONFORMANCE_NO_STREAM",
  MODEL_REASONING_ONLY: "DIAG_CONFORMANCE_REASONING_ONLY",
  MODEL_NO_CONTENT: "DIAG_CONFORMANCE_NO_CONTENT",
};

/** Why no request can be made with these settings, or null. */
function obstacleOf(env: ProductEnvironment): Finding | null {
  const config = resolveOpencodeModelConfig(env, {}, { getCurrentOrganizationId: () => "" });
  if (!config.ok) return { code: "DIAG_PROBE_BAD_CONFIG", params: { reason: config.reason } };
  const { apiKey, needsKey, baseUrl } = directConnectionOf(env);
  if (needsKey && !apiKey) return { code: "DIAG_PROBE_NO_KEY" };
  return baseUrl ? null : { code: "DIAG_PROBE_NO_ADDRESS" };
}

/** Asks the model something, and stops reading at the first byte. */
export async function connectivityFinding(
  env: ProductEnvironment,
  timeoutMs = CONNECTIVITY_TIMEOUT_MS,
): Promise<Finding> {
  const obstacle = obstacleOf(env);
  if (obstacle) return obstacle;
  const connection = directConnectionOf(env);
  // Secrets go first: half of one is not recognised.
  const responseSnippet = (text: string) => firstUnits(redactText(oneLine(text), keysOf(env)), SNIPPET_CHARS);
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    const response = await ping(connection, signal);
    const { status } = response;
    if (!response.ok) {
      const body = await readProbeStream(response, MOST_REFUSAL_BYTES).catch(() => "");
      return { code: refusalCode(status), params: { status, snippet: responseSnippet(body) } };
    }
    if (!(await readProbeStream(response, 1))) return { code: "DIAG_PROBE_EMPTY" };
    const params = { protocol: connection.protocol, route: classifyModelRoute(env).route };
    return { code: "DIAG_PROBE_PASSED", params };
  } catch (error) {
    if (signal.aborted) return { code: "DIAG_PROBE_TIMEOUT", params: { ms: timeoutMs } };
    // The client says "fetch failed" of everything. The cause tells them apart.
    const cause = fieldsOf(error).cause ?? error;
    const snippet = responseSnippet(errorMessage(cause) || errorCode(cause));
    return { code: "DIAG_PROBE_UNREACHABLE", params: { snippet } };
  }
}

/** Streamed, so that a model which thinks at length shows its first byte in time. */
function ping(connection: ModelConnection, signal: AbortSignal): Promise<Response> {
  return askInTakenForm(connection, { user: "ping" }, ({ url, headers, body }) =>
    proxyAwareFetch(url, {
      method: "POST",
      headers,
      body: JSON.stringify({ ...body, stream: true }),
      // A redirection would carry the key to an address that the user did not name.
      redirect: "manual",
      signal,
    }),
  );
}

async function readProbeStream({ body }: Response, enoughBytes: number): Promise<string> {
  const parts: Uint8Array[] = [];
  let bytes = 0;
  for await (const part of body ?? []) {
    parts.push(part);
    bytes += part.length;
    if (bytes >= enoughBytes) break;
  }
  return Buffer.concat(parts).toString("utf8", 0, MOST_REFUSAL_BYTES);
}

function refusalCode(status: number): FindingCode {
  if (status === 401 || status === 403) return "DIAG_PROBE_KEY_REFUSED";
  if (status === 404) return "DIAG_PROBE_NOT_FOUND";
  if (status === 429) return "DIAG_PROBE_RATE_LIMITED";
  return status >= 500 ? "DIAG_PROBE_UPSTREAM" : "DIAG_PROBE_REFUSED";
}

/** A gateway may answer a bare ping and refuse every request with tools. */
export async function conformanceFinding(
  env: ProductEnvironment,
  probe = probeCustomModelProfile,
): Promise<Finding> {
  try {
    if (obstacleOf(env)) return { code: "DIAG_CONFORMANCE_NO_CONFIG" };
    const { protocol, baseUrl, apiKey, model } = directConnectionOf(env);
    const timeoutMs = CONFORMANCE_TIMEOUT_MS;
    const result = await probe({ protocol, baseUrl, apiKey, model, timeoutMs, skipsGrading: true });
    if (!result.ok) {
      const code = MODEL_DEFECT_DETAILS[result.error] ?? "DIAG_CONFORMANCE_UNFINISHED";
      return { code, params: { error: result.error || "UNKNOWN" } };
    }
    if (result.diagnostics.skipped) return { code: "DIAG_CONFORMANCE_NOT_NEEDED" };
    return { code: result.profile.toolShapeCompat ? "DIAG_CONFORMANCE_COMPAT" : "DIAG_CONFORMANCE_PASSED" };
  } catch (error) {
    return skippedBy("DIAG_CONFORMANCE_SKIPPED", error);
  }
}
