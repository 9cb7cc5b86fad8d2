/*
 * Runs an HTTP service inside the test and lets the test bend its answers. A request is read and
 * recorded, then meets the oldest seam queued for its path, if there is one; the answer behind it
 * checks the device's signature before it looks for a route. Routes read the returned state at
 * each request, so a test can swap a configuration, delete a token or add a pack meanwhile.
 * WebSocket upgrades go to the relay, which accepts the same tokens.
 */
import { createHash, randomUUID } from "node:crypto";
import { createServer } from "node:http";
import { text } from "node:stream/consumers";
import {
  answerByRoutes,
  configReply,
  LOCAL_CONFIG,
  LOCAL_ROUTES,
  policyReply,
  type Reply,
  type RouteRequest,
  type Routes,
  refusal,
  sendReply,
  success,
} from "../../src/local-service/index.ts";
import {
  createSigningKeys,
  signDetached,
  stableStringify,
  verifyDetached,
} from "../../src/main/base/index.ts";
import { GATEWAY_TOKEN_PREFIX } from "../../src/main/service/index.ts";
import { fieldsOf, type LooseRecord, textOf } from "../../src/shared/values/index.ts";
import { listenOnLoopback } from "../../src/shell/loopback/index.ts";
import { createRelay } from "./relay.ts";

export const SMS_CODE = "246810";

export type ServiceRequest = Omit<RouteRequest, "params">;

/** Stands between a request and its answer. Null hangs up without one. */
export type Seam = (
  answer: () => Promise<Reply>,
  request: ServiceRequest,
) => Reply | null | Promise<Reply | null>;

/**
 * Never calls the answer, so neither the signature check nor the route runs: a login refused this
 * way issues no tokens.
 */
export const refuse =
  (code: string, status: number): Seam =>
  () =>
    refusal(code, status);
export const hangUp: Seam = () => null;
/** The answer is made at once, and sent when `until` has settled. */
export const delay =
  (until: Promise<unknown>): Seam =>
  async (answer) =>
    (await Promise.all([answer(), until]))[0];
/** Replaces members of an answer after it was signed. */
export const tamper =
  (members: LooseRecord): Seam =>
  async (answer) => {
    const reply = await answer();
    return "json" in reply ? { json: { ...reply.json, ...members } } : reply;
  };

/**
 * The random id keeps tokens of the same moment distinct. The default life is 60 * 60,000 ms, one
 * hour; a negative one gives a token that has already expired.
 */
export function gatewayToken(lifeMs = 60 * 60_000): string {
  const payload = JSON.stringify({ expiresAt: new Date(Date.now() + lifeMs).toISOString() });
  return `${GATEWAY_TOKEN_PREFIX}${Buffer.from(payload).toString("base64url")}.${randomUUID()}`;
}

export interface BenchServiceOptions {
  /** Where the account's model is. */
  gatewayUrl?: string;
  /** More routes, or others in place of the bench's own. */
  routes?: Routes;
}

/**
 * The local service as a publisher would run it: with accounts and a model for those who sign in, and open to every
 * request that a registered device signed. A user's id is "user-" and the phone number.
 */
