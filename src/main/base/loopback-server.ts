import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from "node:http";
import {
  isSameSecret,
  LOOPBACK,
  listenOnLoopback,
  makeSecret,
  turnAway,
} from "../../shell/loopback/index.ts";
import { getLogger } from "./logger.ts";
import { errorMessage } from "./records.ts";
import { redactSecrets } from "./redact.ts";

export { isSameSecret };

const log = getLogger("loopback-server");

export interface LoopbackRequest {
  readonly method: string;
  readonly url: URL;
  readonly headers: IncomingHttpHeaders;
  /** The parsed JSON body; undefined without one. */
  readonly body: unknown;
  /** Aborted when the caller hangs up, or the server closes, before the answer is complete. */
  readonly signal: AbortSignal;
}

export interface LoopbackServerOptions {
  /** For the log. */
  readonly name: string;
  readonly maxBodyBytes: number;
  /** Callers send tokens of their own in place of the secret, and `answer` checks them. */
  readonly checksOwnTokens?: true;
  /** In place of a secret made here. */
  readonly token?: string;
  /** For a caller without the secret (401), or a web page (403). Without it both get 403 and nothing else. */
  refuseCaller?(response: ServerResponse, status: 401 | 403): void;
  /** For a body that is no JSON (400) or too large (413). Without it the answer is the status alone. */
  refuseBody?(response: ServerResponse, status: 400 | 413): void;
  /** Gets only requests that passed all checks, and may take as long as it likes. A failure answers 500. */
  answer(request: LoopbackRequest, response: ServerResponse): void | Promise<void>;
}

export interface LoopbackServer {
  /** Without a slash at the end. */
  readonly url: string;
  /** New at each start; callers send it as `Authorization: Bearer`. */
  readonly secret: string;
  close(): Promise<void>;
}

/** A server for programs on this computer that were given its secret. Web pages get nothing from it. */
export async function startLoopbackServer(options: LoopbackServerOptions): Promise<LoopbackServer> {
  const { token, refuseCaller = (response) => turnAway(response, 403) } = options;
  const secret = token ?? makeSecret();
  const server = createServer((request, response) => {
    const given = (request.headers.authorization ?? "").replace(/^bearer\s+/i, "");
    if (!options.checksOwnTokens && !isSameSecret(given, secret)) return refuseCaller(response, 401);
    if (!isFromProgram(request)) return refuseCaller(response, 403);
    serve(options, request, response).catch((error: unknown) => {
      log.warn("%s: %s", options.name, redactSecrets(errorMessage(error)));
      if (response.headersSent) response.destroy();
      else turnAway(response, 500);
    });
  });
  const { port, close } = await listenOnLoopback(server);
  return { url: `http://${LOOPBACK}:${port}`, secret, close };
}

export function sendJson(response: ServerResponse, value: unknown, status = 200): void {
  const body = JSON.stringify(value);
  const headers = { "Content-Type": "application/json", "Cache-Control": "no-store" };
  response.writeHead(status, { ...headers, "Content-Length": Buffer.byteLength(body) }).end(body);
}

/** Only browsers send an `Origin`, and another `Host` means that a foreign name was pointed at this address. */
function isFromProgram({ headers, socket }: IncomingMessage): boolean {
  return headers.host === `${LOOPBACK}:${socket.localPort}` && headers.origin === undefined;
}

async function serve(
  { maxBodyBytes, answer, refuseBody = turnAway }: LoopbackServerOptions,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const hangUp = new AbortController();
  response.once("close", () => {
    if (!response.writableFinished) hangUp.abort();
  });
  const text = await readBody(request, maxBodyBytes);
  if (text === null) return refuseBody(response, 413);
  let body: unknown;
  try {
    body = text ? JSON.parse(text) : undefined;
  } catch {
    // Not logged: the parser's message quotes the body.
    return refuseBody(response, 400);
  }
  const url = new URL(`http://${request.headers.host}${request.url}`);
  await answer(
    { method: request.method ?? "GET", url, headers: request.headers, body, signal: hangUp.signal },
    response,
  );
}

/** Null for a body over the limit. */
async function readBody(request: IncomingMessage, maxBytes: number): Promise<string | null> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += piece.length;
    if (size > maxBytes) return null;
    pieces.push(piece);
  }
  return Buffer.concat(pieces).toString("utf8");
}
