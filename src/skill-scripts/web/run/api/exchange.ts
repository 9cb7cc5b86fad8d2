import { fieldsOf, parseJson } from "../../../../shared/values/index.ts";
import {
  followRedirects,
  isUrlAllowed,
  looksLikeLoginPage,
  looksLikeLoginUrl,
  type StorageState,
  type WebRequest,
} from "../../../../shared/web-systems/index.ts";
import { readableText } from "./html.ts";

export const REQUEST_LIMIT_MS = 30_000;

export interface RawAnswer {
  readonly status: number;
  readonly headers: { get(name: string): string | null; getSetCookie(): string[] };
  readonly body: Uint8Array;
}

/** How requests travel: by the HTTP client with the stored session, or through a browser context. */
export interface Transport {
  readonly allowedDomains: readonly string[];
  readonly jar: Pick<StorageState, "cookies">;
  signInHeaders(url: string): Record<string, string>;
  /** Follows no redirect. */
  send(request: WebRequest, timeoutMs: number): Promise<RawAnswer>;
}

export interface Exchange {
  /** 401 also for every other way in which the system has asked for a login. */
  readonly status: number;
  readonly ok: boolean;
  readonly text: string;
  /** JSON is parsed. Of a page it is what a person would read, since the markup fills every limit with its head. */
  readonly body: unknown;
  /** A page that came without a redirect, else the empty text. */
  readonly directPage: string;
  /** The system has turned the request away, so a write has had no effect. */
  readonly wasRefused: boolean;
  readonly cookiesSet: number;
}

/** Older systems still answer in GBK or Latin-1. */
function decode({ headers, body }: RawAnswer): string {
  const charset = /charset="?([\w-]+)/i.exec(headers.get("content-type") ?? "")?.[1];
  try {
    return new TextDecoder(charset).decode(body);
  } catch {
    return new TextDecoder().decode(body);
  }
}

/** Some systems send every answer with the status 200, and the true one inside. */
function wrapsStatus401(body: unknown): boolean {
  const { code, msg, message } = fieldsOf(body);
  return Number(code) === 401 && typeof (msg ?? message) === "string";
}

/** One request with its redirects. Rejects when no answer came. */
export async function exchange(
  transport: Transport,
  request: WebRequest,
  timeoutMs = REQUEST_LIMIT_MS,
): Promise<Exchange> {
  const mayVisit = (url: string) => isUrlAllowed(url, transport.allowedDomains);
  const headers = { ...request.headers, ...transport.signInHeaders(request.url) };
  const { answer, redirects, refusedUrl, cookies } = await followRedirects(
    { ...request, headers },
    { jar: transport.jar, mayVisit, send: (hop) => transport.send(hop, timeoutMs) },
  );
  const text = decode(answer);
  const contentType = answer.headers.get("content-type") ?? "";
  const parsed = contentType.includes("json") ? parseJson(text) : undefined;
  const isSignIn = (url = request.url) => looksLikeLoginUrl(url) && !looksLikeLoginUrl(request.url);
  const page = contentType.includes("html") && /^\s*</.test(text) ? text : "";
  const isSignedOut =
    isSignIn(redirects.at(-1)) ||
    (refusedUrl !== "" && !mayVisit(refusedUrl)) ||
    looksLikeLoginPage(page) ||
    wrapsStatus401(parsed);
  if (refusedUrl && !isSignedOut)
    throw new Error("The system sent too many redirects, or one that is not safe to follow");

  const plain = page ? readableText(page) : text;
  const status = isSignedOut ? 401 : answer.status;
  // A redirect to anywhere else is how a form says that it was taken, whatever the next page answers.
  const wasRefused =
    redirects.length > 0
      ? isSignIn(redirects[0])
      : (answer.status >= 400 && answer.status < 500) || wrapsStatus401(parsed);
  return {
    status,
    ok: status >= 200 && status < 300,
    text,
    body: parsed === undefined ? plain : parsed,
    directPage: redirects.length > 0 ? "" : page,
    wasRefused,
    cookiesSet: cookies.length,
  };
}
