import path from "node:path";
import { fieldsOf, plainText } from "../../shared/values/index.ts";
import {
  isUrlAllowed,
  mergeCookiesIntoStorageState,
  SESSIONS_FOLDER,
  storageStateOf,
} from "../../shared/web-systems/index.ts";
import { OWNER_ONLY, readJsonFile, realPathOf, writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import type { Fetch } from "../service/index.ts";
import { reloginViaApi } from "./api-login.ts";
import type { WebCredentialStore } from "./credential-store.ts";
import { LoginAttempts } from "./login-attempts.ts";

interface LoginAccess {
  readonly store: WebCredentialStore;
  readonly fetch: Fetch;
  readonly attempts: LoginAttempts;
}

/** Signs in to a web system again and renews its cookies in a file. The answer holds neither login nor cookies. */
export function createRelogin(store: WebCredentialStore, fetch: Fetch) {
  const access = { store, fetch, attempts: new LoginAttempts() };
  return (request: unknown) => handleWebSystemRelogin(request, access);
}

async function handleWebSystemRelogin(request: unknown, { store, fetch, attempts }: LoginAccess) {
  const { url, sessionStatePath, loginSpec } = fieldsOf(request);
  const found = store.findCredentialForUrl(plainText(url));
  if (!found?.secretSet) return { ok: false, code: "NO_CREDENTIAL" };
  const file = plainText(sessionStatePath);
  if (file && !isSessionFile(file))
    throw new Error(`sessionStatePath must name a .json file directly in ${SESSIONS_FOLDER}`);
  const credential = await store.getCredentialWithSecret(found.domain);
  if (!credential?.password) return { ok: false, code: "NO_SECRET" };

  const spec = fieldsOf(loginSpec);
  if ("url" in spec && !isUrlAllowed(plainText(spec.url), [credential.domain]))
    return { ok: false, code: "RELOGIN_FAILED", status: 0 };
  const { ok, status, cookies } = await attempts.attempt(JSON.stringify([found, spec]), () =>
    reloginViaApi(credential, spec, fetch),
  );
  if (!ok) return { ok: false, code: "RELOGIN_FAILED", status };
  if (!file) return { ok: true, cookiesUpdated: 0 };

  const stored = readJsonFile(file);
  const state = storageStateOf(stored.state === "ok" ? stored.value : null);
  const cookiesUpdated = mergeCookiesIntoStorageState(state, cookies);
  writeFileAtomic(file, JSON.stringify(state), { mode: OWNER_ONLY });
  return { ok: true, cookiesUpdated };
}

/** The caller names the file, and must neither replace another one nor get the cookies into a workspace. */
function isSessionFile(file: string): boolean {
  const real = realPathOf(file);
  return path.extname(real) === ".json" && path.dirname(real) === realPathOf(userDataPath(SESSIONS_FOLDER));
}
