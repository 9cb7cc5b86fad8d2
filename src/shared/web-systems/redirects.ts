import { joinUrl } from "./allow-list.ts";
import { cookieHeaderFor, mergeCookiesIntoStorageState, parseSetCookies } from "./cookies.ts";
import type { StorageState, StoredCookie } from "./storage-state.ts";
import { isReadMethod } from "./words.ts";

export interface WebRequest {
  readonly url: string;
  /** In upper case. */
  readonly method: string;
  /** Without `cookie`, which is made for each address. */
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: string | undefined;
}

interface AnswerHead {
  readonly status: number;
  readonly headers: { get(name: string): string | null; getSetCookie(): string[] };
}

export interface RedirectRules<Answer> {
  /** Sends one request, and must not follow a redirect by itself. */
  send(request: WebRequest): Promise<Answer>;
  /** Asked for each address that a redirect names. The first address is the caller's to check. */
  mayVisit(url: string): boolean;
  /** Gives each request its cookies, and takes those of each answer. */
  readonly jar: Pick<StorageState, "cookies">;
}

export interface FollowedAnswer<Answer> {
  /** The last one. It is a redirect only when `refusedUrl` is set. */
  readonly answer: Answer;
  /** Where that answer came from. */
  readonly url: string;
  /** Every address that a redirect named, a refused one included. */
  readonly redirects: readonly string[];
  /** The address of the redirect that was not followed, else empty. */
  readonly refusedUrl: string;
  /** What all answers on the way have set. */
  readonly cookies: readonly StoredCookie[];
}

const MAX_REDIRECTS = 5;
const REDIRECT_STATUSES = [301, 302, 303, 307, 308];

/** The proxy in front of a system sends a request to the same address by https. */
function isOnlyEncrypted(from: URL, to: URL): boolean {
  const isUpgrade = from.protocol === "http:" && to.protocol === "https:" && from.hostname === to.hostname;
  return isUpgrade && from.pathname + from.search === to.pathname + to.search;
}

/** Null when following would show a secret to someone else: by plain http, or as a body to another origin. */
function requestAfter(request: WebRequest, status: number, url: string): WebRequest | null {
  const [from, to] = [new URL(request.url), new URL(url)];
  if (from.protocol === "https:" && to.protocol !== "https:") return null;
  const isUpgrade = isOnlyEncrypted(from, to);
  const isSameOrigin = from.origin === to.origin || isUpgrade;
  const headers = isSameOrigin ? request.headers : {};
  // As a GET, a write would answer with a list and pass for done.
  if (status >= 307 || (isUpgrade && status <= 302))
    return isSameOrigin || request.body === undefined ? { ...request, url, headers } : null;
  const withoutBody = Object.entries(headers).filter(([name]) => !/^content-/i.test(name));
  return {
    url,
    method: request.method === "HEAD" ? "HEAD" : "GET",
    headers: Object.fromEntries(withoutBody),
  };
}

/** As a page of the system itself sends it. Many systems turn a write away that names no page, or one of another site. */
function fromOwnPage({ url, method }: WebRequest): Record<string, string> {
  const referer = url.replace(/[?#].*/s, "");
  return isReadMethod(method) ? { referer } : { referer, origin: new URL(url).origin };
}

/** An HTTP client that follows redirects by itself would carry passwords and tokens anywhere, and lose cookies. */
export async function followRedirects<Answer extends AnswerHead>(
  first: WebRequest,
  { send, mayVisit, jar }: RedirectRules<Answer>,
): Promise<FollowedAnswer<Answer>> {
  const redirects: string[] = [];
  const cookies: StoredCookie[] = [];
  let request = first;
  for (;;) {
    const { url } = request;
    const cookie = cookieHeaderFor(url, jar);
    const headers = { ...fromOwnPage(request), ...request.headers, ...(cookie && { cookie }) };
    const answer = await send({ ...request, headers });
    const fresh = parseSetCookies(answer.headers.getSetCookie(), url);
    mergeCookiesIntoStorageState(jar, fresh);
    cookies.push(...fresh);

    const location = REDIRECT_STATUSES.includes(answer.status) && answer.headers.get("location");
    if (!location) return { answer, url, redirects, refusedUrl: "", cookies };
    const target = joinUrl(url, location);
    redirects.push(target || location);
    const mayFollow = target && redirects.length <= MAX_REDIRECTS && mayVisit(target);
    const next = mayFollow && requestAfter(request, answer.status, target);
    if (!next) return { answer, url, redirects, refusedUrl: target || location, cookies };
    request = next;
  }
}
