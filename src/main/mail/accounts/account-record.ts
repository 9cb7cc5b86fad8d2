/*
 * Turns loose account input into the record that is stored, and a stored record into the view that
 * may be shown. A save passes the raw fields, the record it replaces and the freshly sealed
 * secrets through normalizeAccount, which checks the common fields and then branches into password
 * or OAuth accounts. Each branch decides what it may carry over from the former record, because a
 * secret or token fits only the servers, mailbox or client it was given for. Nothing is sealed or
 * written here.
 */
import { randomUUID } from "node:crypto";
import type { MailEndpoint, MailProvider, PublicMailAccount } from "../../../shared/channels/index.ts";
import { fieldsOf, isPlainRecord, type LooseRecord, plainText } from "../../../shared/values/index.ts";
import type { ProtectedSecret } from "../../secrets/index.ts";
import { isMailAddress } from "../addresses.ts";
import { MailError } from "../mail-error.ts";
import { providerConfig } from "../oauth/providers.ts";
import type { OAuthAccount, PasswordAccount } from "../types.ts";

/**
 * Secrets appear only in sealed form. The secretSet flag is left out because publicAccount derives
 * it from secretProtected.
 */
export type StoredAccount = (Omit<PasswordAccount, "secretSet"> | Omit<OAuthAccount, "secretSet">) & {
  readonly secretProtected: ProtectedSecret | null;
  readonly tokenProtected?: ProtectedSecret | null;
  readonly clientSecretProtected?: ProtectedSecret | null;
};

/** The sealed forms of newly given secrets; null for one that was left blank. */
interface NewSecrets {
  readonly secret: ProtectedSecret | null;
  readonly clientSecret: ProtectedSecret | null;
}

const PROVIDERS: readonly MailProvider[] = ["imap-smtp", "gmail", "outlook", "microsoft-365"];
/**
 * Used when a port is missing, blank or 0.
 */
const DEFAULT_PORTS = { imap: 993, smtp: 465 };
const MAX_NAME_LENGTH = 80;

/**
 * Turns "c/d" into "c_d", so two spellings can name the same account. An empty result makes
 * normalizeAccount create a new id.
 */
export const accountIdOf = (value: unknown): string => plainText(value).replace(/[^\w.:-]/g, "_");

/** The only view of an account that leaves the main process. */
export function publicAccount(
  stored: StoredAccount & { secret?: unknown; token?: unknown },
): PublicMailAccount {
  // Sealed and plain secrets are both taken out by name, so a new secret field has to be added
  // here or it would be shown.
  const { secretProtected, tokenProtected: _sealed, clientSecretProtected: _client, ...others } = stored;
  const { secret: _secret, token: _token, ...shown } = others;
  return { ...shown, senderName: stored.senderName ?? "", secretSet: Boolean(secretProtected?.data) };
}

