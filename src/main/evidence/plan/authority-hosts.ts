import { isUrl } from "../../../shared/addresses/index.ts";
import { cleanText, distinct, listOf } from "../../../shared/values/index.ts";

const MAX_AUTHORITY_HOSTS = 12;
const MAX_HOST_CHARS = 300;

/** Bare host names, from however a model wrote them: with a scheme, a wildcard, a port or a path. */
export function normalizeAuthorityHosts(hosts: unknown): string[] {
  return distinct(listOf(hosts).map(normalizeAuthorityHost).filter(Boolean)).slice(0, MAX_AUTHORITY_HOSTS);
}

function normalizeAuthorityHost(value: unknown): string {
  const text = cleanText(value, MAX_HOST_CHARS).replace(/^\*\./, "");
  return bareHostOf(text.includes("://") ? text : `https://${text}`);
}

function bareHostOf(url: string): string {
  return isUrl(url) ? new URL(url).hostname.toLowerCase().replace(/^www\.|\.$/g, "") : "";
}
