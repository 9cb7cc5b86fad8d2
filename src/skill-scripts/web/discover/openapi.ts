/*
 * Turns an OpenAPI 3 or Swagger 2 document into contracts, data schemas and warnings. The version
 * decides where server addresses and named schemas are read from; after that both kinds take the
 * same path. The servers are first adjusted to what can be reached, then each operation is joined
 * to the first base whose address the allowlist permits. An operation without such an address
 * becomes a warning, and the others become contracts with request fields, schemas and a content
 * type. `Operation` carries one method of one path through these steps, and `Origin` tells where
 * the document came from and what may be reached.
 */
import { isUrl } from "../../../shared/addresses/index.ts";
import {
  fieldsOf,
  firstText,
  isPlainRecord,
  type LooseRecord,
  listOf,
  plainText,
  recordsOf,
  textOf,
  uniqueStrings,
} from "../../../shared/values/index.ts";
import {
  type ApiContract,
  isReadMethod,
  isUrlAllowed,
  type JsonSchema,
  joinUrl,
  type RequestField,
} from "../../../shared/web-systems/index.ts";
import { contractIdOf, isSensitiveName, jsonType, responseShapeFromSchema } from "../model/index.ts";
import { MAX_CONTRACTS, MAX_DATA_SCHEMAS, type Published } from "./published.ts";
import { derefSchema, partOf } from "./references.ts";

/**
 * Other keys of a path item, such as `parameters` or `options`, make no operation. The order here
 * is also the order of the contracts within a path.
 */
const METHODS = ["get", "post", "put", "patch", "delete", "head"];
const MAX_FIELDS = 120;
const MAX_ENUM_VALUES = 40;
const MAX_SUMMARY = 200;
/**
 * In characters, for the text between the braces of a label.
 */
const MAX_INSIDE = 400;
const JSON_BODY = "application/json";
const FORM_BODY = "application/x-www-form-urlencoded";

interface Operation {
  /** In upper case. */
  readonly method: string;
  readonly route: string;
  readonly members: LooseRecord;
  /** Its own, then those that its path has for all methods. */
  readonly parameters: readonly LooseRecord[];
}

/**
 * The Swagger version may be the text "2.0" or the number 2, which is what 2.0 becomes when it is
 * written without quotes.
 */
function detectOpenApi({ openapi, swagger }: LooseRecord) {
  if (textOf(openapi).startsWith("3")) return "openapi3";
  return swagger === "2.0" || swagger === 2 ? "swagger2" : null;
}

/** With the default of each variable, as in "/api/{version}". */
function serverAddress({ url, variables }: LooseRecord): string {
  // With "v2" as the default of `version`, "/api/{version}" becomes "/api/v2". A variable without
  // a usable default keeps its braces.
  return textOf(url).replace(
    /\{([^{}]+)\}/g,
    (written, name: string) => plainText(fieldsOf(fieldsOf(variables)[name]).default) || written,
  );
}

function serversOf(document: LooseRecord, baseUrl: string): string[] {
  // A server may be relative, such as "/v1", so it is joined to the base URL. When no server is
  // left, the base URL itself stands in.
  const servers = recordsOf(document.servers)
    .map((server) => serverAddress(server))
    .flatMap((url) => (url ? joinUrl(baseUrl, url) : []))
    .filter(Boolean);
  return servers.length > 0 ? servers : [baseUrl];
}

function swaggerBasesOf({ schemes, host, basePath }: LooseRecord, baseUrl: string): string[] {
  const base = isUrl(baseUrl) ? new URL(baseUrl) : { protocol: "https:", host: "" };
  // `protocol` ends in a colon, which the slice takes off: "https:" becomes "https".
  const listed = listOf(schemes).length > 0 ? listOf(schemes) : [base.protocol.slice(0, -1)];
  // One base for each scheme. With "http" and "https" and the base path "/v2" there are two, and a
  // missing host is taken from the base URL.
  return listed.map((scheme) => `${scheme}://${firstText(host, base.host)}${textOf(basePath)}`);
}

