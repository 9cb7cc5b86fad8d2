import { isUrl } from "../../shared/addresses/index.ts";
import type { WebCredential } from "../../shared/channels/index.ts";
import { isPlainRecord, type LooseRecord, plainText, recordsOf } from "../../shared/values/index.ts";
import { isHostAllowed, normalizeDomain } from "../../shared/web-systems/index.ts";
import { JsonDocument, OWNER_ONLY } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { KeyStoreUnavailableError, type ProtectedSecret, type Secrets } from "../secrets/index.ts";

/** For the sign-in of the main process only: it goes to no page, child process or log. */
export type CredentialWithSecret = WebCredential & { readonly password: string };

/** Members that this release does not know are written back as they are. */
type CredentialsFile = LooseRecord & { readonly credentials: LooseRecord[] };

type Login = { readonly domain?: unknown; readonly loginUrl?: unknown };

const hostOf = ({ domain }: Login) => normalizeDomain(plainText(domain));
/** Only a further login for a host has a port in its domain. */
const portInDomain = ({ domain }: Login) => /:(\d+)$/.exec(plainText(domain))?.[1] ?? "";

function portOfUrl(url: string): string {
  const { port, protocol } = new URL(url);
  return port || (protocol === "http:" ? "80" : "443");
}

/** Tells the systems on one host apart. Empty where neither the sign-in page nor the domain names one. */
function portOf(login: Login): string {
  const loginUrl = plainText(login.loginUrl);
  const isOnHost = isUrl(loginUrl) && normalizeDomain(loginUrl) === hostOf(login);
  return isOnHost ? portOfUrl(loginUrl) : portInDomain(login);
}

const defaultCredentialsPath = () => userDataPath("web-system-credentials.json");

/**
 * One login for each web site, and for each system on a host that has several. Each call reads the file anew; a change
 * that cannot be written throws.
 */
export class WebCredentialStore {
  readonly #secrets: Secrets;
  readonly #document: JsonDocument<CredentialsFile>;

  constructor(secrets: Secrets, file = defaultCredentialsPath) {
    this.#secrets = secrets;
    this.#document = new JsonDocument({ file, parse: parseCredentials, mode: OWNER_ONLY, backup: "same" });
  }

  listCredentialsPublic(): WebCredential[] {
    return this.#list().map(publicView);
  }

  /** A blank password keeps the stored one. Without a key store none is stored, which `secretSet` tells. */
  async saveCredential(input: LooseRecord): Promise<WebCredential> {
    const host = hostOf(input);
    if (!host) throw new Error("domain is required");
    const password = plainText(input.password);
    // Sealed first, so that nothing waits between reading the record and writing it.
    const secret = password.trim() ? await this.#protect(password) : undefined;
    const port = portOf(input);
    const ofHost = this.#list().filter((record) => hostOf(record) === host);
    const isFirst = ofHost.every(({ domain }) => domain !== host);
    const ofSystem = (wanted: string) =>
      ofHost.find((record) => (wanted ? portOf(record) === wanted : record.domain === host));
    // Without a login of its own it is no further system, but another address for the one that is stored.
    const moved = password.trim() ? undefined : ofSystem(portInDomain(input));
    const keepsName = input.username === undefined || input.username === moved?.username;
    const old =
      ofSystem(port) ?? ofHost.find((record) => !port || !portOf(record)) ?? (keepsName ? moved : undefined);
    const isFurther = old ? portInDomain(old) !== "" : !isFirst;
    const domain = isFurther && port ? `${host}:${port}` : plainText(old?.domain) || host;
    const now = new Date().toISOString();
    const field = (name: string) => plainText(input[name] === undefined ? old?.[name] : input[name]);
    const saved = {
      id: (domain === old?.domain && old.id) || `webcred-${domain.replace(/[^a-z\d-]+/g, "-")}`,
      domain,
      loginUrl: field("loginUrl"),
      username: field("username"),
      secretProtected: secret === undefined ? (old?.secretProtected ?? null) : secret,
      createdAt: old?.createdAt ?? now,
      updatedAt: now,
    };
    this.#change((records) => [
      ...records.filter((record) => record.domain !== domain && record.domain !== old?.domain),
      saved,
    ]);
    return publicView(saved);
  }

  deleteCredential(domainOrId: string): boolean {
    if (!this.#list().some(isNamed(domainOrId))) return false;
    this.#change((records) => records.filter((record) => !isNamed(domainOrId)(record)));
    return true;
  }

  /** The password is empty when none is stored, and while the key store does not open it. */
  async getCredentialWithSecret(domainOrId: string): Promise<CredentialWithSecret | null> {
    const record = this.#list().find(isNamed(domainOrId));
    if (!record) return null;
    return { ...publicView(record), password: await this.#secrets.unprotectSecret(record.secretProtected) };
  }

  /** The longest host wins, so that a site with a login of its own never gets its parent's, and then the port. */
  findCredentialForUrl(url: string): WebCredential | null {
    if (!isUrl(url)) return null;
    const { hostname } = new URL(url);
    const fitting = this.listCredentialsPublic().filter(
      (one) => isHostAllowed(hostname, [hostOf(one)]) && ["", portOfUrl(url)].includes(portInDomain(one)),
    );
    const rank = (one: WebCredential) => hostOf(one).length * 2 + (portInDomain(one) ? 1 : 0);
    return fitting.sort((a, b) => rank(b) - rank(a))[0] ?? null;
  }

  #list(): LooseRecord[] {
    return this.#document.readOr({ credentials: [] }).credentials;
  }

  #change(next: (records: LooseRecord[]) => LooseRecord[]): void {
    this.#document.update((file) => ({ version: 1, ...file, credentials: next(file?.credentials ?? []) }));
  }

  async #protect(password: string): Promise<ProtectedSecret | null> {
    try {
      return await this.#secrets.protectSecret(password);
    } catch (error) {
      if (error instanceof KeyStoreUnavailableError) return null;
      throw error;
    }
  }
}

const isNamed = (domainOrId: string) => (record: LooseRecord) =>
  record.domain === domainOrId || record.id === domainOrId;

function parseCredentials(content: unknown): CredentialsFile | undefined {
  if (!isPlainRecord(content) || !Array.isArray(content.credentials)) return undefined;
  return { ...content, credentials: recordsOf(content.credentials) };
}

const publicView = (record: LooseRecord): WebCredential => ({
  id: plainText(record.id),
  domain: plainText(record.domain),
  loginUrl: plainText(record.loginUrl),
  username: plainText(record.username),
  secretSet: Boolean(record.secretProtected),
  updatedAt: plainText(record.updatedAt),
});
