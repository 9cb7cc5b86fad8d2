import type { ClientPolicy } from "../../shared/channels/index.ts";
import type { LooseRecord } from "../../shared/values/index.ts";
import { errorMessage, getLogger, recordDocument } from "../base/index.ts";
import { appVersion, userDataPath } from "../config/index.ts";
import { isOfService, type ServiceProfile, serviceBaseCandidates } from "./addresses.ts";
import {
  type CompletePolicy,
  defaultClientPolicy,
  edgeToRetry,
  isBootstrapDue,
  normalizeClientPolicy,
  pinPolicyToServiceBase,
} from "./client-policy.ts";
import { askInTurn, exchange } from "./exchange.ts";
import { expiryOf } from "./gateway-token.ts";
import type { Device, Fetch, ServiceClient, ServiceRequestOptions, ServiceResult } from "./types.ts";

/** These do no harm when they arrive twice. */
const EDGE_FALLBACK_SAFE_POST_PATHS = ["/api/devices/register", "/api/client/config", "/api/usage/summary"];

const log = getLogger("service");

/** Knows where requests go, by the policy that the service hands out, and sends them. */
export function createServiceClient(profile: ServiceProfile, device: Device, fetch: Fetch): ServiceClient {
  const policyFile = recordDocument(() => userDataPath("client-bootstrap-policy.json"));
  const commonHeaders = {
    "Content-Type": "application/json",
    ...(profile.regionHint && { "X-Tovix-Region": profile.regionHint }),
  };
  let held: CompletePolicy | undefined;
  let bootstrapping: Promise<ClientPolicy> | null = null;

  function getClientPolicy(): CompletePolicy {
    held ??= readStoredPolicy() ?? defaultClientPolicy(profile);
    return held;
  }

  /** The file is a cache: one that cannot be used is not worth a word to the user. */
  function readStoredPolicy(): CompletePolicy | null {
    const read = policyFile.inspect();
    if (read.state !== "ok" || !isOfService(profile, read.value)) return null;
    const { service: _service, ...stored } = read.value;
    if (!stored.apiBaseUrl || expiryOf(stored.expiresAt) <= Date.now()) return null;
    return normalizeClientPolicy(profile, stored, "cache");
  }

  function storeClientPolicy(raw: LooseRecord): CompletePolicy {
    held = { ...normalizeClientPolicy(profile, raw, "remote"), receivedAt: new Date().toISOString() };
    try {
      policyFile.write({ ...held, service: profile.id });
    } catch (error) {
      log.warn("the client policy holds for this run only: %s", errorMessage(error));
    }
    return held;
  }

  async function bootstrap(): Promise<ClientPolicy> {
    const firstBase = edgeToRetry(profile, getClientPolicy()) || profile.configuredBase;
    const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
    const headers = {
      ...commonHeaders,
      "X-Tovix-Device-Id": device.getDeviceId(),
      "X-Tovix-App-Version": appVersion(),
      "X-Tovix-Platform": process.platform,
      ...(timeZone && { "X-Tovix-Timezone": timeZone }),
    };
    const answer = await askInTurn(serviceBaseCandidates(profile, firstBase), "BOOTSTRAP_FAILED", (base) =>
      exchange(fetch, `${base}/api/client/bootstrap`, { headers }),
    );
    if (!answer.ok) return { ...getClientPolicy(), ...answer };
    const { json, base } = answer;
    return storeClientPolicy(base === firstBase ? json : pinPolicyToServiceBase(json, base));
  }

  /** Callers join a bootstrap under way, so an older answer never replaces a newer one. */
  async function refreshClientBootstrap({ force = false } = {}): Promise<ClientPolicy> {
    if (!force && !isBootstrapDue(profile, getClientPolicy(), Date.now())) return getClientPolicy();
    bootstrapping ??= bootstrap().finally(() => {
      bootstrapping = null;
    });
    return bootstrapping;
  }

  const requestBase = () => (profile.isFixed ? profile.configuredBase : getClientPolicy().apiBaseUrl);

  async function serviceFetch(pathname: string, options: ServiceRequestOptions = {}): Promise<ServiceResult> {
    const method = (options.method ?? "GET").toUpperCase();
    const mayRepeat =
      method === "GET" || EDGE_FALLBACK_SAFE_POST_PATHS.includes(pathname.split("?")[0] ?? "");
    const bases = serviceBaseCandidates(profile, requestBase()).slice(0, mayRepeat ? undefined : 1);
    const answer = await askInTurn(bases, "SERVICE_REQUEST_FAILED", async (base) => {
      const signature = await device.requestSignatureHeaders(method, pathname, options.body ?? "");
      const headers = new Headers({ ...commonHeaders, ...signature });
      for (const [name, value] of Object.entries(options.headers ?? {})) headers.set(name, value);
      return exchange(fetch, `${base}${pathname}`, { ...options, method, headers });
    });
    return answer.ok ? { ok: true, json: answer.json } : answer;
  }

  return {
    getClientPolicy,
    refreshClientBootstrap,
    getServiceSettings: () => ({
      ok: true,
      apiBaseUrl: requestBase(),
      configurable: false,
      policy: getClientPolicy(),
    }),
    configuredServiceApiBaseUrl: () => profile.configuredBase,
    serviceFetch,
    proxyAwareFetch: fetch,
  };
}
