import type { MailAccountStore } from "../accounts/account-store.ts";
import type { Fetch } from "../types.ts";
import { refreshOAuthToken } from "./tokens.ts";

const EXPIRY_MARGIN_MS = 60_000;

/**
 * Answers a fresh access token of an account. Some providers take a refresh token only once, so calls that overlap
 * share one refresh, and its result is stored before anything is done with it.
 */
export function createAccessTokens(store: MailAccountStore, fetch: Fetch): (id: string) => Promise<string> {
  const running = new Map<string, Promise<string>>();

  async function ensureAccessToken(id: string): Promise<string> {
    const account = await store.getAccountWithSecret(id);
    if (account?.authType !== "oauth2" || !account.token?.accessToken)
      throw new Error("OAuth account is not authorized");
    if (account.token.expiresAt > Date.now() + EXPIRY_MARGIN_MS) return account.token.accessToken;
    const token = await refreshOAuthToken(account, account.token, fetch);
    await store.saveOAuthToken(id, token);
    return token.accessToken;
  }

  return (id) => {
    const answer = running.get(id) ?? ensureAccessToken(id).finally(() => running.delete(id));
    running.set(id, answer);
    return answer;
  };
}
