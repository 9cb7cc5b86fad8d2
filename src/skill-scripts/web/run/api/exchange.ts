import { declaredCharset, decoderOf } from "../../../../shared/charsets/index.ts";
import { parseJson } from "../../../../shared/values/index.ts";
import {
  followRedirects,
  isSignOutUrl,
  isUrlAllowed,
  type JudgedRequest,
  joinUrl,
  looksLikeLoginPage,
  looksLikeLoginUrl,
  type ReadJudge,
  readJudge,
  type StorageState,
  type WebRequest,
  wrappedStatusOf,
} from "../../../../shared/web-systems/index.ts";
import { OperationError, type Run, redactUrl } from "../run.ts";
import { readableForms, readableText } from "./html.ts";

export const REQUEST_LIMIT_MS = 30_000;
/** How far into a page its character set is looked for. */
const CHARSET_BYTES = 2048;

export interface RawAnswer {
  readonly status: number;
  readonly headers: { get(name: string): string | null; getSetCookie(): string[] };
  readonly body: Uint8Array;
}

/** How requests travel: by the HTTP client with the stored session, or through a browser context. */
export interface Transport {
  readonly allowedDomains: readonly string[];
  readonly jar: Pick<StorageState, "cookies">;
  /** Whether a request changes nothing. */
  readonly reads: ReadJudge;
  /** Adds what the system's pages send beside cookies. */
  signIn(request: WebRequest): WebRequest;
  /** Follows no redirect. */
  send(request: WebRequest, timeoutMs: number): Promise<RawAnswer>;
}

export interface Exchange {
  /** 401 also for every other way in which the system has asked for a login. */
  readonly status: number;
  readonly ok: boolean;
  readonly text: string;
  readonly charset: string;
  /** JSON is parsed. Of a page it is what a person would read, since the markup fills every limit with its head. */
  readonly body: unknown;
  /** A page that came without a redirect, of the server or of its only script; else the empty text. */
  readonly directPage: string;
  /** The system has turned the request away, so a write has had no effect. */
  readonly wasRefused: boolean;
  readonly cookiesSet: number;
}

export function transportRulesOf({ plan, recipe }: Pick<Run, "plan" | "recipe">) {
  const judge = readJudge(recipe);
  const keys = recipe.parameterRules.filter((rule) => rule.in === "query").map(({ name }) => name);
  return {
    allowedDomains: plan.allowedDomains,
    // What learning has seen was noted without the user's key.
    reads: (request: JudgedRequest) => judge({ ...request, url: withoutParameters(request.url, keys) }),
  };
}

function withoutParameters(address: string, names: readonly string[]): string {
  const url = new URL(address);
  const present = names.filter((name) => url.searchParams.has(name));
  for (const name of present) url.searchParams.delete(name);
  return present.length > 0 ? url.href : address;
}

/** The validation has seen neither the values that were bound since, nor the addresses that redirects name. */
export function readingOnly(transport: Transport): Transport {
  async function send(request: WebRequest, timeoutMs: number): Promise<RawAnswer> {
    const { method, url } = request;
    if (transport.reads(request)) return transport.send(request, timeoutMs);
    // Some systems send an expired login on to their sign-out address.
    if (isSignOutUrl(url) || looksLikeLoginUrl(url))
      throw new OperationError("API_401", `The system led to ${redactUrl(url)} (logged out)`);
    throw new Error(`${method} ${redactUrl(url)} may change the system, so a read did not send it`);
  }
  return { ...transport, send };
}

/** Older systems still answer in GBK or Windows-1256, and many say so only inside the page. */
export function charsetOf(body: Uint8Array, contentType: string): string {
  const beginning = new TextDecoder().decode(body.subarray(0, CHARSET_BYTES));
  return declaredCharset([contentType, ...(beginning.match(/<meta\b[^<>]*>/gi) ?? [])]);
}

