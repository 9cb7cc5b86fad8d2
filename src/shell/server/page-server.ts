import { randomBytes } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { FRAME_LIMIT, SOCKET_PATH } from "../connection/frame.ts";
import { MEDIA_PATH } from "../media-address.ts";
import { PAGE_ORIGIN, refuseRequest } from "./access.ts";
import type { MediaSchemes } from "./media.ts";
import { servePageFile } from "./page-files.ts";
import { sendStatus } from "./send-body.ts";

/** Two rounds without an answer end a socket. The browser answers them, so a busy page is no reason. */
const HEARTBEAT_MS = 20_000;

export interface PageServerOptions {
  pageDir: string;
  schemes: MediaSchemes;
  onSocket(socket: WebSocket): void;
  onError(what: string, error: unknown): void;
}

export interface PageServer {
  port: number;
  secret: string;
  close(): Promise<void>;
}

/** Serves the page, its media and its socket on 127.0.0.1, and only to who holds this start's secret. */
export async function startPageServer(options: PageServerOptions): Promise<PageServer> {
  const secret = randomBytes(32).toString("base64url");
  const sockets = new WebSocketServer({ noServer: true, maxPayload: FRAME_LIMIT, perMessageDeflate: false });
  const server = createServer({ maxHeaderSize: 32 * 1024 }, (request, response) => {
    const refusal = refuseRequest(request, secret);
    if (refusal) return refuse(response, refusal);
    answer(options, request, response).catch((error: unknown) => {
      options.onError("page server", error);
      if (response.headersSent) response.destroy();
      else sendStatus(response, 500);
    });
  });
  server.on("upgrade", (request, socket, head) => {
    const refusal = request.url === SOCKET_PATH ? refuseRequest(request, secret, true) : 404;
    if (refusal) return refuseUpgrade(socket, refusal);
    sockets.handleUpgrade(request, socket, head, (accepted) => sockets.emit("connection", accepted));
  });
  sockets.on("connection", options.onSocket);
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, "127.0.0.1", resolve);
  });
  server.unref();
  const stopHeartbeat = watchHeartbeat(sockets);
  return {
    port: (server.address() as AddressInfo).port,
    secret,
    close: () => {
      stopHeartbeat();
      for (const socket of sockets.clients) socket.terminate();
      return new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      });
    },
  };
}

async function answer(
  { pageDir, schemes }: PageServerOptions,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const address = `${PAGE_ORIGIN}${request.url ?? "/"}`;
  if (!URL.canParse(address)) return sendStatus(response, 400);
  const { pathname, searchParams } = new URL(address);
  if (pathname === MEDIA_PATH) return schemes.serve(request, response, searchParams.get("url"));
  return servePageFile(request, response, { pageDir, pathname });
}

function refuse(response: ServerResponse, status: number): void {
  response.writeHead(status, { Connection: "close" }).end();
}

function refuseUpgrade(socket: Duplex, status: number): void {
  socket.on("error", () => socket.destroy());
  socket.end(`HTTP/1.1 ${status} Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
}

function watchHeartbeat(sockets: WebSocketServer): () => void {
  const silent = new WeakSet<WebSocket>();
  sockets.on("connection", (socket: WebSocket) => socket.on("pong", () => silent.delete(socket)));
  const timer = setInterval(() => {
    for (const socket of sockets.clients) {
      if (silent.has(socket)) socket.terminate();
      silent.add(socket);
      socket.ping();
    }
  }, HEARTBEAT_MS);
  timer.unref();
  return () => clearInterval(timer);
}
