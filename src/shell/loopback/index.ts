import { randomBytes, timingSafeEqual } from "node:crypto";
import type { Server, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

/* What all servers of the application have in common. Imports nothing of the shell, so it is cheap to load. */

export const LOOPBACK = "127.0.0.1";

export interface Listening {
  readonly port: number;
  /** Ends open connections too. */
  close(): Promise<void>;
}

/** Listens on a free port that only this computer reaches. The server does not keep the process alive. */
export async function listenOnLoopback(server: Server): Promise<Listening> {
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, LOOPBACK, resolve);
  });
  server.unref();
  // Else the server closes an idle connection just when its caller sends the next request there, which is then lost.
  server.keepAliveTimeout = 0;
  return {
    port: (server.address() as AddressInfo).port,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

export function makeSecret(): string {
  return randomBytes(32).toString("base64url");
}

/** Takes the same time wherever the two differ. */
export function isSameSecret(given: string, secret: string): boolean {
  const actual = Buffer.from(given);
  const expected = Buffer.from(secret);
  return actual.length === expected.length && timingSafeEqual(actual, expected);
}

/** Closes the connection, so that the rest of a refused body is never read. */
export function turnAway(response: ServerResponse, status: number): void {
  response.writeHead(status, { Connection: "close" }).end();
}