/**
 * Frameworks write down the address that they see, and know nothing of the proxy in front of them: its encryption, or
 * its host. So a server on the system's host keeps the system's https, and when none of the servers may be reached,
 * their paths are taken to lie where the document came from.
 */
function reachableBases(servers: readonly string[], { url, baseUrl, allowedDomains }: Origin): string[] {
  // Keeps the server's path and takes scheme, host and port from the origin. Text that is no whole
  // URL passes unchanged.
  const under = (origin: string, server: string) =>
    isUrl(server) ? new URL(origin).origin + new URL(server).pathname : server;
  const base = new URL(baseUrl);
  // Compares `hostname`, which has no port. A server that names plain http and port 8080 on the
  // same host thus moves to the base URL's https and port.
  const isBehindProxy = (server: string) =>
    base.protocol === "https:" &&
    isUrl(server) &&
    new URL(server).hostname === base.hostname &&
    server.startsWith("http:");
  const placed = servers.map((server) => (isBehindProxy(server) ? under(baseUrl, server) : server));
  const isAllowed = (server: string) => isUrlAllowed(server, allowedDomains);
  // One allowed server is enough to keep the whole list, since `normalizeOpenApi` tests the
  // address of every operation again. If none is allowed, all paths move to the origin of the
  // document.
  return placed.some(isAllowed) ? placed : placed.map((server) => under(url, server));
}

function operationsOf(document: LooseRecord): Operation[] {
  return Object.entries(fieldsOf(document.paths)).flatMap(([route, item]) =>
    METHODS.flatMap((method) => {
      const { [method]: members, parameters: shared } = fieldsOf(item);
      if (!isPlainRecord(members)) return [];
      // The operation's own parameters must come first: `requestFieldsFor` keeps the first of two
      // with the same place and name, so they override the shared ones.
      const parameters = [...listOf(members.parameters), ...listOf(shared)].map((one) =>
        partOf(one, document),
      );
      return { method: method.toUpperCase(), route, members, parameters };
    }),
  );
}

/** OpenAPI 3 has a schema for each media type, Swagger 2 only one. */
function schemaIn(holder: unknown, document: LooseRecord): JsonSchema | undefined {
  const part = partOf(holder, document);
  const content = fieldsOf(part.content);
  // JSON is preferred, then the first media type listed. Without `content` the part itself is
  // read, because Swagger 2 puts `schema` directly on a body parameter or a response.
  const { schema } = fieldsOf(content[JSON_BODY] ?? Object.values(content)[0] ?? part);
  return isPlainRecord(schema) ? derefSchema(schema, document) : undefined;
}

function successOf({ responses }: LooseRecord): unknown {
  const answers = fieldsOf(responses);
  // Keys that are whole numbers come in rising order in JavaScript, so 200 is found before 201
  // however the document lists them. "default" is read when no such status exists.
  return answers[Object.keys(answers).find((status) => /^2\d\d$/.test(status)) ?? "default"];
}

/** Of all parts of a composed schema; where it offers a choice, of the first. */
function membersOf(schema: unknown): { properties: LooseRecord; required: readonly unknown[] } {
  const { properties, required, allOf, oneOf, anyOf } = fieldsOf(schema);
  // Calls itself for the parts, so compositions within compositions are merged too.
  const parts = [...listOf(allOf), ...listOf(oneOf).slice(0, 1), ...listOf(anyOf).slice(0, 1)].map(membersOf);
  // On the same property name a later part replaces an earlier one, and the schema's own
  // properties replace both. `required` may hold repeats, which do no harm because it is just
  // searched.
  return {
    properties: Object.assign({}, ...parts.map((part) => part.properties), fieldsOf(properties)),
    required: [...parts.flatMap((part) => part.required), ...listOf(required)],
  };
}

