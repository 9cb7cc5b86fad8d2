/*
 * Serves the control routes over a loopback HTTP server. A request is answered directly for
 * health, handed the raw response for an unattended run, or looked up in the route table, whose
 * answer is sent as JSON. Whatever a handler throws ends in one place that turns it into a status
 * and an error code.
 */
import { randomBytes } from "node:crypto";
import type { ServerResponse } from "node:http";
import { PROTOCOL_VERSION, UNATTENDED_RUN_ROUTE } from "../../shared/control/index.ts";
import { fieldsOf } from "../../shared/values/index.ts";
import {
  errorCode,
  errorMessage,
  type LoopbackRequest,
  redactSecrets,
  sendJson,
  startLoopbackServer,
} from "../base/index.ts";
import { ROUTES } from "./routes.ts";
import { type ControlContext, ControlRefusal } from "./types.ts";
import { serveUnattendedRun } from "./unattended/serve.ts";

const MAX_BODY_BYTES = 1024 * 1024;

const REFUSALS = { 400: "INVALID_JSON", 401: "UNAUTHORIZED", 403: "FORBIDDEN", 413: "REQUEST_TOO_LARGE" };

/** Lets programs of the same user run and follow turns. They learn its address and token from a discovery file. */
export interface ControlServer {
  readonly url: string;
  readonly token: string;
  /** How many runs of the headless runner are open. */
  unattendedRuns(): number;
  /** Cuts waiting polls too. */
  stop(): Promise<void>;
}

export async function createAgentRuntimeControlServer(context: ControlContext): Promise<ControlServer> {
  // Belongs to this server and is read through a function, so callers see the current number, not
  // the one at creation.
  let unattendedRuns = 0;

  async function route({ method, url, body, signal }: LoopbackRequest, response: ServerResponse) {
    if (method === "GET" && url.pathname === "/v1/health")
      return sendJson(response, { ok: true, protocolVersion: PROTOCOL_VERSION });
    if (method === "POST" && url.pathname === UNATTENDED_RUN_ROUTE) {
      unattendedRuns += 1;
      // Counted down when the run settles, failed or not; otherwise the count would stay too high.
      return serveUnattendedRun(context, body, response, signal).finally(() => {
        unattendedRuns -= 1;
      });
    }
    // A known path asked with another method than POST also ends as 404.
    const serve = method === "POST" && ROUTES.get(url.pathname);
    if (!serve) throw new ControlRefusal(404, "NOT_FOUND");
    const answer = await serve(context, fieldsOf(body), signal);
    sendJson(response, answer.body, answer.status);
  }

  // The token is drawn anew for each server, so one from an earlier start does not fit.
  const server = await startLoopbackServer({
    name: "control",
    maxBodyBytes: MAX_BODY_BYTES,
    token: randomBytes(48).toString("base64url"),
    refuseCaller: refuse,
    refuseBody: refuse,
    answer: (request, response) => route(request, response).catch((error) => tellFailure(response, error)),
  });
  return { url: server.url, token: server.secret, unattendedRuns: () => unattendedRuns, stop: server.close };
}

/** The connection ends with the answer, so that the rest of the body is never read. */
function refuse(response: ServerResponse, status: keyof typeof REFUSALS): void {
  response.setHeader("Connection", "close");
  sendJson(response, { ok: false, error: REFUSALS[status] }, status);
}

function tellFailure(response: ServerResponse, error: unknown): void {
  // Once headers are out, neither status nor JSON body can be sent, so the error goes on to the
  // caller.
  if (response.headersSent) throw error;
  // A code is preferred to the message, which may carry secrets and is redacted first. Errors
  // other than refusals answer 500.
  const code = errorCode(error) || redactSecrets(errorMessage(error)) || "RUNTIME_CONTROL_FAILED";
  sendJson(response, { ok: false, error: code }, error instanceof ControlRefusal ? error.status : 500);
}
