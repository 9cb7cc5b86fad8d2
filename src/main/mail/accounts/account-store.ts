import type { PublicMailAccount } from "../../../shared/channels/index.ts";
import {
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  numberOf,
  plainText,
  recordsOf,
  textOf,
} from "../../../shared/values/index.ts";
import { JsonDocument, OWNER_ONLY } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import type { Secrets } from "../../secrets/index.ts";
import type { AccountWithSecret, OAuthTokenSet } from "../types.ts";
import { accountIdOf, normalizeAccount, publicAccount, type StoredAccount } from "./account-record.ts";

/**
 * The user's mail accounts, and the only place that unseals their secrets. Each call reads the file anew. A change
 * that cannot be sealed or written throws, and leaves the file as it was.
 */
export interface MailAccountStore {
  listAccountsPublic(): PublicMailAccount[];
  getAccount(id: string): PublicMailAccount | null;
  getAccountWithSecret(id: string): Promise<AccountWithSecret | null>;
  /** A blank secret keeps the stored one. Makes no connection. */
  saveAccount(raw: unknown): Promise<PublicMailAccount>;
  /** Whether its servers let it in, as a test or the last failure shows. Changes nothing when the account was saved anew since. */
  saveLoginOutcome(tried: PublicMailAccount, status: "connected" | "failed"): void;
  saveOAuthToken(id: string, token: OAuthTokenSet): Promise<PublicMailAccount>;
  removeAccount(id: string): boolean;
}

const defaultMailAccountsPath = () => userDataPath("mail-accounts.json");

export function createMailAccountStore(secrets: Secrets, file = defaultMailAccountsPath): MailAccountStore {
  const document = new JsonDocument({ file, parse: parseAccounts, mode: OWNER_ONLY, backup: "same" });
  const list = () => document.readOr({ version: 1, accounts: [] }).accounts;
  const find = (id: string) => list().find((account) => account.id === id);
  const change = (next: (accounts: StoredAccount[]) => StoredAccount[]) =>
    document.update((stored) => ({ version: 1, accounts: next(stored?.accounts ?? []) }));

  function put(account: StoredAccount): PublicMailAccount {
    change((accounts) => {
      const place = accounts.findIndex(({ id }) => id === account.id);
      return place < 0 ? [...accounts, account] : accounts.map((old, at) => (at === place ? account : old));
    });
    return publicAccount(account);
  }

  return {
    listAccountsPublic: () => list().map(publicAccount),
    getAccount(id) {
      const stored = find(id);
      return stored ? publicAccount(stored) : null;
    },
    async getAccountWithSecret(id) {
      const stored = find(id);
      if (!stored) return null;
      const secret = await secrets.unprotectSecret(stored.secretProtected);
      const token = await secrets.unprotectJson(stored.tokenProtected);
      const clientSecret = await secrets.unprotectSecret(stored.clientSecretProtected ?? null);
      return { ...publicAccount(stored), secret, clientSecret, token: token && tokenSetOf(token) };
    },
    // Both saves seal first, so that nothing waits between reading the record and writing it.
    async saveAccount(raw) {
      if (!isPlainRecord(raw)) throw new Error("mail account is required");
      const hasPassword = plainText(raw.provider).trim() === "imap-smtp";
      const given = {
        secret: hasPassword ? await secrets.protectSecret(plainText(raw.secret)) : null,
        clientSecret: await secrets.protectSecret(plainText(fieldsOf(raw.oauth).clientSecret)),
      };
      return put(normalizeAccount(raw, find(accountIdOf(raw.id)), given));
    },
    saveLoginOutcome({ id, updatedAt }, status) {
      const stored = find(id);
      const isSame = stored?.authType === "password" && stored.updatedAt === updatedAt;
      if (isSame && stored.status !== status) put({ ...stored, status });
    },
    async saveOAuthToken(id, token) {
      const tokenProtected = await secrets.protectJson(token);
      const stored = find(id);
      if (stored?.authType !== "oauth2") throw new Error("mail account not found");
      const now = new Date().toISOString();
      return put({ ...stored, status: "connected", tokenProtected, connectedAt: now, updatedAt: now });
    },
    removeAccount(id) {
      if (!find(id)) return false;
      change((accounts) => accounts.filter((account) => account.id !== id));
      return true;
    },
  };
}

function parseAccounts(content: unknown): { version: 1; accounts: StoredAccount[] } | undefined {
  const { accounts } = fieldsOf(content);
  if (!Array.isArray(accounts)) return undefined;
  // Only this store writes them. One that was spoiled by hand fails when it is used, and can be removed.
  return { version: 1, accounts: recordsOf(accounts) as StoredAccount[] };
}

const tokenSetOf = (token: LooseRecord): OAuthTokenSet => ({
  accessToken: textOf(token.accessToken),
  refreshToken: textOf(token.refreshToken),
  tokenType: textOf(token.tokenType),
  scope: textOf(token.scope),
  expiresAt: numberOf(token.expiresAt) ?? 0,
});
