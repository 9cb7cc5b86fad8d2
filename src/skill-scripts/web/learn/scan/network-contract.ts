/*
 * Boils one recorded request down to a contract of names, types and shapes. Query and body each
 * give a flat list of fields, JSON bodies also a nested shape, and `networkContract` joins these
 * with a risk and an id. A sensitive name stays in the result, but its type and what lies beneath
 * it are left out. Caps on depth, members and fields bound the size.
 */
import { isPlainRecord, parseJson } from "../../../../shared/values/index.ts";
import {
  bodyCallsOf,
  onlyReads,
  type RequestField,
  type Shape,
} from "../../../../shared/web-systems/index.ts";
import { isSensitiveName, type LearningMode, type NetworkContract } from "../../model/index.ts";
import { namesRecord, stripQuery, urlPattern } from "../common/addresses.ts";
import { recordId } from "../common/texts.ts";
import type { Body, HarEntry } from "../traffic/har.ts";
import { MAX_REQUEST_FIELDS } from "../traffic/infer-schema.ts";

/**
 * Plain `typeof` would call both null and an array "object".
 */
function typeOf(value: unknown): string {
  if (value === null) return "null";
  return Array.isArray(value) ? "array" : typeof value;
}

function shapeValue(value: unknown, depth = 0): Shape {
  // Checked before the value is looked at, so even a number is cut off at depth 4: in {a: {b: {c:
  // {d: 1}}}} the 1 already counts as nested.
  if (depth > 3) return "<nested>";
  // The first item stands for the whole list, and an empty list stays empty.
  if (Array.isArray(value)) return value.slice(0, 1).map((item) => shapeValue(item, depth + 1));
  if (!isPlainRecord(value)) return `<${typeOf(value)}>`;
  const members = Object.entries(value).slice(0, 80);
  return Object.fromEntries(
    members.map(([name, member]) => [
      name,
      isSensitiveName(name) ? "<redacted>" : shapeValue(member, depth + 1),
    ]),
  );
}

function fieldsOfJson(value: unknown, prefix = ""): RequestField[] {
  const members = Object.entries(isPlainRecord(value) ? value : {}).slice(0, MAX_REQUEST_FIELDS);
  const fields = members.flatMap(([key, member]) => {
    const name = prefix + key;
    const sensitive = isSensitiveName(name);
    // A record gives its members in place of itself: {user: {city: "A"}, rows: [{id: 7}]} becomes
    // user.city and rows[].id. An empty record therefore gives no field.
    if (!sensitive && isPlainRecord(member)) return fieldsOfJson(member, `${name}.`);
    if (!sensitive && Array.isArray(member) && isPlainRecord(member[0]))
      return fieldsOfJson(member[0], `${name}[].`);
    return { name, in: "body", type: sensitive ? "secret" : typeOf(member), required: false, sensitive };
  });
  // Each level was cut on its own, but together the nested members can exceed the cap again.
  return fields.slice(0, MAX_REQUEST_FIELDS);
}

function fieldsOfPairs(pairs: URLSearchParams, place: "query" | "body"): RequestField[] {
  // Repeats count once and the order sent does not matter: b=2&a=1&b=3 gives a, b.
  const names = [...new Set(pairs.keys())].sort().slice(0, MAX_REQUEST_FIELDS);
  return names.map((name) => ({
    name,
    in: place,
    type: "string",
    required: false,
    sensitive: isSensitiveName(name),
  }));
}

function requestBodyOf({ text, mimeType }: Body): {
  shape: { type: string } & Record<string, Shape>;
  fields: RequestField[];
} {
  if (!text) return { shape: { type: "empty" }, fields: [] };
  // JSON is tried whatever the content type says, so a JSON body sent under another type still
  // gives its fields.
  const json = parseJson(text);
  if (json !== undefined)
    return { shape: { type: "json", shape: shapeValue(json) }, fields: fieldsOfJson(json) };
  // Any other text, read as a form, would turn into one field name that holds its values.
  if (!mimeType.includes("x-www-form-urlencoded"))
    return { shape: { type: "text", length: text.length }, fields: [] };
  return { shape: { type: "form" }, fields: fieldsOfPairs(new URLSearchParams(text), "body") };
}

function responseShapeOf({ status, responseBody: { text, mimeType } }: HarEntry): Shape {
  // A missing status counts as 0, so it alone does not make the answer empty.
  if (!text || (status ?? 0) >= 400) return { type: "empty" };
  if (!/json/i.test(mimeType)) return { type: "text", length: text.length };
  const json = parseJson(text);
  return json === undefined
    ? { type: "json", parseError: true, length: text.length }
    : { type: "json", shape: shapeValue(json) };
}

/** Names, types and shapes of one request of the page's scripts, and none of its values. */
export function networkContract(entry: HarEntry, learningMode: LearningMode): NetworkContract {
  const { url, method } = entry;
  const endpoint = stripQuery(url);
  const query = fieldsOfPairs(new URL(url).searchParams, "query");
  const body = requestBodyOf(entry.requestBody);
  // Query fields come first, so at the cap it is body fields that drop out. The id is built from
  // these names and not their values, so calls to one endpoint that differ only in field values
  // share it.
  const requestFields = [...query, ...body.fields].slice(0, MAX_REQUEST_FIELDS);
  return {
    id: recordId(method, endpoint, requestFields.map(({ name }) => name).sort()),
    source: "network-observed",
    endpoint,
    method,
    contentType: body.shape.type,
    risk: onlyReads({ method, url, body: entry.requestBody.text }) ? "read" : "submit",
    // The recording gives the same operation with a parameter in the place of the id, and each call of a body its own.
    ...((namesRecord(endpoint) || bodyCallsOf(entry.requestBody.text).length > 0) && { oneRecord: true }),
    resourceType: entry.resourceType,
    status: entry.status ?? 0,
    requestFields,
    requestBodyShape: body.shape,
    responseShape: responseShapeOf(entry),
    queryFieldCount: query.length,
    observedUrlPattern: urlPattern(url),
    learningMode,
    probePolicy: { capturedValues: false, credentialHeadersStored: false, sameDomainOnly: true },
  };
}
