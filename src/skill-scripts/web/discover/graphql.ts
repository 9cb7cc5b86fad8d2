/*
 * Turns the answer to a GraphQL introspection query into contracts and data schemas. The types
 * become a map of flat JSON schemas first, since the contracts then look up what they return in it
 * by name. Next, the fields of the query and mutation root types become one contract each, within
 * a shared cap. All contracts have the same endpoint and method, and differ by operation and
 * arguments.
 */
import { fieldsOf, type LooseRecord, recordOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import type { ApiContract, JsonSchema } from "../../../shared/web-systems/index.ts";
import { isSensitiveName, responseShapeFromSchema } from "../model/index.ts";
import { MAX_CONTRACTS, MAX_DATA_SCHEMAS, type Published } from "./published.ts";

export const INTROSPECTION_BODY = JSON.stringify({
  query:
    "query IntrospectionQuery{__schema{queryType{name}mutationType{name}types{kind name fields{name args{name type{kind name ofType{kind name ofType{kind name}}}}type{kind name ofType{kind name ofType{kind name}}}}inputFields{name type{kind name ofType{kind name}}}enumValues{name}}}}",
});

/**
 * Names that are not listed here, such as ID, enums and object types, fall back to "string" in
 * `unwrap`.
 */
const SCALAR_WORDS = new Map([
  ["Int", "number"],
  ["Float", "number"],
  ["Boolean", "boolean"],
]);

/** A type reference without its wrappers. */
function unwrap(reference: unknown) {
  // GraphQL wraps a type in nameless NON_NULL and LIST layers, so the walk goes down to the first
  // type with a name and notes the layers on its way. For `[Int]!` it notes NON_NULL and LIST and
  // ends at Int: the word is "number", and both flags are true.
  const kinds: unknown[] = [];
  let type = recordOf(reference);
  for (; type && !type.name; type = recordOf(type.ofType)) kinds.push(type.kind);
  const name = textOf(type?.name) || "Unknown";
  const word = SCALAR_WORDS.get(name) ?? "string";
  return { name, word, isRequired: kinds.includes("NON_NULL"), isList: kinds.includes("LIST") };
}

/**
 * Serves the root types as well, so an operation with a sensitive name gets no contract.
 */
const usableFields = (fields: unknown) =>
  recordsOf(fields).filter(({ name }) => textOf(name) && !isSensitiveName(textOf(name)));

function dataSchemaOf({ kind, fields, inputFields, enumValues }: LooseRecord): JsonSchema | null {
  if (kind === "ENUM") return { type: "string", enum: recordsOf(enumValues).map(({ name }) => name) };
  // Other kinds, such as scalars, unions and interfaces, get no data schema.
  if (kind !== "OBJECT" && kind !== "INPUT_OBJECT") return null;
  const properties = usableFields(kind === "OBJECT" ? fields : inputFields).map((field) => {
    // A field whose type is another object is not followed but written as "string". Types that
    // refer to each other can therefore cause no endless recursion.
    const { word, isList } = unwrap(field.type);
    return [field.name, isList ? { type: "array", items: { type: word } } : { type: word }];
  });
  return { type: "object", properties: Object.fromEntries(properties) };
}

function dataSchemasOf(types: readonly LooseRecord[]): Map<string, JsonSchema> {
  const named = types.flatMap((type) => {
    const name = textOf(type.name);
    // GraphQL keeps names that begin with "__" for its introspection system, so those types say
    // nothing about the system's own data.
    const schema = name && !name.startsWith("__") && dataSchemaOf(type);
    return schema ? [[name, schema] as const] : [];
  });
  return new Map(named.slice(0, MAX_DATA_SCHEMAS));
}

/** Null when the answer is no introspection, or names no operation. */
export function normalizeGraphQLIntrospection(answer: unknown, endpoint: string): Published | null {
  // Takes the usual answer with its `data` envelope, and also a bare `__schema`.
  const schema = fieldsOf(fieldsOf(fieldsOf(answer).data).__schema ?? fieldsOf(answer).__schema);
  const types = recordsOf(schema.types);
  const dataSchemas = dataSchemasOf(types);

  function contractsOf(operation: "query" | "mutation"): ApiContract[] {
    // The schema names its own root types, so the type is looked up by that name and not assumed
    // to be "Query" or "Mutation".
    const rootName = textOf(fieldsOf(schema[`${operation}Type`]).name);
    return usableFields(types.find(({ name }) => name === rootName)?.fields).map((field) => {
      // A type without an entry in the map, such as a union or one beyond the cap, leaves a plain
      // object schema and an empty shape.
      const returned = dataSchemas.get(unwrap(field.type).name);
      return {
        id: `gql-${operation}-${field.name}`.toLowerCase().slice(0, 80),
        source: "graphql",
        authoritative: true,
        endpoint,
        method: "POST",
        risk: operation === "query" ? "read" : "submit",
        operationId: textOf(field.name),
        graphqlOperation: operation,
        contentType: "json",
        requestFields: recordsOf(field.args).map(({ name, type }) => ({
          name: textOf(name),
          in: "graphql-arg",
          type: unwrap(type).word,
          required: unwrap(type).isRequired,
        })),
        responseSchema: returned ?? { type: "object" },
        responseShape: returned ? responseShapeFromSchema(returned) : {},
      };
    });
  }

  // Queries come first, so the cap cuts mutations before it cuts any query.
  const contracts = [...contractsOf("query"), ...contractsOf("mutation")].slice(0, MAX_CONTRACTS);
  // Null makes the caller go on to the next address.
  if (contracts.length === 0) return null;
  return {
    source: { kind: "graphql", url: endpoint, endpointCount: contracts.length },
    contracts,
    dataSchemas: Object.fromEntries(dataSchemas),
    warnings: [],
  };
}
