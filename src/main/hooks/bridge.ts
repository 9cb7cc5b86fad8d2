/*
 * Serves one loopback POST endpoint that turns an engine's request into a run of the hooks. A
 * request passes its gates in order: method and path, the bearer token, the engine session, which
 * must be registered to that same token, and the event name. The turn's identity in the payload
 * comes from the verified token, while the body supplies the engine session, the tool data and the
 * chain. `start` and `stop` share one pending server promise.
 */
import type { ServerResponse } from "node:http";
import { BRIDGED_EVENTS, HOOK_BRIDGE_PATH, MAX_HOOK_BODY_BYTES } from "../../shared/engine-plugins/index.ts";
import { fieldsOf, listOf, textOf } from "../../shared/values/index.ts";
import {
  errorCode,
  errorMessage,
  type LoopbackRequest,
  type LoopbackServer,
  sendJson,
  startLoopbackServer,
} from "../base/index.ts";
import {
  createRuntimeIdentityRegistry,
  runtimeIdentityProcessSecret,
  TOOL_BROKER_AUDIENCE,
  verifyRuntimeIdentity,
} from "../runtime-identity/index.ts";
import type { PublicHookRuntime } from "./hook-runtime.ts";

/** Lets the engine's plug-in run the hooks of tool calls and compactions, for the turn that its token names. */
export interface PublicHookBridge {
  /** Empty while it does not listen. */
  readonly url: string;
  start(): Promise<{ url: string }>;
  stop(): Promise<void>;
}

interface BridgeOptions {
  readonly runtime: Pick<PublicHookRuntime, "run">;
  readonly registryPath: string;
  readonly secret?: string;
}

const BAD_BODY = { 400: "PUBLIC_HOOK_BRIDGE_JSON_INVALID", 413: "PUBLIC_HOOK_BRIDGE_BODY_TOO_LARGE" };

function reply(response: ServerResponse, status: number, body: object): void {
  sendJson(response.setHeader("Cache-Control", "no-store"), body, status);
}

const refuse = (response: ServerResponse, status: number, error: string) =>
  reply(response, status, { ok: false, error });

export function createPublicHookBridge({ runtime, registryPath, secret }: BridgeOptions): PublicHookBridge {
  const registry = createRuntimeIdentityRegistry({ filePath: registryPath });
  // The promise is kept rather than the server, so a second `start` during startup joins the first
  // instead of opening another server.
  let listening: Promise<LoopbackServer> | null = null;
  let url = "";

  async function execute(request: LoopbackRequest, response: ServerResponse): Promise<void> {
    // The search string takes part in the comparison, so the right path with an extra query gets a
    // 404 as well.
    if (request.method !== "POST" || request.url.pathname + request.url.search !== HOOK_BRIDGE_PATH)
      return refuse(response, 404, "NOT_FOUND");
    const token = (request.headers.authorization ?? "").replace(/^bearer\s*/i, "").trim();
    const { sessionId, turnId, taskRunId, agentId, attemptId } = verifyRuntimeIdentity(token, {
      secret: secret ?? runtimeIdentityProcessSecret(),
      audience: TOOL_BROKER_AUDIENCE,
      isRevoked: ({ nonce }) => registry.isRevoked(nonce),
    });
    const body = fieldsOf(request.body);
    const engineSessionId = textOf(body.engineSessionId).trim();
    // A token that verifies is still refused unless the registry holds it for the engine session
    // in the body, so it can't be used to speak for another session.
    if (registry.resolve(engineSessionId) !== token)
      return refuse(response, 403, "RUNTIME_IDENTITY_SCOPE_MISMATCH");
    const event = BRIDGED_EVENTS.find((name) => name === body.event);
    if (!event) return refuse(response, 400, "PUBLIC_HOOK_EVENT_INVALID");
    const payload = {
      ...{ sessionId, turnId, taskRunId, agentId, attemptId, engineSessionId },
      ...{ tool: textOf(body.tool), args: fieldsOf(body.args), output: fieldsOf(body.output) },
      ...(body.truncated === true && { truncated: true }),
    };
    // The chain goes back to the runtime as it came with the request, which is how a hook that
    // caused this very call is recognised.
    const decision = await runtime.run(event, payload, { chain: listOf(body.chain).map(String) });
    reply(response, 200, { ok: true, ...decision });
  }

  const listen = () =>
    startLoopbackServer({
      name: "hook bridge",
      maxBodyBytes: MAX_HOOK_BODY_BYTES,
      checksOwnTokens: true,
      refuseBody: (response, status) =>
        refuse(response.setHeader("Connection", "close"), status, BAD_BODY[status]),
      answer: (request, response) =>
        execute(request, response).catch((error) =>
          refuse(response, 401, errorCode(error) || errorMessage(error) || "PUBLIC_HOOK_BRIDGE_FAILED"),
        ),
    });

  return {
    get url() {
      return url;
    },
    async start() {
      listening ??= listen();
      url = (await listening).url;
      return { url };
    },
    async stop() {
      // Cleared before the wait, so a `start` during closing opens a new server instead of
      // returning the one that is going away. A server that is still starting is awaited, then
      // closed.
      const server = listening;
      listening = null;
      url = "";
      await (await server)?.close();
    },
  };
}
