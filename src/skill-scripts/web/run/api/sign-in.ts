import { unescape as percentDecode } from "node:querystring";
import { isSecureAddress } from "../../../../shared/addresses/index.ts";
import {
  fieldsOf,
  type LooseRecord,
  parseJson,
  plainText,
  recordsOf,
  textOf,
  uniqueStrings,
} from "../../../../shared/values/index.ts";
import {
  type AuthRecipe,
  cookiesFor,
  type HeaderRule,
  isSignOutUrl,
  isUrlAllowed,
  normalizeAllowList,
  type StorageItem,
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
    jsonPath,
  };
  return [{ name, source, ...lookUp, format: textOf(rule.format) || "{{value}}" }];
}

/** Anything that is no recipe reads as one without rules. */
export function authRecipeOf(stored: unknown): AuthRecipe {
  const { allowedDomains, headerRules, refreshCandidates } = fieldsOf(stored);
  return {
    allowedDomains: normalizeAllowList(uniqueStrings(allowedDomains)),
    headerRules: recordsOf(headerRules).flatMap(headerRulesOf),
    refreshCandidates: recordsOf(refreshCandidates).map(({ method, endpoint }) => ({
      method: textOf(method).toUpperCase() || "GET",
      endpoint: textOf(endpoint),
    })),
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
  const value = rule.decode ? percentDecode(stored) : stored;
  return rule.jsonPath === undefined ? value : plainText(valueAtPath(parseJson(value), rule.jsonPath));
}

export function signInHeaders(url: string, signIn: SignIn): Record<string, string> {
  const headers = signIn.recipe.headerRules.flatMap((rule) => {
    const value = storedValue(rule, url, signIn);
    return value ? [[rule.name.toLowerCase(), rule.format.replaceAll("{{value}}", () => value)]] : [];
  });
  return Object.fromEntries(headers);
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
