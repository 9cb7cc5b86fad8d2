/* What may be sent without the user's word. The request itself decides, whatever a skill or a plan calls it. */

import { isUrl } from "../addresses/index.ts";
import { fieldsOf, parseJson, plainText, recordsOf, textOf, uniqueStrings } from "../values/index.ts";
import { bodyCallsOf } from "./body-calls.ts";
import type { SeenReads, ShownCall } from "./playbook.ts";
import { routeOf } from "./routes.ts";
import { looksLikeLoginUrl } from "./sign-in.ts";
import {
  actsOnRecord,
  choosesAction,
  choosesRead,
  endsInAction,
  isActionParameter,
  isNamedLikeRead,
  isReadMethod,
  queryPairsOf,
} from "./words.ts";

export interface JudgedRequest {
  /** Absolute or relative. */
  readonly url: string;
  readonly method: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: string | undefined;
}

const WRITE_METHOD = /^(?:put|patch|delete)$/i;

/** Of the query, and of a form or the top of a JSON object. */
export function parametersOf({ url, body = "" }: JudgedRequest): [name: string, value: string][] {
  const query = /^[^#?]*\?([^#]*)/.exec(url)?.[1] ?? "";
  const members = Object.entries(fieldsOf(parseJson(body)));
  return [
    ...new URLSearchParams(`${query}&${body}`).entries(),
    ...members.map(([name, value]): [string, string] => [name, plainText(value)]),
  ];
}

/** A request that stands for another method, or a GraphQL mutation. */
export function isDisguisedWrite(request: JudgedRequest): boolean {
  const overrides = [...Object.entries(request.headers ?? {}), ...parametersOf(request)].filter(([name]) =>
    /^(?:_method$|x-(?:http-)?method)/i.test(name),
  );
  return (
    overrides.some(([, method]) => WRITE_METHOD.test(method)) ||
    parametersOf(request).some(([name, value]) => name === "query" && /^\s*mutation\b/.test(value))
  );
}

/**
 * A GET reads unless its address orders something, or may order something of one record. Any other request reads only
 * when its own name says so: the operation that its body calls, else the end of its path, else the action it chooses.
 */
export function onlyReads(request: JudgedRequest): boolean {
  const { method, url, body = "" } = request;
  if (!isUrl(url, "http://host") || isDisguisedWrite(request)) return false;
  const calls = bodyCallsOf(body);
  if (calls.length > 0) return calls.every(({ reads }) => reads);
  const parameters = parametersOf(request);
  if (endsInAction(url) || parameters.some(([name, value]) => choosesAction(name, value))) return false;
  if (isReadMethod(method)) return !actsOnRecord(url);
  if (!/^(?:post|put)$/i.test(method)) return false;
  return isNamedLikeRead(url) || parameters.some(([name, value]) => choosesRead(name, value));
}

/** What tells the request of a list from others that go to the same address. Its URL is absolute. */
export function shownCallOf({
  method,
  url,
  body = "",
}: Pick<JudgedRequest, "method" | "url" | "body">): ShownCall {
  const json = parseJson(body);
  const pairs = [
    ...queryPairsOf(url),
    ...(json === undefined ? [...new URLSearchParams(body).entries()] : Object.entries(fieldsOf(json))),
  ];
  const calls = bodyCallsOf(body).map(({ name }) => name);
  const actions = pairs.flatMap(([name, value]) =>
    isActionParameter(name) ? `${name}=${plainText(value)}` : [],
  );
  return {
    call: [method.toUpperCase(), routeOf(url), ...calls, ...actions].join(" "),
    members: [...new Set(pairs.map(([name]) => name))].sort(),
  };
}

/** One with other members may store them: many addresses list for a page's number, and create for a title. */
function isShownCall(request: JudgedRequest, shownCalls: readonly ShownCall[]): boolean {
  if (!isUrl(request.url) || request.method.toUpperCase() !== "POST" || isDisguisedWrite(request))
    return false;
  const { call, members } = shownCallOf(request);
  return shownCalls.some(
    (shown) => shown.call === call && members.every((one) => shown.members.includes(one)),
  );
}

/** From the recipe beside a session. Anything else reads as nothing seen. */
export function seenReadsOf(recipe: unknown): SeenReads {
  const { shownRoutes, shownCalls } = fieldsOf(recipe);
  return {
    shownRoutes: uniqueStrings(shownRoutes),
    shownCalls: recordsOf(shownCalls).map(({ call, members }) => ({
      call: textOf(call),
      members: uniqueStrings(members),
    })),
  };
}

export type ReadJudge = (request: JudgedRequest) => boolean;

/** What learning has seen lies with the session, where no stranger's skill can write. */
export const readJudge =
  ({ shownRoutes, shownCalls }: SeenReads): ReadJudge =>
  (request) =>
    onlyReads(request) ||
    isShownCall(request, shownCalls) ||
    (isReadMethod(request.method) && isUrl(request.url) && shownRoutes.includes(routeOf(request.url)));

/** Wider, for the scripts of a page, which also renew their token. */
export function pageOnlyReads(request: JudgedRequest): boolean {
  const isRenewal = request.method.toUpperCase() === "POST" && looksLikeLoginUrl(request.url);
  if (!isRenewal) return onlyReads(request);
  return !isDisguisedWrite(request) && !endsInAction(request.url);
}
