import { unescape as percentDecode } from "node:querystring";
import { isSecureAddress } from "../../../../shared/addresses/index.ts";
import {
  fieldsOf,
  type LooseRecord,
  parseJson,
  plainText,
  recordOf,
  recordsOf,
  textOf,
  uniqueStrings,
} from "../../../../shared/values/index.ts";
import {
  type AuthRecipe,
  basicCredentialOf,
  cookiesFor,
  type HeaderRule,
  isSignOutUrl,
  isUrlAllowed,
  normalizeAllowList,
  type StorageItem,
  seenReadsOf,
  type WebRequest,
} from "../../../../shared/web-systems/index.ts";
import { valueAtPath } from "../plan/bindings.ts";
import { appendAudit, type Run, redactUrl } from "../run.ts";
import { exchange, type Transport } from "./exchange.ts";

const SOURCES = ["localStorage", "sessionStorage", "cookie"] as const;

function headerRulesOf(rule: LooseRecord): HeaderRule[] {
  const name = textOf(rule.name).trim();
  const source = SOURCES.find((one) => one === rule.source);
  if (!name || !source) return [];
  const jsonPath = typeof rule.jsonPath === "string" ? rule.jsonPath : undefined;
  const lookUp = {
    key: textOf(rule.key),
    origin: textOf(rule.origin),
    decode: rule.decode === true,
    joined: rule.joined === true,
    jsonPath,
  };
  return [{ name, source, ...lookUp, format: textOf(rule.format) || "{{value}}" }];
}

/** Anything that is no recipe reads as one without rules. */
export function authRecipeOf(stored: unknown): AuthRecipe {
  const { allowedDomains, headerRules, parameterRules, refreshCandidates } = fieldsOf(stored);
  return {
    allowedDomains: normalizeAllowList(uniqueStrings(allowedDomains)),
    headerRules: recordsOf(headerRules).flatMap(headerRulesOf),
    parameterRules: recordsOf(parameterRules).flatMap((rule) =>
      headerRulesOf(rule).map((read) => ({ ...read, in: rule.in === "body" ? "body" : "query" }) as const),
    ),
    refreshCandidates: recordsOf(refreshCandidates).map(({ method, endpoint }) => ({
      method: textOf(method).toUpperCase() || "GET",
      endpoint: textOf(endpoint),
    })),
    ...seenReadsOf(stored),
  };
}

type SignIn = Pick<Run, "recipe" | "session">;

function itemsOf(
  { source, origin: page = "" }: HeaderRule,
  url: string,
  { recipe, session }: SignIn,
): StorageItem[] {
  if (source === "cookie") return cookiesFor(url, session);
  // The token of an https page never travels in the clear.
  const mayGetPagesToken =
    isUrlAllowed(url, recipe.allowedDomains) && (isSecureAddress(url) || !page.startsWith("https:"));
  const origins = [new URL(url).origin, ...(mayGetPagesToken ? [page] : [])];
  return origins.flatMap((origin) => {
    const isIt = (entry: { origin: string }) => entry.origin === origin;
    const local = session.origins.find(isIt)?.localStorage;
    return (
      (source === "localStorage" ? local : session.tovixSessionStorage?.find(isIt)?.sessionStorage) ?? []
    );
  });
}

function storedValue(rule: HeaderRule, url: string, signIn: SignIn): string {
  const stored = itemsOf(rule, url, signIn).find(({ name }) => name === rule.key)?.value ?? "";
  if (rule.joined) return basicCredentialOf(stored);
  const value = rule.decode ? percentDecode(stored) : stored;
  return rule.jsonPath === undefined ? value : plainText(valueAtPath(parseJson(value), rule.jsonPath));
}

function formattedValue(rule: HeaderRule, url: string, signIn: SignIn): string {
  const value = storedValue(rule, url, signIn);
  return value && rule.format.replaceAll("{{value}}", () => value);
}

/** Appended as text: parsing an older system's query would lose the letters of its charset. */
function withPair(pairs: string, name: string, value: string): string {
  if (new URLSearchParams(pairs).has(name)) return pairs;
  return `${pairs}${pairs && "&"}${new URLSearchParams({ [name]: value })}`;
}

function withMember(json: string, name: string, value: string): string {
  const members = recordOf(parseJson(json));
  return members && !Object.hasOwn(members, name) ? JSON.stringify({ ...members, [name]: value }) : json;
}

/** The request as the system's own pages would send it. What it says by itself already stays. */
export function signedIn(request: WebRequest, signIn: SignIn): WebRequest {
  const { headerRules, parameterRules } = signIn.recipe;
  const valuesOf = <Rule extends HeaderRule>(rules: readonly Rule[]) =>
    rules
      .map((rule) => ({ rule, value: formattedValue(rule, request.url, signIn) }))
      .filter(({ value }) => value);
  const headers = valuesOf(headerRules).map(({ rule, value }) => [rule.name.toLowerCase(), value]);
  const isForm = request.headers["content-type"]?.includes("x-www-form-urlencoded");
  const addToBody = isForm ? withPair : withMember;
  let [address = "", query = ""] = request.url.replace(/#.*/s, "").split(/\?(.*)/s);
  let { body } = request;
  for (const { rule, value } of valuesOf(parameterRules))
    if (rule.in === "query") query = withPair(query, rule.name, value);
    else if (body !== undefined) body = addToBody(body, rule.name, value);
  if (query) address += `?${query}`;
  return { ...request, url: address, headers: { ...request.headers, ...Object.fromEntries(headers) }, body };
}

/** Calls the recipe's first endpoint for renewing a session. False when there is none, or when it did not work. */
export async function tryRefreshSession(run: Run, transport: Transport): Promise<boolean> {
  const candidate = run.recipe.refreshCandidates.find(
    ({ endpoint }) => isUrlAllowed(endpoint, transport.allowedDomains) && !isSignOutUrl(endpoint),
  );
  if (!candidate) return false;
  // A refusal may clear cookies that still work for other addresses.
  const jar = { cookies: structuredClone(run.session.cookies) };
  const request = { url: candidate.endpoint, method: candidate.method, headers: {} };
  const answer = await exchange({ ...transport, jar }, request).catch(() => null);
  if (!answer) return false;
  const { status, ok, cookiesSet } = answer;
  if (ok) run.session.cookies = jar.cookies;
  const outcome = { endpoint: redactUrl(candidate.endpoint), status, ok };
  run.sinks.events.push({ type: "auth:refresh", ...outcome, cookiesUpdated: ok ? cookiesSet : 0 });
  await appendAudit(run, { phase: "auth-refresh", ...outcome });
  return ok;
}
