/*
 * Answers ordinary HTTP requests and WebSocket upgrades on one loopback server, both checked
 * against one secret made at the start. A request that passes refuseRequest goes by its path to
 * the media schemes, the icon or the page folder. An upgrade must also carry a readable greeting
 * in its query, and the accepted socket is handed to onSocket along with it. The caller gets the
 * port and the secret back once the server listens.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { isUrl } from "../../shared/addresses/index.ts";
import type { PageGreeting } from "../connection/channels.ts";
import { FRAME_LIMIT, SOCKET_PATH } from "../connection/frame.ts";
import { listenOnLoopback, makeSecret, turnAway } from "../loopback/index.ts";
import { MEDIA_PATH } from "../media-address.ts";
import { PAGE_ORIGIN, refuseRequest } from "./access.ts";
import type { MediaSchemes } from "./media.ts";
import { fileType, servePageFile } from "./page-files.ts";
import { sendFile, sendStatus } from "./send-body.ts";

export interface PageServerOptions {
  pageDir: string;
  schemes: MediaSchemes;
  onSocket(socket: WebSocket, greeting: PageGreeting): void;
  onError(what: string, error: unknown): void;
}

export interface PageServer {
  port: number;
  secret: string;
  /** The browser takes the page's icon for the window's. */
  iconPath?: string;
  close(): Promise<void>;
}

/** Serves the page, its media and its socket on 127.0.0.1, and only to who holds this start's secret. */
export async function startPageServer(options: PageServerOptions): Promise<PageServer> {
  const secret = makeSecret();
  // With noServer the upgrade handler below decides first, and ws sees only the requests that it
  // lets through.
  const sockets = new WebSocketServer({ noServer: true, maxPayload: FRAME_LIMIT, perMessageDeflate: false });
  const server = createServer({ maxHeaderSize: 32 * 1024 }, (request, response) => {
    const refusal = refuseRequest(request, secret);
    if (refusal) return turnAway(response, refusal);
    // The icon path is read at each request, so one that is set on the returned object later still
    // takes effect.
    answer(options, page.iconPath, request, response).catch((error: unknown) => {
      options.onError("page server", error);
      // Once the headers are out, the status can no longer change, so the connection is cut
      // instead.
      if (response.headersSent) response.destroy();
      else sendStatus(response, 500);
    });
  });
  server.on("upgrade", (request, socket, head) => {
    const greeting = readGreeting(request.url ?? "/");
    const refusal = refuseRequest(request, secret, true) ?? (greeting ? null : 404);
    if (refusal || !greeting) return refuseUpgrade(socket, refusal ?? 404);
    sockets.handleUpgrade(request, socket, head, (accepted) => options.onSocket(accepted, greeting));
  });
  const listening = await listenOnLoopback(server);
  const page: PageServer = {
    port: listening.port,
    secret,
    close: () => {
      // A Node server does not finish closing while connections are open, and upgraded ones count,
      // so the sockets go first.
      for (const socket of sockets.clients) socket.terminate();
      return listening.close();
    },
  };
  return page;
}

async function answer(
  { pageDir, schemes }: PageServerOptions,
  iconPath: string | undefined,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const address = `${PAGE_ORIGIN}${request.url ?? "/"}`;
  if (!isUrl(address)) return sendStatus(response, 400);
  const { pathname, searchParams } = new URL(address);
  if (pathname === MEDIA_PATH) return schemes.serve(request, response, searchParams.get("url"));
  if (pathname === "/favicon.ico" && iconPath)
    return sendFile(request, response, iconPath, { "Content-Type": fileType(iconPath) });
  return servePageFile(request, response, { pageDir, pathname });
}

function readGreeting(address: string): PageGreeting | null {
  const [path, query] = address.split("?");
  const fields = new URLSearchParams(query);
  const page = fields.get("page");
  const received = fields.get("received");
  // Digits or nothing may stand in `received`: "12" gives 12, an empty value gives 0, a missing
  // one gives null, and "-1" refuses the whole greeting.
  if (path !== SOCKET_PATH || !page || !/^\d*$/.test(received ?? "")) return null;
  return { page, received: received === null ? null : Number(received) };
}

function refuseUpgrade(socket: Duplex, status: number): void {
  // Node leaves an upgraded socket without an error listener of its own, and an unheard error
  // would be thrown in the process.
  socket.on("error", () => socket.destroy());
  socket.end(`HTTP/1.1 ${status} Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
}
