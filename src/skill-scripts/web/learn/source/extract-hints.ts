import { compactPath, type Mention } from "./hint-list.ts";

/* Every repetition in these patterns is bounded or stops at a quote, so that a large bundle takes linear time. */

const QUOTE = "[\"'`]";
const PATH_TAIL = String.raw`[\w./:{}?=&%~-]*`;
const API_PATH = String.raw`/(?:api|graphql|rest|rpc|v\d+|admin/api|openapi)${PATH_TAIL}`;
const VERB = "get|post|put|patch|delete|head|options";
const CALL = String.raw`(?:\b(?:fetch|request|axios|http|client|api|service))(?:\.(${VERB}))?\s*\(\s*`;

const API_LITERAL = new RegExp(`${QUOTE}(${API_PATH})${QUOTE}`, "g");
const METHOD_CALL = new RegExp(`${CALL}${QUOTE}([^"'\`]+)${QUOTE}([^)]{0,800})\\)`, "gi");
const OBJECT_CALL = new RegExp(String.raw`${CALL}\{([^)]{0,1200})\}\s*\)`, "gi");
const METHOD_MEMBER = new RegExp(String.raw`\bmethod\s*:\s*${QUOTE}(${VERB})${QUOTE}`, "i");
const URL_MEMBER = new RegExp(String.raw`\b(?:url|path|endpoint)\s*:\s*${QUOTE}(${API_PATH})${QUOTE}`, "gi");
const ROUTE_MEMBER = new RegExp(
  String.raw`\b(?:path|route|redirect|to)\s*:\s*${QUOTE}(/${PATH_TAIL})${QUOTE}`,
  "g",
);
const ROUTE_LITERAL = new RegExp(String.raw`${QUOTE}(/:?[\w-]+(?:/:?[\w.~-]+)*/?)${QUOTE}`, "g");
const API_PREFIX = /^\/(?:api|graphql|rest|rpc|v\d+)(?:\/|$)/i;

const methodOf = (verb: string | undefined, options: string) =>
  (verb ?? METHOD_MEMBER.exec(options)?.[1] ?? "GET").toUpperCase();

const pathsIn = (text: string, pattern: RegExp) =>
  Array.from(text.matchAll(pattern), ([, path = ""]) => path);

/** A template literal's "${order.id}" becomes a parameter like any other. */
const withPlainParameters = (path: string) => path.replace(/\$\{[^}]*?(\w+)\}/g, "{$1}");

function compacted(mentions: readonly Mention[]): Mention[] {
  return mentions.map((one) => ({ ...one, path: compactPath(one.path) })).filter(({ path }) => path);
}

export function extractHintsFromSource(text: string): { api: Mention[]; routes: Mention[] } {
  const literals = pathsIn(text, API_LITERAL).map((path): Mention => ({ path, callsite: "string-literal" }));
  const methodCalls = Array.from(
    text.matchAll(METHOD_CALL),
    ([, verb, path = "", options = ""]): Mention => ({
      path: withPlainParameters(path),
      method: methodOf(verb, options),
      callsite: "method-call",
    }),
  );
  const objectCalls = [...text.matchAll(OBJECT_CALL)].flatMap(([, verb, members = ""]) =>
    pathsIn(members, URL_MEMBER).map(
      (path): Mention => ({ path, method: methodOf(verb, members), callsite: "object-call" }),
    ),
  );
  const routes = compacted(
    [...pathsIn(text, ROUTE_MEMBER), ...pathsIn(text, ROUTE_LITERAL)].map((path) => ({ path })),
  );
  return {
    api: compacted([...literals, ...methodCalls, ...objectCalls]),
    routes: routes.filter(({ path }) => !API_PREFIX.test(path)),
  };
}
