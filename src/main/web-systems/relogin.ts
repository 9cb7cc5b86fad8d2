import path from "node:path";
import { fieldsOf, type LooseRecord, plainText } from "../../shared/values/index.ts";
import {
  isUrlAllowed,
  mergeCookiesIntoStorageState,
  normalizeDomain,
  SESSIONS_FOLDER,
  type StorageState,
  storageStateOf,
} from "../../shared/web-systems/index.ts";
import { OWNER_ONLY, readJsonFile, realPathOf, writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import type { Fetch } from "../service/index.ts";
import { type LoginResult, reloginViaApi } from "./api-login.ts";
import type { CredentialWithSecret, WebCredentialStore } from "./credential-store.ts";
import { LoginAttempts } from "./login-attempts.ts";
import type { PageLogin } from "./page-login.ts";

interface LoginAccess {
  readonly store: WebCredentialStore;
  readonly fetch: Fetch;
  readonly signInOnPage: PageLogin;
  readonly attempts: LoginAttempts;
}

/** Signs in to a web system again and renews its session in a file. The answer holds neither login nor session. */
export function createRelogin(store: WebCredentialStore, fetch: Fetch, signInOnPage: PageLogin) {
  const access = { store, fetch, signInOnPage, attempts: new LoginAttempts() };
  return (request: unknown) => handleWebSystemRelogin(request, access);
}

async function signIn(
  credential: CredentialWithSecret,
  spec: LooseRecord,
  { fetch, signInOnPage }: LoginAccess,
): Promise<LoginResult> {
  const byForm = await reloginViaApi(credential, spec, fetch);
  if (!byForm.needsBrowser) return byForm;
  const outcome = await signInOnPage(credential).catch(() => "");
  if (typeof outcome !== "string") return { ok: true, status: 200, cookies: outcome.cookies, page: outcome };
  const wantsMore = outcome === "wants more";
  // Some pages say it only in words. As a refusal it is not tried again before the user has looked.
  return { ok: false, status: outcome === "refused" ? 401 : 0, cookies: [], wantsMore };
}

async function handleWebSystemRelogin(request: unknown, access: LoginAccess) {
  const { store, attempts } = access;
  const { url, sessionStatePath, loginSpec } = fieldsOf(request);
  const found = store.findCredentialForUrl(plainText(url));
  if (!found?.secretSet) return { ok: false, code: "NO_CREDENTIAL" };
  const file = plainText(sessionStatePath);
  if (file && !isSessionFile(file))
    throw new Error(`sessionStatePath must name a .json file directly in ${SESSIONS_FOLDER}`);
  const credential = await store.getCredentialWithSecret(found.domain);
  if (!credential?.password) return { ok: false, code: "NO_SECRET" };

  const spec = fieldsOf(loginSpec);
  if ("url" in spec && !isUrlAllowed(plainText(spec.url), [normalizeDomain(credential.domain)]))
    return { ok: false, code: "RELOGIN_FAILED", status: 0 };
  const { ok, status, cookies, page, wantsMore } = await attempts.attempt(JSON.stringify([found, spec]), () =>
    signIn(credential, spec, access),
  );
  if (!ok) return { ok: false, code: wantsMore ? "RELOGIN_WANTS_MORE" : "RELOGIN_FAILED", status };
  if (!file) return { ok: true, updated: 0 };

  const stored = readJsonFile(file);
  const state = storageStateOf(stored.state === "ok" ? stored.value : null);
  const updated = mergeCookiesIntoStorageState(state, cookies) + takeStorage(state, page);
  writeFileAtomic(file, JSON.stringify(state), { mode: OWNER_ONLY });
  return { ok: true, updated };
}

/** Takes over what the page keeps beside cookies, mostly its token. Answers of how many pages. */
function takeStorage(state: StorageState, page: StorageState = { cookies: [], origins: [] }): number {
  const { origins, tovixSessionStorage = [] } = page;
  const isKeptIn = (fresh: readonly { origin: string }[]) => (old: { origin: string }) =>
    fresh.every(({ origin }) => origin !== old.origin);
  state.origins = [...state.origins.filter(isKeptIn(origins)), ...origins];
  const sessionStorage = [
    ...(state.tovixSessionStorage ?? []).filter(isKeptIn(tovixSessionStorage)),
    ...tovixSessionStorage,
  ];
  if (sessionStorage.length > 0) state.tovixSessionStorage = sessionStorage;
  return origins.length + tovixSessionStorage.length;
}

/** The caller names the file, and must neither replace another one nor get the cookies into a workspace. */
function isSessionFile(file: string): boolean {
  const real = realPathOf(file);
  return path.extname(real) === ".json" && path.dirname(real) === realPathOf(userDataPath(SESSIONS_FOLDER));
}
