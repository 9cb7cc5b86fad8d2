/* Systems with one address for all operations name the operation in the body: JSON-RPC and GraphQL. */
import { fieldsOf, isPlainRecord, listOf, parseJson, textOf } from "../values/index.ts";
import { saysItReads } from "./words.ts";

interface BodyCall {
  /** As the system spells it, as in "model.party.party.search_read". */
  readonly name: string;
  readonly reads: boolean;
  /** A GraphQL mutation, which says itself that it writes. */
  readonly isMutation: boolean;
}

/** Such a method only hands on the one that its parameters name. */
const HANDS_ON = /^(?:call|execute|invoke|dispatch)$/i;

/** A method "read" gets records where it is told their fields, and elsewhere marks a message as read. */
const namesFields = (params: unknown) =>
  listOf(params).some(
    (param) => Array.isArray(param) && param.length > 0 && param.every((one) => typeof one === "string"),
  );

function rpcCallOf(body: Record<string, unknown>): BodyCall | null {
  const { method, params, jsonrpc, type } = body;
  if (typeof method !== "string" || !(params !== undefined || jsonrpc !== undefined || type === "rpc"))
    return null;
  const inner = fieldsOf(params);
  const handsOn = HANDS_ON.test(method);
  const name = handsOn ? textOf(inner.method) : method;
  if (!name) return null;
  const last = name.split(/[./:#]+/).at(-1) ?? "";
  const reads = last === "read" ? namesFields(params) || namesFields(inner.args) : saysItReads(last);
  return { name, reads, isMutation: false };
}

function graphqlCallOf({ query, operationName, extensions }: Record<string, unknown>): BodyCall | null {
  const text = textOf(query).replace(/^\s*#.*$/gm, "");
  const given = textOf(operationName);
  // A query that the server has stored is sent as its name and a digest.
  if (!text && given && fieldsOf(extensions).persistedQuery)
    return { name: given, reads: saysItReads(given) || /query$/i.test(given), isMutation: false };
  if (!/^\s*(?:(?:query|mutation|subscription|fragment)\b[^{]*)?\{/.test(text)) return null;
  const first = /\{\s*(?:\w+\s*:\s*)?(\w+)/.exec(text.replace(/\bfragment\b[^{]*\{[^}]*\}/g, ""))?.[1] ?? "";
  const name = given || /\b(?:query|mutation)\s+(\w+)/.exec(text)?.[1] || first || "query";
  const isMutation = /(?:^|\})\s*(?:mutation|subscription)\b/m.test(text);
  return { name, reads: !isMutation, isMutation };
}

/** Empty when the body names no operation, so that the address does. */
export function bodyCallsOf(body: string): BodyCall[] {
  const operations = [parseJson(body)].flat().filter(isPlainRecord);
  return operations.flatMap((operation) => rpcCallOf(operation) ?? graphqlCallOf(operation) ?? []);
}
