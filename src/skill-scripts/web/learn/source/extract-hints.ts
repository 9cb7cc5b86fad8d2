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
const METHOD_MEMBER = new RegExp(String.raw`\b(?:method|type)\s*:\s*${QUOTE}(${VERB})${QUOTE}`, "i");
const URL_MEMBER = new RegExp(String.raw`\b(?:url|path|endpoint)\s*:\s*${QUOTE}(${API_PATH})${QUOTE}`, "gi");
const ROUTE_MEMBER = new RegExp(
  String.raw`\b(?:path|route|redirect|to)\s*:\s*${QUOTE}(/${PATH_TAIL})${QUOTE}`,
  "g",
);
const ROUTE_LITERAL = new RegExp(String.raw`${QUOTE}(/:?[\w-]+(?:/:?[\w.~-]+)*/?)${QUOTE}`, "g");
const API_PREFIX = /^\/(?:api|graphql|rest|rpc|v\d+)(?:\/|$)/i;

const METHOD_ARGUMENT = new RegExp(String.raw`^\s*,\s*${QUOTE}(${VERB})${QUOTE}`, "i");
const VERB_CALL = new RegExp(String.raw`\.\$?(${VERB})\s*\(\s*$`, "i");
const NEAR_CHARS = 160;

const verbIn = (options: string) => (METHOD_ARGUMENT.exec(options) ?? METHOD_MEMBER.exec(options))?.[1];

const methodOf = (verb: string | undefined, options: string) =>
  (verb ?? verbIn(options) ?? "GET").toUpperCase();

/** A bundle has renamed the function that sends. Without the method that stands beside it, a write would be probed. */
function literalMention({ 0: literal, 1: path = "", index, input }: RegExpExecArray): Mention {
  const before = input.slice(Math.max(index - NEAR_CHARS, 0), index);
  const after = input.slice(index + literal.length, index + literal.length + NEAR_CHARS);
  const verb =
    VERB_CALL.exec(before)?.[1] ??
    verbIn(after.split(/[});]/)[0] ?? "") ??
    verbIn(before.split(/[{(;]/).at(-1) ?? "");
  return { path, ...(verb && { method: verb.toUpperCase() }), callsite: "string-literal" };
}

const pathsIn = (text: string, pattern: RegExp) =>
  Array.from(text.matchAll(pattern), ([, path = ""]) => path);

/** A template literal's "${order.id}" becomes a parameter like any other. */
const withPlainParameters = (path: string) => path.replace(/\$\{[^}]*?(\w+)\}/g, "{$1}");

function compacted(mentions: readonly Mention[]): Mention[] {
  return mentions.map((one) => ({ ...one, path: compactPath(one.path) })).filter(({ path }) => path);
}

export function extractHintsFromSource(text: string): { api: Mention[]; routes: Mention[] } {
  const literals = Array.from(text.matchAll(API_LITERAL), literalMention);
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
