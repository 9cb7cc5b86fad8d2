import {
  createSigningKeys,
  type LoopbackServer,
  signDetached,
  startLoopbackServer,
} from "../main/base/index.ts";
import { LOCAL_ROUTES } from "./local-routes.ts";
import { answerByRoutes, type Routes, sendReply } from "./routes.ts";

/**
 * The one address by which the application knows this service, whatever the port of a start. Nothing can listen on
 * port 0, so a request that misses `LocalService.fetch` fails on this machine.
 */
export const LOCAL_SERVICE_URL = "http://127.0.0.1:0";

/** Room for the largest report that a client sends, so that it gets the refusal which it understands. */
const MAX_BODY_BYTES = 8 * 1024 * 1024;

/** Stands in for the publisher's service. It listens from the first request on. */
export class LocalService {
  /** New at each start and never stored, so no key store is needed. A signature is checked when it arrives. */
  readonly #keys = createSigningKeys();
  readonly #routes: Routes;
  #server: Promise<LoopbackServer> | null = null;
  #isClosed = false;

  constructor(routes: Routes = LOCAL_ROUTES) {
    this.#routes = routes;
  }

  get publicKey(): string {
    return this.#keys.publicKey;
  }

  serves(url: string | URL): boolean {
    return new URL(url).origin === LOCAL_SERVICE_URL;
  }

  /** Sends a request for an address below `LOCAL_SERVICE_URL` to the port of this start, with its secret. */
  async fetch(url: string | URL, options: RequestInit = {}): Promise<Response> {
    const server = await this.#listen();
    const { pathname, search } = new URL(url);
    const headers = new Headers(options.headers);
    headers.set("Authorization", `Bearer ${server.secret}`);
    return fetch(`${server.url}${pathname}${search}`, { ...options, headers });
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    await (await this.#server)?.close();
  }

  #listen(): Promise<LoopbackServer> {
    if (this.#isClosed) throw new Error("The local service has ended.");
    const own = {
      baseUrl: LOCAL_SERVICE_URL,
      sign: (payload: unknown) => signDetached(payload, this.#keys.privateKey),
    };
    this.#server ??= startLoopbackServer({
      name: "local service",
      maxBodyBytes: MAX_BODY_BYTES,
      answer: async (request, response) =>
        sendReply(response, await answerByRoutes(this.#routes, { ...request, ...own })),
    }).catch((error: unknown) => {
      this.#server = null;
      throw error;
    });
    return this.#server;
  }
}