/**
 * Older systems answer with the status 200 and a script that tells the user something and leads them on. Any page that
 * shows something, or loads its scripts, has such lines for later. Empty for those.
 */
function soleScriptOf(page: string): string {
  if (/<script\b[^<>]*\ssrc\b/i.test(page) || readableText(page) !== "") return "";
  return [...page.matchAll(/<script\b[^<>]*>(.*?)<\/script/gis)]
    .map(([, script = ""]) => script.trim())
    .join("\n");
}

/** A page that its own script draws has a longer one. */
const LONGEST_NOTICE = 600;
const LEADS_TO = /\blocation(?:\.href\s*=|\s*=|\.(?:replace|assign)\s*\()\s*(["'])(.*?)\1/;

/** The sign-in page of some systems is their entry page, which no address tells. */
async function showsLogin(transport: Transport, url: string, timeoutMs: number): Promise<boolean> {
  if (!isUrlAllowed(url, transport.allowedDomains) || isSignOutUrl(url)) return false;
  const request = { url, method: "GET", headers: {} };
  const shown = await exchange(readingOnly(transport), request, timeoutMs, false).catch(() => null);
  return shown?.status === 401;
}

/** One request with its redirects. Rejects when no answer came. */
export async function exchange(
  transport: Transport,
  request: WebRequest,
  timeoutMs = REQUEST_LIMIT_MS,
  mayLookFurther = true,
): Promise<Exchange> {
  const mayVisit = (url: string) => isUrlAllowed(url, transport.allowedDomains);
  const { answer, redirects, refusedUrl, cookies, url } = await followRedirects(transport.signIn(request), {
    jar: transport.jar,
    mayVisit,
    send: (hop) => transport.send(hop, timeoutMs),
  });
  const contentType = answer.headers.get("content-type") ?? "";
  const charset = charsetOf(answer.body, contentType);
  const text = decoderOf(charset)(answer.body);
  // Many systems call their JSON plain text, or HTML.
  const parsed = contentType.includes("json") || /^\s*[[{]/.test(text) ? parseJson(text) : undefined;
  const wraps401 = wrappedStatusOf(parsed) === 401;
  const isSignIn = (url = request.url) => looksLikeLoginUrl(url) && !looksLikeLoginUrl(request.url);
  const page = contentType.includes("html") && /^\s*</.test(text) ? text : "";
  const script = soleScriptOf(page);
  const leadsTo = LEADS_TO.exec(script)?.[2];
  const ledTo = leadsTo ? joinUrl(url, leadsTo) : url;
  const isLedToSignIn =
    ledTo !== url && (isSignIn(ledTo) || (mayLookFurther && (await showsLogin(transport, ledTo, timeoutMs))));
  const isSignedOut =
    isSignIn(redirects.at(-1)) ||
    isLedToSignIn ||
    (refusedUrl !== "" && !mayVisit(refusedUrl)) ||
    looksLikeLoginPage(page) ||
    wraps401;
  if (refusedUrl && !isSignedOut)
    throw new Error("The system sent too many redirects, or one that is not safe to follow");

  const plain = page ? readableForms(page) || (script.length < LONGEST_NOTICE ? script : "") : text;
  const status = isSignedOut ? 401 : answer.status;
  // A redirect to anywhere else is how a form says that it was taken, whatever the next page answers.
  const wasRefused =
    redirects.length > 0
      ? isSignIn(redirects[0])
      : (answer.status >= 400 && answer.status < 500) || wraps401 || isLedToSignIn;
  return {
    status,
    ok: status >= 200 && status < 300,
    text,
    charset,
    body: parsed === undefined ? plain : parsed,
    directPage: redirects.length > 0 || leadsTo ? "" : page,
    wasRefused,
    cookiesSet: cookies.length,
  };
}

export function assertNotStale({ status }: Exchange): void {
  if (status === 401 || status === 403 || status === 404)
    throw new OperationError(`API_${status}`, `API responded ${status} (stale contract or logged out)`);
}