/** What an entry of a list or an object holds. The agent would have to guess it. */
function insideOf(schema: unknown): string {
  const { items } = fieldsOf(schema);
  // For a list the members of its entries count, otherwise those of the object itself. Read-only
  // members are left out, since this describes what is to be sent.
  const members = Object.entries(membersOf(items ?? schema).properties).filter(
    ([name, member]) => !isSensitiveName(name) && fieldsOf(member).readOnly !== true,
  );
  const listed = members.map(([name, member]) => `${name}: ${jsonType(member)}`).join(", ");
  // Reads "each {name: type, ...}" for a list and "with {...}" for an object. Without members it
  // is empty, and `fieldOf` then adds no label.
  return listed && `${items ? "each" : "with"} {${listed.slice(0, MAX_INSIDE)}}`;
}

function fieldOf(name: string, place: string, required: boolean, schema: unknown): RequestField {
  const inside = place === "body" ? insideOf(schema) : "";
  // One value more than the cap is taken, to tell a full list from a cut one. With 40 values all
  // of them become `enum`; with 60, 41 are taken, and the first 40 become `examples`.
  const values = listOf(fieldsOf(schema).enum).slice(0, MAX_ENUM_VALUES + 1);
  // A list that was cut would refuse the values that it has lost.
  const listed = values.length > MAX_ENUM_VALUES ? { examples: values.slice(0, -1) } : { enum: values };
  return {
    name: name.trim(),
    in: place,
    type: jsonType(schema),
    required,
    ...(inside && { label: `${name.trim()}, ${inside}` }),
    ...(values.length > 0 && listed),
  };
}

function requestFieldsFor({ parameters }: Operation, body: JsonSchema | undefined, document: LooseRecord) {
  // A body parameter is left out because its properties arrive through `body`. Headers and cookies
  // do not become request fields.
  const ofParameters = parameters
    .filter((parameter) => !["header", "cookie", "body"].includes(textOf(parameter.in)))
    .map((parameter) => {
      // Swagger 2 writes type and enum on the parameter itself, so without a `schema` the
      // parameter serves as one.
      const schema = parameter.schema ? derefSchema(parameter.schema, document) : parameter;
      return fieldOf(textOf(parameter.name), firstText(parameter.in, "query"), !!parameter.required, schema);
    });
  const { properties, required } = membersOf(body);
  const ofBody = Object.entries(properties)
    .filter(([, schema]) => fieldsOf(schema).readOnly !== true)
    .map(([name, schema]) => fieldOf(name, "body", required.includes(name), schema));
  // The place is part of the key, so an "id" in the path and an "id" in the body both stay.
  const byPlace = new Map<string, RequestField>();
  for (const field of [...ofParameters, ...ofBody]) {
    const key = `${field.in}:${field.name}`;
    if (field.name && !isSensitiveName(field.name) && !byPlace.has(key)) byPlace.set(key, field);
  }
  // Cut after repeats are gone. Parameters come before body fields, so the cap takes body fields
  // first.
  return [...byPlace.values()].slice(0, MAX_FIELDS);
}

/** "text" for a body that no tool can send, such as XML or an upload. */
function contentTypeOf({ method, members, parameters }: Operation, document: LooseRecord): string {
  // Comes before any look at the body, so a read method gives "query" whatever the operation
  // declares.
  if (isReadMethod(method)) return "query";
  const formFields = parameters.filter((parameter) => parameter.in === "formData");
  const types = Object.keys(fieldsOf(partOf(members.requestBody, document).content));
  // OpenAPI 3 lists its types under the request body. Swagger 2 has `consumes`, where the
  // operation's own list replaces that of the document.
  const taken = types.length > 0 ? types : uniqueStrings(members.consumes ?? document.consumes);
  // Form parameters decide before `consumes` does, and a single file among them makes the whole
  // body "text".
  if (formFields.length > 0) return formFields.some(({ type }) => type === "file") ? "text" : "form";
  // Without this, an operation that takes no body would get "text" from a document whose
  // `consumes` names just XML.
  const takesNoBody = types.length === 0 && !parameters.some((parameter) => parameter.in === "body");
  // The pattern also takes types such as "application/problem+json", and the wildcard for any
  // type.
  if (takesNoBody || taken.length === 0 || taken.some((type) => /json|^\*\/\*/i.test(type))) return "json";
  return taken.includes(FORM_BODY) ? "form" : "text";
}