/** The record that a save leaves. Throws for the first broken rule. */
export function normalizeAccount(
  raw: LooseRecord,
  previous: StoredAccount | undefined,
  { secret, clientSecret }: NewSecrets,
): StoredAccount {
  const named = plainText(raw.provider).trim();
  const provider = PROVIDERS.find((known) => known === named);
  if (!provider) throw new Error(`unsupported mail provider: ${named || "(empty)"}`);
  const account = plainText(raw.account).trim();
  if (!isMailAddress(account)) throw new MailError("address", "mail account email is invalid");
  const now = new Date().toISOString();
  const id = accountIdOf(raw.id) || `mail_${randomUUID()}`;
  // A blank label keeps the former one. The fallback is chosen before trimming, and the cut to 80
  // comes last.
  const label = (plainText(raw.label) || previous?.label || "").trim().slice(0, MAX_NAME_LENGTH);
  const common = {
    // Without a name it is called by its address, also once that was corrected.
    label: label && label !== previous?.account ? label : account,
    senderName: (plainText(raw.senderName) || previous?.senderName || "").trim().slice(0, MAX_NAME_LENGTH),
    account,
    createdAt: previous?.createdAt ?? now,
    updatedAt: now,
    enabled: raw.enabled !== false,
    metadata: { ...fieldsOf(raw.metadata) },
  };

  if (provider === "imap-smtp") {
    // An account that was OAuth before has no former endpoints or password to offer, so both must
    // be given anew.
    const former = previous?.authType === "password" ? previous : undefined;
    // A given endpoint replaces the former one whole. With only a host in it, the port falls back
    // to 993 instead of the stored port.
    const imap = normalizeEndpoint("imap", raw.imap ?? former?.imap);
    const smtp = normalizeEndpoint("smtp", raw.smtp ?? former?.smtp);
    // The stored one goes to no other server unless the user types it again.
    const knownHosts = [former?.imap.host, former?.smtp.host];
    // Both hosts must be among the former two. For a new account the known hosts are undefined and
    // nothing matches, so a secret has to be given.
    const staysThere = [imap, smtp].every(({ host }) => knownHosts.includes(host));
    const secretProtected = secret ?? (staysThere ? former?.secretProtected : null);
    if (!secretProtected) throw new MailError("secret", "IMAP/SMTP account secret is required");
    return {
      id,
      provider,
      ...common,
      authType: "password",
      status: "untested",
      imap,
      smtp,
      secretProtected,
    };
  }

  // Settings, token and client secret carry over from an OAuth record only.
  const former = previous?.authType === "oauth2" ? previous : undefined;
  // As with endpoints, given settings replace the stored ones as a whole: a record without
  // tenantId clears it.
  const given = fieldsOf(isPlainRecord(raw.oauth) ? raw.oauth : former?.oauth);
  const oauth = {
    clientId: plainText(given.clientId).trim(),
    tenantId: plainText(given.tenantId).trim(),
    redirectUri: plainText(given.redirectUri).trim(),
    scopes: Array.isArray(given.scopes)
      ? given.scopes.map(plainText).filter(Boolean)
      : providerConfig(provider).defaultScopes,
  };
  // It opens the mailbox of the former address.
  const isSameMailbox =
    former?.provider === provider && former.account.toLowerCase() === account.toLowerCase();
  const tokenProtected = (isSameMailbox && former.tokenProtected) || null;
  // The status without a token: a client id is enough for "configured".
  const unconnected = oauth.clientId ? "configured" : "needs-config";
  return {
    ...{ id, provider, ...common },
    authType: "oauth2",
    status: tokenProtected?.data ? "connected" : unconnected,
    oauth,
    secretProtected: previous?.secretProtected ?? null,
    tokenProtected,
    // A client's secret fits no other client.
    clientSecretProtected:
      clientSecret ?? (former?.oauth.clientId === oauth.clientId ? former.clientSecretProtected : null),
    connectedAt: former?.connectedAt ?? null,
  };
}

/**
 * Checks one server's settings and fills in the defaults. Throws a MailError that names the field
 * at fault.
 */
function normalizeEndpoint(name: keyof typeof DEFAULT_PORTS, value: unknown): MailEndpoint {
  const given = fieldsOf(value);
  const host = plainText(given.host).trim();
  if (!host) throw new MailError("host", `${name} host is required`);
  // The colon is refused too, so "smtp.example.test:465" fails and the port must come in its own
  // field.
  if (/[/:\\\s]/.test(host)) throw new MailError("host", `${name} host must be a hostname, not a URL`);
  // Text is accepted: "587" becomes 587, and a blank text becomes 0 and so the default. "soon"
  // becomes NaN, which fails the integer check below.
  const asked = Number(given.port ?? 0);
  const port = asked === 0 ? DEFAULT_PORTS[name] : asked;
  if (!Number.isInteger(port) || port < 1 || port > 65_535)
    throw new MailError("port", `${name} port is invalid`);
  // Encryption stays on unless it is refused with exactly false; a missing value counts as true.
  return { host, port, secure: given.secure !== false };
}
