/* What may be sent without the user's word. The request itself decides, whatever a skill or a plan calls it. */

import { isUrl } from "../addresses/index.ts";
import { fieldsOf, parseJson, plainText } from "../values/index.ts";
import { bodyCallsOf } from "./body-calls.ts";
import { routeOf } from "./routes.ts";
import { looksLikeLoginUrl } from "./sign-in.ts";
import {
  actsOnRecord,
  choosesAction,
  choosesRead,
  endsInAction,
  isNamedLikeRead,
  isReadMethod,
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

export type ReadJudge = (request: JudgedRequest) => boolean;

/** The pages that learning has opened read too. The list lies with the session, where no stranger's skill can write. */
export const readJudge =
  (shownRoutes: readonly string[]): ReadJudge =>
  (request) =>
    onlyReads(request) ||
    (isReadMethod(request.method) && isUrl(request.url) && shownRoutes.includes(routeOf(request.url)));

/** Wider, for the scripts of a page, which also renew their token. */
export function pageOnlyReads(request: JudgedRequest): boolean {
  const isRenewal = request.method.toUpperCase() === "POST" && looksLikeLoginUrl(request.url);
  if (!isRenewal) return onlyReads(request);
  return !isDisguisedWrite(request) && !endsInAction(request.url);
}
