import type { ServerResponse } from "node:http";
import { type LoopbackRequest, sendJson } from "../main/base/index.ts";
import type { LooseRecord } from "../shared/values/index.ts";

export interface RouteRequest extends Omit<LoopbackRequest, "signal"> {
  /** The segments that the route names with a colon, decoded. */
  readonly params: Readonly<Record<string, string>>;
  /** The service's address as its client knows it, for answers that name addresses. */
  readonly baseUrl: string;
  /** The signature of the service's key over a record. */
  sign(payload: LooseRecord): string;
}

export type Reply =
  | { readonly json: LooseRecord; readonly status?: number }
  | { readonly bytes: Uint8Array; readonly mediaType: string };

export type Route = (request: RouteRequest) => Reply | Promise<Reply>;

/** By method and path: "GET /health", "POST /api/apps/:id/download". */
export type Routes = Readonly<Record<string, Route>>;

export const success = (members: LooseRecord = {}): Reply => ({ json: { ok: true, ...members } });
export const refusal = (code: string, status: number): Reply => ({ json: { ok: false, code }, status });

/** What no route offers needs a publisher's service. */
export async function answerByRoutes(routes: Routes, request: Omit<RouteRequest, "params">): Promise<Reply> {
  const asked = `${request.method} ${request.url.pathname}`.split("/");
  for (const [pattern, route] of Object.entries(routes)) {
    const params = match(pattern.split("/"), asked);
    if (params) return route({ ...request, params });
  }
  return refusal("NO_SERVICE_URL", 501);
}

export function sendReply(response: ServerResponse, reply: Reply): void {
  if ("json" in reply) sendJson(response, reply.json, reply.status);
  else response.writeHead(200, { "Content-Type": reply.mediaType }).end(reply.bytes);
}

function match(pattern: readonly string[], asked: readonly string[]): Record<string, string> | null {
  if (pattern.length !== asked.length) return null;
  const params: Record<string, string> = {};
  for (const [index, expected] of pattern.entries()) {
    const segment = asked[index] ?? "";
    if (expected.startsWith(":")) params[expected.slice(1)] = decodeURIComponent(segment);
    else if (expected !== segment) return null;
  }
  return params;
}