function contractOf(operation: Operation, endpoint: string, document: LooseRecord, url: string): ApiContract {
  const { method, route, members, parameters } = operation;
  const operationId = textOf(members.operationId).trim();
  const summary = firstText(members.summary, members.description).trim().slice(0, MAX_SUMMARY);
  // Either the request body of OpenAPI 3 or the body parameter of Swagger 2; `schemaIn` reads
  // both.
  const body = members.requestBody ?? parameters.find((parameter) => parameter.in === "body");
  const requestSchema = schemaIn(body, document);
  const responseSchema = schemaIn(successOf(members), document);
  // When the operation id yields no usable id, method and route make one, from a text such as
  // "GET-/items/{id}".
  return {
    id: contractIdOf(operationId) || contractIdOf(`${method}-${route}`),
    source: "openapi",
    authoritative: true,
    endpoint,
    method,
    risk: isReadMethod(method) ? "read" : "submit",
    ...(operationId && { operationId }),
    ...(summary && { summary }),
    contentType: contentTypeOf(operation, document),
    requestFields: requestFieldsFor(operation, requestSchema, document),
    ...(requestSchema && { requestSchema }),
    ...(responseSchema && { responseSchema }),
    responseShape: responseSchema ? responseShapeFromSchema(responseSchema) : {},
    ...(members.deprecated === true && { deprecated: true }),
    sourceDoc: url,
  };
}

interface Origin {
  /** Of the document. */
  readonly url: string;
  /**
   * Relative servers are joined to this. It may have another origin than `url`.
   */
  readonly baseUrl: string;
  readonly allowedDomains: readonly string[];
}

/** Null when the answer is neither OpenAPI 3 nor Swagger 2. */
export function normalizeOpenApi(
  answer: unknown,
  { url, baseUrl, allowedDomains }: Origin,
): Published | null {
  const document = fieldsOf(answer);
  const kind = detectOpenApi(document);
  // Null makes the caller try its next address. A recognized document is returned even if it
  // yields no contract, and that ends the search.
  if (!kind) return null;
  const servers = kind === "openapi3" ? serversOf(document, baseUrl) : swaggerBasesOf(document, baseUrl);
  const bases = reachableBases(servers, { url, baseUrl, allowedDomains });
  const contracts: ApiContract[] = [];
  const warnings: string[] = [];
  // Each base gets exactly one slash at its end, because resolving a relative URL drops what
  // follows the last slash: "/v1" with "./items" would lose the "v1". The first allowed address
  // wins.
  for (const operation of operationsOf(document)) {
    // With "./" in front, a route such as "/items:search" is not read as a scheme.
    const endpoint = bases
      .map((base) => joinUrl(base.replace(/\/?$/, "/"), `./${operation.route.replace(/^\//, "")}`))
      .find((address) => isUrlAllowed(address, allowedDomains));
    if (endpoint) contracts.push(contractOf(operation, endpoint, document, url));
    else warnings.push(`SKIPPED_OUT_OF_ALLOWLIST:${operation.method} ${operation.route}`);
    // Skipped operations do not count towards the cap. The warning comes as soon as the cap is
    // reached, even if no operation follows.
    if (contracts.length < MAX_CONTRACTS) continue;
    warnings.push("ENDPOINT_CAP_REACHED");
    break;
  }
  const named = kind === "openapi3" ? fieldsOf(document.components).schemas : document.definitions;
  // Cut before the references are resolved, so no work goes into schemas that are dropped.
  const schemas = Object.entries(fieldsOf(named)).slice(0, MAX_DATA_SCHEMAS);
  const info = (name: string) => plainText(fieldsOf(document.info)[name]).trim();
  return {
    source: { kind, url, title: info("title"), version: info("version"), endpointCount: contracts.length },
    contracts,
    dataSchemas: Object.fromEntries(schemas.map(([name, schema]) => [name, derefSchema(schema, document)])),
    warnings,
  };
}
