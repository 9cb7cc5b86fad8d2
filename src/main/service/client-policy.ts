import type { ClientPolicy } from "../../shared/channels/index.ts";
import { fieldsOf, firstText, type LooseRecord, textOf } from "../../shared/values/index.ts";
import { normalizeBaseUrl, type ServiceProfile, secureBaseUrl } from "./addresses.ts";

const AUTO_REGION_RECHECK_MS = 5 * 60_000;

/** The policy with the members that the client itself reads. */
export interface CompletePolicy extends ClientPolicy {
  source: "default" | "remote" | "cache";
  apiBaseUrl: string;
}

export function defaultClientPolicy(profile: ServiceProfile): CompletePolicy {
  return normalizeClientPolicy(profile, {}, "default");
}

/** Completes what the service said. A base that is unfit for secrets counts as not named. */
export function normalizeClientPolicy(
  profile: ServiceProfile,
  raw: LooseRecord,
  source: CompletePolicy["source"],
): CompletePolicy {
  const apiBaseUrl =
    secureBaseUrl(raw.apiBaseUrl) || secureBaseUrl(raw.gatewayBaseUrl) || profile.configuredBase;
  const gatewayBaseUrl = secureBaseUrl(raw.gatewayBaseUrl) || apiBaseUrl;
  return {
    schemaVersion: 1,
    expiresAt: "",
    ...raw,
    ok: raw.ok !== false,
    source,
    region: firstText(raw.region, profile.regionHint, "china"),
    apiBaseUrl,
    gatewayBaseUrl,
    modelGatewayBaseUrl:
      secureBaseUrl(raw.modelGatewayBaseUrl) || (gatewayBaseUrl && `${gatewayBaseUrl}/llm`),
    features: featuresOf(profile, fieldsOf(raw.features)),
    routing: {
      modelMode: "gateway",
      releaseChannel: "domestic",
      skillRegistry: "default",
      ...fieldsOf(raw.routing),
    },
  };
}

function featuresOf({ hasAccounts, forcesAccounts }: ServiceProfile, named: LooseRecord) {
  const features: Record<string, boolean> = { account: hasAccounts, accountLogin: hasAccounts, usage: true };
  for (const [name, isOn] of Object.entries(named)) if (typeof isOn === "boolean") features[name] = isOn;
  if (!features.accountLogin) features.account = false;
  return forcesAccounts ? { ...features, account: true, accountLogin: true } : features;
}

/** Keeps the client at the fallback base that answered, and notes the one to try again. */
export function pinPolicyToServiceBase(raw: LooseRecord, base: string): LooseRecord {
  const named = normalizeBaseUrl(firstText(raw.apiBaseUrl, raw.gatewayBaseUrl));
  if (named === base) return raw;
  const bases = { apiBaseUrl: base, gatewayBaseUrl: base, modelGatewayBaseUrl: `${base}/llm` };
  return { ...raw, ...bases, edgeFallbackFrom: named };
}

const matchesHint = ({ regionHint }: ServiceProfile, { region }: CompletePolicy) =>
  !regionHint || region.toLowerCase() === regionHint;

/** The base that failed at the last bootstrap and is asked first at the next; empty without one. */
export function edgeToRetry(profile: ServiceProfile, policy: CompletePolicy): string {
  return !profile.isFixed && matchesHint(profile, policy) ? secureBaseUrl(policy.edgeFallbackFrom) : "";
}

export function isBootstrapDue(profile: ServiceProfile, policy: CompletePolicy, now: number): boolean {
  const holds = policy.source !== "default" && Date.parse(textOf(policy.expiresAt)) > now;
  return (
    !holds ||
    !matchesHint(profile, policy) ||
    edgeToRetry(profile, policy) !== "" ||
    shouldRecheckAutomaticRegionPolicy(profile, policy, now)
  );
}

/** A client that the service put at the primary base by itself asks again, so that it can be moved. */
function shouldRecheckAutomaticRegionPolicy(profile: ServiceProfile, policy: CompletePolicy, now: number) {
  if (profile.regionHint || profile.isFixed) return false;
  if (policy.region.toLowerCase() !== "china" || policy.apiBaseUrl !== profile.primaryBase) return false;
  return now - (Date.parse(textOf(policy.receivedAt)) || 0) > AUTO_REGION_RECHECK_MS;
}
