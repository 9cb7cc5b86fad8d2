import { fieldsOf, type LooseRecord, numberOf, plainText } from "../../shared/values/index.ts";
import {
  followRedirects,
  hasPasswordField,
  isUrlAllowed,
  looksLikeLoginUrl,
  normalizeDomain,
  type StoredCookie,
} from "../../shared/web-systems/index.ts";
import type { Fetch } from "../service/index.ts";
import type { CredentialWithSecret } from "./credential-store.ts";

export interface LoginResult {
  readonly ok: boolean;
  /** 0 when no answer came. */
  readonly status: number;
  readonly cookies: readonly StoredCookie[];
}

const DEFAULT_TIMEOUT_MS = 30_000;
/** A sign-in form stands well within this, also behind inlined styles. */
const MOST_CHARACTERS_READ = 2_000_000;

const refused = (status = 0): LoginResult => ({ ok: false, status, cookies: [] });

/** Signs in with one request, for which alone the password is used. Never rejects. */
export async function reloginViaApi(
  credential: CredentialWithSecret,
  spec: LooseRecord,
  fetch: Fetch,
): Promise<LoginResult> {
  const { domain, loginUrl, username, password } = credential;
  const url = plainText(spec.url) || loginUrl;
  const mayVisit = (address: string) =>
    isUrlAllowed(address, [domain]) || normalizeDomain(address) === normalizeDomain(loginUrl);
  const isDowngrade = /^https:/i.test(loginUrl) && !/^https:/i.test(url);
  if (!username || !password || !URL.canParse(url) || !mayVisit(url) || isDowngrade) return refused();

  const { body, contentType } = buildLoginBody(spec, username, password);
  const method = (plainText(spec.method) || "POST").toUpperCase();
  try {
    const signal = AbortSignal.timeout(numberOf(spec.timeoutMs) || DEFAULT_TIMEOUT_MS);
    const end = await followRedirects(
      { url, method, headers: { "content-type": contentType }, body },
      {
        send: ({ url: address, ...request }) => fetch(address, { ...request, redirect: "manual", signal }),
        mayVisit,
        jar: { cookies: [] },
      },
    );
    const { ok, status } = end.answer;
    if (!ok || isRefusal(await beginningOf(end.answer), end.url)) return refused(status);
    return { ok: true, status, cookies: end.cookies };
  } catch {
    return refused();
  }
}

function buildLoginBody(spec: LooseRecord, username: string, password: string) {
  const members = {
    [plainText(spec.usernameField) || "username"]: username,
    [plainText(spec.passwordField) || "password"]: password,
    ...fieldsOf(spec.extraFields),
  };
  if (plainText(spec.contentType).toLowerCase() !== "form")
    return { body: JSON.stringify(members), contentType: "application/json" };
  const pairs = Object.entries(members).map(([name, value]): [string, string] => [name, String(value)]);
  return { body: new URLSearchParams(pairs).toString(), contentType: "application/x-www-form-urlencoded" };
}

async function beginningOf({ body }: Response): Promise<string> {
  let text = "";
  for await (const piece of body?.pipeThrough(new TextDecoderStream()) ?? []) {
    text += piece;
    if (text.length > MOST_CHARACTERS_READ) break;
  }
  return text;
}

/** Many systems refuse with status 200 and an anonymous cookie: they show the sign-in page again, or say so in JSON. */
function isRefusal(text: string, url: string): boolean {
  if (/^\s*</.test(text)) return hasPasswordField(text) || looksLikeLoginUrl(url);
  try {
    const { ok, success, error, code } = fieldsOf(JSON.parse(text));
    return ok === false || success === false || Boolean(error) || /^[45]\d\d$/.test(String(code));
  } catch {
    return false;
  }
}
