/* How a system with one address for all operations wants to be called: by JSON-RPC or by GraphQL. */
import { isPlainRecord, plainText } from "../../../../shared/values/index.ts";
import type { ApiContract, RequestField } from "../../../../shared/web-systems/index.ts";
import { isHarmlessValue } from "./infer-schema.ts";

const LONGEST_EXAMPLE = 2500;
const MOST_ITEMS = 60;

export interface CallForm {
  readonly names: Pick<ApiContract, "operationId" | "summary">;
  readonly fixedBody: Readonly<Record<string, unknown>>;
  /** What the caller gives as a whole. */
  readonly fields: readonly RequestField[];
  /** The member whose own members the caller gives. Empty when there is none. */
  readonly open: string;
}

/** Names of fields have dots, formats have signs, and filters name a comparison and an order. */
const isCode = (text: string) =>
  /^(?:(?:ASC|DESC)\b[A-Z ]*|[=<>!]{1,3})$/.test(text) ||
  (/^[\w.%/,:-]{0,32}$/.test(text) && isHarmlessValue(text.replace(/\W/g, "") || "x"));

/** The parameters stand by their place, so only an example tells what they are. It keeps no name, text or key. */
function withoutPersonalValues(value: unknown): unknown {
  if (Array.isArray(value)) return value.slice(0, MOST_ITEMS).map(withoutPersonalValues);
  if (isPlainRecord(value))
    return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, withoutPersonalValues(one)]));
  if (typeof value === "string") return isCode(value) ? value : "";
  return typeof value !== "number" || isHarmlessValue(value) ? value : 0;
}

function exampleOf(params: unknown): Pick<RequestField, "examples"> {
  const example = JSON.stringify(withoutPersonalValues(params));
  return example.length <= LONGEST_EXAMPLE ? { examples: [example] } : {};
}

/** `operation` is the one that the body names, or "*" for a call that its caller names. Null for any other body. */
export function callFormOf(body: unknown, operation: string): CallForm | null {
  if (!isPlainRecord(body)) return null;
  const isAny = operation === "*";
  const isGraphql = typeof body.query === "string";
  const [named, given] = isGraphql ? ["query", "variables"] : ["method", "params"];
  const { [named]: name, [given]: params, operationName, extensions: _stored, ...rest } = body;
  const isList = Array.isArray(params);
  const type = isList ? "array" : "object";
  const parameters: RequestField = { name: given, in: "body", type, required: isList, ...exampleOf(params) };
  if (!isAny)
    return {
      names: { operationId: operation },
      fixedBody: { ...rest, ...(plainText(operationName) && { operationName }), [named]: name },
      ...(isList ? { fields: [parameters], open: "" } : { fields: [], open: given }),
    };
  const call: RequestField = {
    name: named,
    in: "body",
    type: "string",
    required: true,
    examples: [plainText(name)],
  };
  return {
    names: { summary: isGraphql ? "any GraphQL operation" : "any method by its name" },
    fixedBody: rest,
    fields: [call, parameters],
    open: "",
  };
}
