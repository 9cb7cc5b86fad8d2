/*
 * Builds the address where the user grants access, then trades the code that comes back, or later
 * a refresh token, for a token set. Both trades end in the same POST to the provider's token
 * endpoint, and the account's settings are resolved anew for each call. Nothing is kept in
 * between: the caller holds the flow and has to bring the same redirect address, and the verifier
 * behind the challenge, along with the code.
 */
import { textOf } from "../../../shared/values/index.ts";
import type { Fetch, OAuthClient, OAuthTokenSet } from "../types.ts";
import { providerConfig } from "./providers.ts";
import { fetchJson } from "./request.ts";

/** What one authorization is told apart by. */
interface Flow {
  readonly redirectUri: string;
  readonly state: string;
  readonly challenge: string;
  readonly verifier: string;
}

function clientOf({ provider, oauth }: Pick<OAuthClient, "provider" | "oauth">) {
  if (!oauth.clientId) throw new Error("OAuth Client ID is required");
  const config = providerConfig(provider, oauth.tenantId);
  // An account's own scopes replace the defaults and are not added to them. For Microsoft such a
  // list needs "offline_access" itself, or no refresh token comes back.
  const scope = (oauth.scopes.length ? oauth.scopes : config.defaultScopes).join(" ");
  return { ...config, clientId: oauth.clientId, scope };
}

export function buildAuthorizationUrl(account: OAuthClient, { redirectUri, state, challenge }: Flow): string {
  const { authorizationEndpoint, clientId, scope, furtherParameters } = clientOf(account);
  const parameters = new URLSearchParams({
    ...{ client_id: clientId, response_type: "code", redirect_uri: redirectUri, scope, state },
    ...{ code_challenge: challenge, code_challenge_method: "S256" },
    ...furtherParameters,
  });
  return `${authorizationEndpoint}?${parameters}`;
}

export function exchangeOAuthCode(account: OAuthClient, code: string, flow: Flow, fetch: Fetch) {
  const { redirectUri, verifier } = flow;
  const grant = {
    grant_type: "authorization_code",
    code,
    redirect_uri: redirectUri,
    code_verifier: verifier,
  };
  return requestToken(account, grant, fetch, "OAuth token exchange failed");
}

export async function refreshOAuthToken(account: OAuthClient, { refreshToken }: OAuthTokenSet, fetch: Fetch) {
  if (!refreshToken) throw new Error("OAuth refresh token is missing");
  const grant = { grant_type: "refresh_token", refresh_token: refreshToken, scope: clientOf(account).scope };
  const token = await requestToken(account, grant, fetch, "OAuth token refresh failed");
  // An answer to a refresh may hold no new refresh token. The old one is then carried over, or the
  // next refresh would stop at the check above.
  return { ...token, refreshToken: token.refreshToken || refreshToken };
}

async function requestToken(
  account: OAuthClient,
  grant: Record<string, string>,
  fetch: Fetch,
  failed: string,
): Promise<OAuthTokenSet> {
  const { tokenEndpoint, clientId } = clientOf(account);
  const request = {
    method: "POST",
    headers: { "content-type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams({
      client_id: clientId,
      // Google gives one to desktop clients too, and refuses them without it.
      ...(account.clientSecret && { client_secret: account.clientSecret }),
      ...grant,
    }).toString(),
  };
  const answer = await fetchJson(fetch, tokenEndpoint, request, failed);
  // The page of a hotel's network answers 200 too, and must not replace a token that works.
  if (!textOf(answer.access_token)) throw new Error(`${failed}: the answer holds no token`);
  // Expiry is set a minute early, but at least 60 seconds ahead: 3600 gives 3540, and 90 gives 60.
  // A missing or unreadable lifetime counts as 3600.
  return {
    accessToken: textOf(answer.access_token),
    refreshToken: textOf(answer.refresh_token),
    tokenType: textOf(answer.token_type) || "Bearer",
    scope: textOf(answer.scope),
    expiresAt: Date.now() + Math.max(60, (Number(answer.expires_in) || 3600) - 60) * 1000,
  };
}
