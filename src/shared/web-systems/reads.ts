/* What may be sent without the user's word. The request itself decides, whatever a skill or a plan calls it. */
import { fieldsOf, parseJson, textOf } from "../values/index.ts";
import { looksLikeLoginUrl } from "./sign-in.ts";
import { choosesAction, endsInAction, isNamedLikeRead, isReadLikeRequest } from "./words.ts";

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
    ...members.map(([name, value]): [string, string] => [name, textOf(value)]),
  ];
}

const graphqlTextsOf = ({ body = "" }: JudgedRequest) =>
  [parseJson(body)].flat().map((operation) => textOf(fieldsOf(operation).query));

/** A request that stands for another method, or a GraphQL mutation. */
export function isDisguisedWrite(request: JudgedRequest): boolean {
  const overrides = [...Object.entries(request.headers ?? {}), ...parametersOf(request)].filter(([name]) =>
    /^(?:_method$|x-(?:http-)?method)/i.test(name),
  );
  return (
    overrides.some(([, method]) => WRITE_METHOD.test(method)) ||
    graphqlTextsOf(request).some((text) => /(?:^|\})\s*mutation\b/m.test(text))
  );
}

function showsWrite(request: JudgedRequest): boolean {
  return (
    !URL.canParse(request.url, "http://host") ||
    endsInAction(request.url) ||
    isDisguisedWrite(request) ||
    parametersOf(request).some(([name, value]) => choosesAction(name, value))
  );
}

export function onlyReads(request: JudgedRequest): boolean {
  return isReadLikeRequest(request.method, request.url) && !showsWrite(request);
}

/** Wider, for the scripts of a page: they also read by GraphQL and by a POST to "getOrders", and renew their token. */
export function pageOnlyReads(request: JudgedRequest): boolean {
  if (request.method.toUpperCase() !== "POST") return onlyReads(request);
  const { url } = request;
  const isQuery = graphqlTextsOf(request).some((text) => /^\s*(?:query\b[^{]*)?\{/.test(text));
  return (
    !showsWrite(request) &&
    (isReadLikeRequest("POST", url) || isNamedLikeRead(url) || isQuery || looksLikeLoginUrl(url))
  );
}
