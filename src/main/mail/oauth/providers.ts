/*
 * Gives the endpoints, default scopes and further query parameters for Google when the provider is
 * "gmail", and for Microsoft's identity platform otherwise.
 */
import type { OAuthProvider } from "../types.ts";

interface ProviderConfig {
  readonly authorizationEndpoint: string;
  readonly tokenEndpoint: string;
  readonly defaultScopes: string[];
  readonly furtherParameters: Readonly<Record<string, string>>;
}

export function providerConfig(provider: OAuthProvider, tenantId = ""): ProviderConfig {
  // Returns before the tenant is looked at, so `tenantId` has no effect for Gmail.
  if (provider === "gmail") {
    return {
      authorizationEndpoint: "https://accounts.google.com/o/oauth2/v2/auth",
      tokenEndpoint: "https://oauth2.googleapis.com/token",
      defaultScopes: ["readonly", "modify", "send"].map(
        (name) => `https://www.googleapis.com/auth/gmail.${name}`,
      ),
      furtherParameters: { access_type: "offline", prompt: "consent" },
    };
  }
  // An empty tenant becomes "common". Encoding keeps the tenant one step of the path: "a/b" gives
  // "a%2Fb".
  const base = `https://login.microsoftonline.com/${encodeURIComponent(tenantId || "common")}/oauth2/v2.0`;
  return {
    authorizationEndpoint: `${base}/authorize`,
    tokenEndpoint: `${base}/token`,
    defaultScopes: ["Mail.Read", "Mail.ReadWrite", "Mail.Send", "offline_access"],
    furtherParameters: {},
  };
}