export async function startService({ gatewayUrl = "http://127.0.0.1:1", routes }: BenchServiceOptions = {}) {
  const keys = createSigningKeys();
  // Queues by path, without the query. A seam is taken off when used, so the request after the
  // last one gets the plain answer.
  const seams = new Map<string, Seam[]>();
  const requests: ServiceRequest[] = [];
  const state = {
    /** Public keys by device id. */
    devices: new Map<string, string>(),
    /** Refresh and access tokens that hold. */
    tokens: new Set<string>(),
    /** The archives of the runtime packs that it offers, by pack id. */
    packs: new Map<string, Uint8Array>(),
    accessSeconds: 3600,
    deviceConfig: { effectiveConfig: LOCAL_CONFIG } as Parameters<typeof configReply>[1],
    accountConfig: { effectiveConfig: accountConfig(gatewayUrl) } as Parameters<typeof configReply>[1],
  };
  const issue = () => {
    const token = randomUUID();
    state.tokens.add(token);
    return token;
  };
  // The client is told accessSeconds, but nothing here drops a token when that time is over: a
  // test that wants it refused deletes it from tokens. A refresh leaves the refresh token valid.
  const access = () => ({ accessToken: issue(), expiresIn: state.accessSeconds });
  const member = ({ body }: ServiceRequest, name: string) => textOf(fieldsOf(body)[name]);
  // Registering and rotating both overwrite the device's key. A rotation is still checked against
  // the old key, because the signature is verified before the route runs.
  const takeKey = (name: string) => (request: ServiceRequest) => {
    state.devices.set(member(request, "deviceId"), member(request, name));
    return success();
  };

  const relay = createRelay((token) => state.tokens.has(token));
  // Later entries win: the bench's routes replace local ones of the same name, and the caller's
  // replace either.
  const allRoutes: Routes = {
    ...LOCAL_ROUTES,
    ...relay.routes,
    "GET /api/client/bootstrap": (request) => policyReply(request, { account: true, accountLogin: true }),
    "POST /api/devices/register": takeKey("publicKey"),
    "POST /api/devices/rotate-key": takeKey("newPublicKey"),
    "POST /api/client/config": (request) =>
      configReply(
        request,
        state.tokens.has(member(request, "accountAccessToken")) ? state.accountConfig : state.deviceConfig,
      ),
    "POST /api/auth/sms/send": () => success(),
    "POST /api/auth/sms/login": (request) => {
      if (member(request, "code") !== SMS_CODE) return refusal("SMS_CODE_INVALID", 400);
      const phone = member(request, "phone");
      return success({ ...access(), refreshToken: issue(), user: { id: `user-${phone}`, phoneE164: phone } });
    },
    "POST /api/auth/session/refresh": (request) =>
      state.tokens.has(member(request, "refreshToken")) ? success(access()) : refusal("SESSION_EXPIRED", 401),
    "POST /api/auth/session/logout": (request) => {
      state.tokens.delete(member(request, "refreshToken"));
      return success();
    },
    "GET /api/enterprise/organizations": ({ headers }) =>
      state.tokens.has(textOf(headers.authorization).replace("Bearer ", ""))
        ? success({ organizations: [{ id: "org-1", name: "Acme" }] })
        : refusal("UNAUTHORIZED", 401),
    "GET /api/runtime-packs/artifact": ({ url: asked, baseUrl }) => {
      const id = asked.searchParams.get("pack") ?? "";
      const bytes = state.packs.get(id);
      if (!bytes) return refusal("RUNTIME_PACK_NOT_FOUND", 404);
      // Hash and size describe the bytes held now, so a pack replaced before the download no
      // longer matches them.
      const sha256 = createHash("sha256").update(bytes).digest("hex");
      const address = `${baseUrl}/downloads/packs/${id}`;
      return success({ artifact: { url: address, sha256, version: "1.0.0", size: bytes.length } });
    },
    "GET /downloads/packs/:id": ({ params }) => {
      const bytes = state.packs.get(params.id ?? "");
      return bytes ? { bytes, mediaType: "application/octet-stream" } : refusal("NOT_FOUND", 404);
    },
    ...routes,
  };

  function refuseStranger(request: ServiceRequest): Reply | null {
    const { pathname } = request.url;
    const isOpen = ["/api/client/bootstrap", "/api/skills/registry"].includes(pathname);
    if (isOpen || pathname.startsWith("/downloads/")) return null;
    const header = (name: string) => textOf(request.headers[`x-tovix-${name}`]);
    // A device that registers has no stored key yet, so its signature is checked against the key
    // in its own body. Others are looked up by the device id in their header.
    const key =
      pathname === "/api/devices/register"
        ? member(request, "publicKey")
        : state.devices.get(header("device-id"));
    if (!key) return refusal("DEVICE_KEY_NOT_REGISTERED", 401);
    // Hashes the parsed body as stableStringify writes it, not the bytes received, so the sender
    // has to serialise it in the same way. An empty body counts as empty text.
    const bodyHash = createHash("sha256")
      .update(request.body ? stableStringify(request.body) : "")
      .digest("hex");
    const signed = {
      method: request.method,
      pathname,
      timestamp: header("timestamp"),
      nonce: header("nonce"),
      bodyHash,
    };
    const isSigned = header("body-sha256") === bodyHash && verifyDetached(signed, header("signature"), key);
    return isSigned ? null : refusal("DEVICE_SIGNATURE_INVALID", 401);
  }

  // Not behind the loopback helper: the application is a stranger here, and has no secret of this server.
  const server = createServer(async (incoming, response) => {
    const body = await text(incoming).catch(() => "");
    // JSON is parsed only under exactly "application/json"; with a charset added, the body stays
    // text. An empty body is left alone, since JSON.parse would throw on it.
    const request: ServiceRequest = {
      method: incoming.method ?? "GET",
      url: new URL(`${url}${incoming.url}`),
      headers: incoming.headers,
      body: incoming.headers["content-type"] === "application/json" && body ? JSON.parse(body) : body,
      baseUrl: url,
      sign: (payload) => signDetached(payload, keys.privateKey),
    };
    // Recorded before a seam acts, so asked also returns requests that were refused or hung up on.
    requests.push(request);
    const answer = async () => refuseStranger(request) ?? answerByRoutes(allRoutes, request);
    const seam = seams.get(request.url.pathname)?.shift();
    const reply = await (seam ? seam(answer, request) : answer());
    if (reply) sendReply(response, reply);
    else response.destroy();
  });
  // Node sends upgrades here and not to the handler above, so they are not recorded, meet no seam
  // and need no device signature.
  server.on("upgrade", relay.upgrade);
  const { port, close } = await listenOnLoopback(server);
  // The handler above may use this although it is declared later: it runs only when a request
  // comes, and the port is first known here.
  const url = `http://127.0.0.1:${port}`;

  return Object.assign(state, {
    url,
    publicKey: keys.publicKey,
    /** Makes an application use this service. */
    env: { TOVIX_SERVICE_API_BASE_URL: url, TOVIX_PUBLISHER_PUBLIC_KEY: keys.publicKey },
    asked: (pathname: string) => requests.filter((request) => request.url.pathname === pathname),
    /** Each seam takes one of the next requests to the path. */
    next: (pathname: string, ...queued: Seam[]) =>
      void seams.set(pathname, [...(seams.get(pathname) ?? []), ...queued]),
    relay,
    stop() {
      // An open upgraded socket keeps a Node server from finishing its close, so the relay's
      // connections go first.
      relay.hangUp();
      return close();
    },
  });
}

function accountConfig(gatewayUrl: string): LooseRecord {
  const env = {
    TOVIX_API_BASE_URL: gatewayUrl,
    TOVIX_API_KEY: gatewayToken(),
    TOVIX_MODEL: "account-model",
    TOVIX_OPENCODE_PROTOCOL: "openai",
  };
  // These presets replace the local models as a whole. They are built once at the start, so their
  // token expires an hour later.
  return { ...LOCAL_CONFIG, models: { presets: [{ id: "standard", label: "Account model", env }] } };
}
