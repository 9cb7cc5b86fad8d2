import path from "node:path";
import type { WebCredential } from "../../shared/channels/index.ts";
import { fieldsOf, type LooseRecord, plainText, recordOf } from "../../shared/values/index.ts";
import { isInsideFolder, OWNER_ONLY, readJsonFile, realPathOf, writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { hostOf, isAllowedHost } from "./hosts.ts";

type CredentialWithSecret = WebCredential & { readonly password: string };

/** The stored logins of learned web systems, and the way to sign in with one. */
export interface WebLogins {
  findCredentialForUrl(url: string): WebCredential | null;
  getCredentialWithSecret(domain: string): Promise<CredentialWithSecret | null>;
  /** `status` is 0 when no answer came. */
  reloginViaApi(
    credential: CredentialWithSecret,
    spec: LooseRecord,
  ): Promise<{ ok: boolean; status: number; cookies: readonly LooseRecord[] }>;
  mergeCookiesIntoStorageState(state: LooseRecord, cookies: readonly LooseRecord[]): LooseRecord;
}

/** Signs in to a web system again and renews its cookies in a file. The answer holds neither login nor cookies. */
export async function handleWebSystemRelogin(body: unknown, logins: WebLogins) {
  const { url, sessionStatePath, loginSpec } = fieldsOf(body);
  const found = logins.findCredentialForUrl(plainText(url));
  if (!found?.secretSet) return { ok: false, code: "NO_CREDENTIAL" };
  const credential = await logins.getCredentialWithSecret(found.domain);
  if (!credential?.password) return { ok: false, code: "NO_SECRET" };

  const given = fieldsOf(loginSpec);
  const givenUrl = plainText(given.url);
  if ("url" in given && !(URL.canParse(givenUrl) && isAllowedHost(hostOf(givenUrl), [credential.domain])))
    return { ok: false, code: "RELOGIN_FAILED", status: 0 };
  const { ok, status, cookies } = await logins.reloginViaApi(credential, {
    url: credential.loginUrl,
    ...given,
  });
  if (!ok) return { ok: false, code: "RELOGIN_FAILED", status };

  const file = plainText(sessionStatePath);
  if (!file) return { ok: true, cookiesUpdated: 0 };
  const state = logins.mergeCookiesIntoStorageState(readStorageState(file), cookies);
  writeFileAtomic(file, JSON.stringify(state), { mode: OWNER_ONLY });
  return { ok: true, cookiesUpdated: cookies.length };
}

/** The caller names the file, so outside our own folder only a new one or a storage state may be written. */
function readStorageState(file: string): LooseRecord {
  const read = readJsonFile(file);
  const state = read.state === "ok" ? recordOf(read.value) : null;
  const real = realPathOf(file);
  const isOurs =
    path.extname(real) === ".json" && isInsideFolder(realPathOf(userDataPath("web-sessions")), real);
  if (!isOurs && read.state !== "missing" && !Array.isArray(state?.cookies))
    throw new Error("sessionStatePath names a file that is no storage state");
  return state ?? { cookies: [], origins: [] };
}
