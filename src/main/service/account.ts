import type { AccountUser } from "../../shared/channels/index.ts";
import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger, OWNER_ONLY, recordDocument } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import type { Secrets } from "../secrets/index.ts";
import { isOfService, type ServiceProfile } from "./addresses.ts";
import { Listeners } from "./listeners.ts";
import { type GuardedOperations, shouldRetryAfterDeviceRegister } from "./operations.ts";
import type { Account, ServiceFailure } from "./types.ts";

const ACCESS_TOKEN_MARGIN_MS = 30_000;
const LOGIN_REQUIRED: ServiceFailure = { ok: false, error: "ACCOUNT_LOGIN_REQUIRED" };
const INVALID_TOKEN: ServiceFailure = { ok: false, error: "INVALID_ACCOUNT_TOKEN" };

/** One sign-in. An answer that was asked for under one is dropped when another, or none, holds by then. */
interface SignIn {
  readonly user: AccountUser;
  /** Empty when the stored one does not open. */
  refreshToken(): Promise<string>;
  access: { readonly token: string; readonly expiresAt: number } | null;
  organizationId: string;
}

const log = getLogger("account");

export function createAccount(
  profile: ServiceProfile,
  operations: GuardedOperations,
  secrets: Secrets | null,
): Account {
  // The backup is a copy of the last write, so it cannot bring back a user who signed out.
  const file = recordDocument(() => userDataPath("account-state.json"), { mode: OWNER_ONLY, backup: "same" });
  const listeners = new Listeners();
  /**
   * A stored sign-in counts from the start, before the key store has opened its token: else every start would show
   * the device's data first and the user's a moment later.
   */
  let current = readStoredSignIn();
  /** Until somebody signs in or out, a stored sign-in that did not open is tried again: the key store may be locked. */
  let mayBeStored = true;
  /** By the service, not by the user. Stored, so that the next start still says so. */
  let hasEnded = !current && readStoredEnd();

  function readStoredEnd(): boolean {
    const record = file.readOr({});
    return record.hasEnded === true && isOfService(profile, record);
  }

  function readStoredSignIn(): SignIn | null {
    const record = file.readOr({});
    const user = userOf(record.user);
    if (!secrets || !user || !record.refreshToken || !isOfService(profile, record)) return null;
    let opened: Promise<string> | undefined;
    return {
      user,
      refreshToken: () => (opened ??= secrets.unprotectSecret(record.refreshToken)),
      access: null,
      organizationId: textOf(record.currentOrganizationId).trim(),
    };
  }

  function become(next: SignIn | null): void {
    const isSameUser = current?.user.id === next?.user.id;
    current = next;
    if (!isSameUser) listeners.call();
  }

  /** The sign-in that holds once the key store has said whether the stored one opens. */
  async function confirmSignIn(): Promise<SignIn | null> {
    if (!mayBeStored) return current;
    const stored = current ?? readStoredSignIn();
    const opens = Boolean(await stored?.refreshToken());
    if (!mayBeStored) return current;
    mayBeStored = !opens;
    become(opens ? stored : null);
    return current;
  }

  function replaceSignIn(next: SignIn | null, { byService = false } = {}): void {
    mayBeStored = false;
    hasEnded = byService;
    become(next);
  }

  async function seal(refreshToken: string) {
    try {
      return (await secrets?.protectSecret(refreshToken)) ?? undefined;
    } catch (error) {
      log.warn("the sign-in holds for this run only: %s", errorMessage(error));
      return undefined;
    }
  }

  const loginWithSms: Account["loginWithSms"] = async (input) => {
    const answer = await operations.loginWithSms(input);
    if (!answer.ok) return answer;
    const user = userOf(answer.json.user);
    const refreshToken = textOf(answer.json.refreshToken).trim();
    if (!user || !refreshToken) return INVALID_TOKEN;
    const access = accessOf(answer.json);
    const sealed = await seal(refreshToken);
    file.write({ service: profile.id, user, refreshToken: sealed, loggedInAt: new Date().toISOString() });
    replaceSignIn({ user, refreshToken: async () => refreshToken, access, organizationId: "" });
    return { ok: true, user };
  };

  const accessTokenForService: Account["accessTokenForService"] = async ({ renewed = false } = {}) => {
    const signIn = await confirmSignIn();
    if (!signIn) return LOGIN_REQUIRED;
    const { access } = signIn;
    const held = access && access.expiresAt - Date.now() > ACCESS_TOKEN_MARGIN_MS ? access.token : "";
    if (held && !renewed) return { ok: true, accessToken: held };
    const answer = await operations.refreshAccountAccessToken(await signIn.refreshToken());
    if (current !== signIn) return LOGIN_REQUIRED;
    if (answer.ok) {
      signIn.access = accessOf(answer.json);
      return signIn.access ? { ok: true, accessToken: signIn.access.token } : INVALID_TOKEN;
    }
    if (isTransientRefreshFailure(answer))
      return held ? { ok: true, accessToken: held } : { ok: false, error: answer.error, transient: true };
    forgetRejectedSignIn();
    return answer;
  };

  /** The token is void, whether or not its file can be emptied. */
  function forgetRejectedSignIn(): void {
    try {
      file.write({ service: profile.id, hasEnded: true });
    } catch (error) {
      log.warn("a rejected sign-in is still stored: %s", errorMessage(error));
    }
    replaceSignIn(null, { byService: true });
  }

  async function fetchOrganizations(renewed = false): ReturnType<Account["fetchOrganizations"]> {
    const access = await accessTokenForService({ renewed });
    if (!access.ok) return access;
    const signIn = current;
    const answer = await operations.listOrganizations(access.accessToken);
    if (current !== signIn) return LOGIN_REQUIRED;
    if (!answer.ok) return answer.status === 401 && !renewed ? fetchOrganizations(true) : answer;
    const organizations = recordsOf(answer.json.organizations)
      .map((entry) => ({ ...entry, id: String(entry.id ?? ""), name: textOf(entry.name) }))
      .filter(({ id }) => id);
    file.update((record) => ({
      ...record,
      organizations,
      organizationsRefreshedAt: new Date().toISOString(),
    }));
    return { ok: true, organizations };
  }

  function setCurrentOrganizationId(id: string): string {
    if (!current) return "";
    const currentOrganizationId = id.trim();
    file.update((record) => ({ ...record, currentOrganizationId }));
    current.organizationId = currentOrganizationId;
    return currentOrganizationId;
  }

  function logout(): { ok: true } {
    const signIn = current;
    file.write({});
    replaceSignIn(null);
    if (signIn) void endAtService(signIn);
    return { ok: true };
  }

  async function endAtService(signIn: SignIn): Promise<void> {
    const refreshToken = await signIn.refreshToken();
    if (!refreshToken) return;
    const answer = await operations.logoutAccount(refreshToken);
    if (!answer.ok) log.warn("the service was not told of the sign-out: %s", answer.error);
  }

  return {
    accountStatus: () => ({ ok: true, loggedIn: current !== null, user: current?.user ?? null, hasEnded }),
    sendSmsCode: operations.sendSmsCode,
    loginWithSms,
    accessTokenForService,
    fetchOrganizations: () => fetchOrganizations(),
    getCurrentOrganizationId: () => current?.organizationId ?? "",
    setCurrentOrganizationId,
    logout,
    onPrincipalChange: listeners.add,
  };
}

/** Says nothing about the refresh token. A refused device signature may as well come from a wrong clock. */
function isTransientRefreshFailure({ status, error }: ServiceFailure): boolean {
  if (status === undefined || status === 408 || status === 429 || status >= 500) return true;
  return shouldRetryAfterDeviceRegister(error);
}

function userOf(value: unknown): AccountUser | null {
  const user = fieldsOf(value);
  const id = typeof user.id === "number" ? String(user.id) : textOf(user.id).trim();
  return id ? { ...user, id } : null;
}

function accessOf({ accessToken, expiresIn }: LooseRecord): SignIn["access"] {
  const token = textOf(accessToken);
  return token ? { token, expiresAt: Date.now() + (Number(expiresIn) || 0) * 1000 } : null;
}
