import type { Plugin } from "@opencode-ai/plugin";
import { fieldsOf, parseJson, textOf } from "../../shared/values/index.ts";

const TOO_MANY_REQUESTS = 429;
const PAYMENT_REQUIRED = 402;
/** Limits count the requests of the last minute. */
const LONGEST_LIMIT_MS = 60_000;
/** In the names that services give to their refusals, not in their sentences. */
const OF_AN_ACCOUNT = /quota|balance|billing|credit/i;

const nextFetch = globalThis.fetch;
/** By origin. */
const lastAnswers = new Map<string, number>();

/**
 * Services refuse a request with the same status when too many came and when the account has nothing left, and some
 * with the same name for both. One that says when to ask again means a limit, as may one that has just answered.
 */
async function withTrueStatus(refusal: Response, origin: string): Promise<Response> {
  const { headers, statusText } = refusal;
  const mayPass =
    headers.has("retry-after") ||
    headers.has("retry-after-ms") ||
    performance.now() - (lastAnswers.get(origin) ?? Number.NEGATIVE_INFINITY) < LONGEST_LIMIT_MS;
  if (mayPass) return refusal;
  const text = await refusal.text();
  const { type, code } = fieldsOf(fieldsOf(parseJson(text)).error);
  const status = OF_AN_ACCOUNT.test(`${textOf(type)} ${textOf(code)}`) ? PAYMENT_REQUIRED : TOO_MANY_REQUESTS;
  return new Response(text, { status, statusText, headers });
}

const fetchWithTrueStatus = async (...[input, options]: Parameters<typeof fetch>): Promise<Response> => {
  const response = await nextFetch(input, options);
  const { origin } = new URL(input instanceof Request ? input.url : input);
  if (response.ok) lastAnswers.set(origin, performance.now());
  return response.status === TOO_MANY_REQUESTS ? withTrueStatus(response, origin) : response;
};

globalThis.fetch = Object.assign(fetchWithTrueStatus, nextFetch);

/** The engine asks again for more than a minute after the status 429, and reports any other refusal at once. */
export const UsedUpAccountPlugin: Plugin = async () => ({});
