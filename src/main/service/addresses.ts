import { isLoopbackUrl, isUrl } from "../../shared/addresses/index.ts";
import { fieldsOf, firstText, textOf } from "../../shared/values/index.ts";
import type { AppEdition } from "../config/index.ts";

/** Which service is in use and where it is. Every base is normalized, and empty unless it is safe to send secrets to. */
export interface ServiceProfile {
  /** Stands in all that is stored of this service, so that it is never taken for another's. */
  readonly id: string;
  /** Takes over what a release stored that did not yet name the service in its records. */
  readonly ownsUnnamedRecords: boolean;
  /** Where requests go until the service names another base. */
  readonly configuredBase: string;
  /** The configured base is used for everything, whatever the service says. */
  readonly isFixed: boolean;
  readonly primaryBase: string;
  /** Requests that get no answer here may be repeated at the primary base. */
  readonly overseasBase: string;
  readonly regionHint: "china" | "uae" | "";
  /** Holds until the service says otherwise. */
  readonly hasAccounts: boolean;
  /** Holds over what the service says. */
  readonly forcesAccounts: boolean;
}

type Environment = Readonly<Record<string, string | undefined>>;

const REGION_HINTS = new Map<string, ServiceProfile["regionHint"]>([
  ...["uae", "ae", "are", "overseas"].map((name) => [name, "uae"] as const),
  ...["china", "cn", "domestic"].map((name) => [name, "china"] as const),
]);

/** A loop, since a pattern for the slashes at the end is slow on a long run of them. */
export function normalizeBaseUrl(value: unknown): string {
  let base = textOf(value).trim();
  while (base.endsWith("/")) base = base.slice(0, -1);
  return base;
}

/** Codes and tokens travel to a base, so plain http is for this machine only. Empty for any other. */
export function secureBaseUrl(value: unknown): string {
  const base = normalizeBaseUrl(value);
  if (!isUrl(base)) return "";
  const url = new URL(base);
  return url.protocol === "https:" || (url.protocol === "http:" && isLoopbackUrl(base)) ? base : "";
}

/**
 * The service that the environment or the edition names; null when neither does. A publisher with two regions gives
 * their bases in the edition file, as `serviceRegions: { china, uae }`.
 */
export function readServiceProfile(env: Environment, edition: AppEdition): ServiceProfile | null {
  const explicit = normalizeBaseUrl(firstText(env.TOVIX_SERVICE_API_BASE_URL, env.SERVICE_API_BASE_URL));
  const regions = fieldsOf(edition.serviceRegions);
  const [ofEdition, primary, overseas] = [edition.serviceApiBaseUrl, regions.china, regions.uae].map(
    normalizeBaseUrl,
  );
  const id = firstText(explicit, primary, ofEdition, overseas);
  if (!id) return null;

  const hint = firstText(env.TOVIX_CLIENT_REGION, env.CLIENT_REGION).trim().toLowerCase();
  const regionHint = REGION_HINTS.get(hint) ?? "";
  const configured = firstText(
    explicit,
    regionHint === "uae" && overseas,
    ofEdition,
    edition.id === "overseas" && overseas,
    id,
  );
  return {
    id,
    ownsUnnamedRecords: true,
    configuredBase: secureBaseUrl(configured),
    isFixed: Boolean(explicit),
    primaryBase: secureBaseUrl(primary),
    overseasBase: secureBaseUrl(overseas),
    regionHint,
    hasAccounts: edition.features.account !== false,
    forcesAccounts: /^(?:1|true|yes)$/i.test(env.TOVIX_FORCE_ACCOUNT?.trim() ?? ""),
  };
}

/** A service at one address that is known to have no accounts. */
export function fixedServiceProfile(id: string, base: string): ServiceProfile {
  return {
    id,
    ownsUnnamedRecords: false,
    configuredBase: base,
    isFixed: true,
    primaryBase: "",
    overseasBase: "",
    regionHint: "",
    hasAccounts: false,
    forcesAccounts: false,
  };
}

/** The bases to try, in order, for a request that may be repeated. */
export function serviceBaseCandidates(profile: ServiceProfile, base: string): string[] {
  if (!base) return [];
  const hasFallback = !profile.isFixed && base === profile.overseasBase && profile.primaryBase;
  return hasFallback ? [base, profile.primaryBase] : [base];
}

export function isOfService(profile: ServiceProfile, record: { readonly service?: unknown }): boolean {
  return record.service === undefined ? profile.ownsUnnamedRecords : record.service === profile.id;
}
