import { isUrl } from "../../shared/addresses/index.ts";
import { fieldsOf, type LooseRecord, numberOf, plainText } from "../../shared/values/index.ts";
import {
  followRedirects,
  isUrlAllowed,
  looksLikeLoginPage,
  looksLikeLoginUrl,
  normalizeDomain,
  type StorageState,
  type StoredCookie,
  type WebRequest,
} from "../../shared/web-systems/index.ts";
import type { Fetch } from "../service/index.ts";
import type { CredentialWithSecret } from "./credential-store.ts";
import { fillLoginForm } from "./login-form.ts";

export interface LoginResult {
  readonly ok: boolean;
  /** 0 when no answer came. */
  readonly status: number;
  readonly cookies: readonly StoredCookie[];
  /** Scripts make the sign-in page, or may change what its form sends. Only a browser can tell whether the login holds. */
  readonly needsBrowser?: boolean;
  /** What a browser was left with, when it did it. */
  readonly page?: StorageState;
  /** The page asks for a code, or for something else that only the user can give. */
  readonly wantsMore?: boolean;
}

const FORM_TYPE = "application/x-www-form-urlencoded";
const DEFAULT_TIMEOUT_MS = 30_000;
/** A sign-in form stands well within this, also behind inlined styles. */
const MOST_CHARACTERS_READ = 2_000_000;

const refused = (status = 0): LoginResult => ({ ok: false, status, cookies: [] });

/**
 * Signs in with one request, for which alone the password is used: with the form of the sign-in page when its address
 * shows one, else as the caller describes it. Never rejects.
 */
export async function reloginViaApi(
  credential: CredentialWithSecret,
  spec: LooseRecord,
  fetch: Fetch,
): Promise<LoginResult> {
  const { domain, loginUrl, username, password } = credential;
  const mayVisit = (address: string) =>
    isUrlAllowed(address, [normalizeDomain(domain)]) ||
    normalizeDomain(address) === normalizeDomain(loginUrl);
  const isDowngrade = (address: string) => /^https:/i.test(loginUrl) && !/^https:/i.test(address);
  const isFit = (address: string) => isUrl(address) && mayVisit(address) && !isDowngrade(address);
  const described = {
    url: plainText(spec.url) || loginUrl,
    method: (plainText(spec.method) || "POST").toUpperCase(),
    ...buildLoginBody(spec, username, password),
  };
  if (!username || !password || !isFit(described.url)) return refused();

  const jar: Pick<StorageState, "cookies"> = { cookies: [] };
  const signal = AbortSignal.timeout(numberOf(spec.timeoutMs) || DEFAULT_TIMEOUT_MS);
  const ask = async (request: WebRequest) => {
    const send = ({ url, ...options }: WebRequest) => fetch(url, { ...options, redirect: "manual", signal });
    const { answer, url } = await followRedirects(request, { send, mayVisit, jar });
    return { ok: answer.ok, status: answer.status, url, text: await beginningOf(answer) };
  };
  try {
    const isDescribed = Object.keys(spec).length > 0;
    const page = isDescribed ? null : await ask({ url: loginUrl, method: "GET", headers: {} });
    const form = page?.ok ? fillLoginForm(page.text, page.url, credential) : null;
    if (form && !isFit(form.url)) return refused();
    const isScripted = page?.ok && /^\s*</.test(page.text) && /<script\b/i.test(page.text);
    if (isScripted && !form) return { ...refused(), needsBrowser: true };
    // Those of a page that was only looked at would read as a login.
    if (!form) jar.cookies.splice(0);
    const headers = { "content-type": FORM_TYPE, ...(page && { referer: page.url }) };
    const end = await ask(form ? { ...form, method: "POST", headers } : described);
    return end.ok && !isRefusal(end.text, end.url)
      ? { ok: true, status: end.status, cookies: jar.cookies }
      : { ...refused(end.status), ...(isScripted && end.ok && { needsBrowser: true }) };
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
    return { body: JSON.stringify(members), headers: { "content-type": "application/json" } };
  const pairs = Object.entries(members).map(([name, value]): [string, string] => [name, String(value)]);
  return { body: new URLSearchParams(pairs).toString(), headers: { "content-type": FORM_TYPE } };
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
  if (/^\s*</.test(text)) return looksLikeLoginPage(text) || looksLikeLoginUrl(url);
  try {
    const { ok, success, error, code } = fieldsOf(JSON.parse(text));
    return ok === false || success === false || Boolean(error) || /^[45]\d\d$/.test(String(code));
  } catch {
    return false;
  }
}
