/*
 * Lists pairing grants and changes their status over HTTP, and lets a desktop into a WebSocket
 * relay by grant and access token. Routes and relay share one list of grants, so a phone must be
 * added and its grant active before an upgrade succeeds. What desktops send collects in shared
 * state for the test to read, and the test writes back through the phone that addPhone returns.
 */
import { randomUUID } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { type Route, type Routes, refusal, success } from "../../src/local-service/index.ts";
import type { PhoneGrant } from "../../src/shared/channels/index.ts";
import { fieldsOf, type LooseRecord, textOf } from "../../src/shared/values/index.ts";

/** The service's pairing routes and its relay. The test plays the phone's end. */
export function createRelay(isAccessToken: (token: string) => boolean) {
  // Opens no port, as the HTTP server hands its upgrades over. With autoPong off, the ping
  // listener below decides whether a ping is answered, so a test can make a connection look dead.
  const sockets = new WebSocketServer({ noServer: true, autoPong: false });
  const grants: PhoneGrant[] = [];
  /** By grant. */
  const desktops = new Map<string, WebSocket>();
  const state = {
    /** What the desktop sent, over whichever connection. */
    frames: [] as LooseRecord[],
    /** The token of each connection that was let in. */
    tokens: [] as string[],
    answersPings: true,
  };

  const signedIn =
    (route: Route): Route =>
    (request) =>
      isAccessToken(textOf(request.headers.authorization).replace("Bearer ", ""))
        ? route(request)
        : refusal("UNAUTHORIZED", 401);
  const list = (...statuses: string[]) =>
    signedIn(() => success({ grants: grants.filter(({ status }) => statuses.includes(status)) }));
  // Changes the stored grant in place, whatever its status was. Listings show it at once, but an
  // open relay connection stays open, since the relay looks at the status only during an upgrade.
  const decide = (status: string) =>
    signedIn(({ body }) => {
      const grant = grants.find(({ grantId }) => grantId === fieldsOf(body).grantId);
      if (!grant) return refusal("GRANT_NOT_FOUND", 404);
      grant.status = status;
      return success();
    });
  const code = (members: LooseRecord) =>
    signedIn(() => success({ ...members, expiresAt: new Date(Date.now() + 300_000).toISOString() }));

  const routes: Routes = {
    "GET /api/mobile/capabilities": () =>
      success({ capabilities: { observeControl: { enabled: false }, voice: { enabled: false } } }),
    "POST /api/mobile/pairing/challenge": code({ challengeId: "challenge", token: "pairing-token" }),
    "POST /api/mobile/direct/create": code({ codeId: "direct", code: "135790", password: "walnut" }),
    "POST /api/mobile/pairing/list": list("pending", "active"),
    "POST /api/mobile/pairing/pending": list("pending"),
    "POST /api/mobile/pairing/approve": decide("active"),
    "POST /api/mobile/pairing/deny": decide("denied"),
    "POST /api/mobile/pairing/revoke": decide("revoked"),
  };

  function upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void {
    const { pathname, searchParams } = new URL(request.url ?? "", "http://127.0.0.1");
    const token = searchParams.get("token") ?? "";
    const grant = grants.find(({ grantId }) => grantId === searchParams.get("grantId"));
    if (pathname !== "/api/mobile/relay" || grant?.status !== "active" || !isAccessToken(token)) {
      stream.destroy();
      return;
    }
    sockets.handleUpgrade(request, stream, head, (socket) => {
      state.tokens.push(token);
      // A later connection for the same grant takes the place of the earlier one, which may still
      // be open.
      desktops.set(grant.grantId, socket);
      socket.on("message", (data) => state.frames.push(JSON.parse(String(data))));
      socket.on("ping", () => state.answersPings && socket.pong());
      // Node throws an error event that has no listener.
      socket.on("error", () => undefined);
    });
  }

  // Returns the state object itself and not a copy, so that a test which sets answersPings to
  // false reaches the ping listener above.
  return Object.assign(state, {
    routes,
    upgrade,
    /** A phone that scanned a code is "pending"; one that entered a direct code is "active" at once. */
    addPhone(mobileDeviceId: string, status: "pending" | "active" = "pending") {
      const grantId = randomUUID();
      grants.push({ grantId, mobileDeviceId, status });
      return {
        grantId,
        // The ws library takes closed sockets out of clients, so a socket that is still remembered
        // for the grant does not count once it has closed.
        isConnected: () => [...sockets.clients].some((socket) => socket === desktops.get(grantId)),
        send: (frame: LooseRecord) =>
          desktops.get(grantId)?.send(JSON.stringify({ mobileDeviceId, ...frame })),
      };
    },
    received: (type: string) => state.frames.filter((frame) => frame.type === type),
    hangUp() {
      for (const socket of sockets.clients) socket.terminate();
    },
  });
}
