import { fieldsOf, isPlainRecord, listOf, textOf } from "../../../shared/values/index.ts";
import type { JsonSchema, Shape } from "../../../shared/web-systems/index.ts";

const SENSITIVE_NAME = /authorization|cookie|token|secret|api[-_]?key|password|passwd|credential|session/i;
const MAX_SHAPE_LEVEL = 3;
const MAX_SHAPE_MEMBERS = 40;

/** Such a member is no request field, and stands in a schema as `REDACTED_SCHEMA`. */
export const isSensitiveName = (name: string) => SENSITIVE_NAME.test(name);

export const REDACTED_SCHEMA: JsonSchema = { type: "string", description: "redacted-sensitive" };

export function jsonType(schema: unknown): string {
  const { type, properties, items, enum: values } = fieldsOf(schema);
  if (Array.isArray(type)) return textOf(type.find((one) => one !== "null")) || "string";
  if (textOf(type)) return textOf(type);
  if (properties) return "object";
  if (items) return "array";
  return typeof listOf(values)[0] === "number" ? "number" : "string";
}

export function responseShapeFromSchema(schema: unknown, level = 0): Shape {
  if (!isPlainRecord(schema) || level > MAX_SHAPE_LEVEL) return "<any>";
  const type = jsonType(schema);
  if (type === "array") return [responseShapeFromSchema(schema.items ?? {}, level + 1)];
  if (type !== "object" || !isPlainRecord(schema.properties)) return `<${type}>`;
  const members = Object.entries(schema.properties).slice(0, MAX_SHAPE_MEMBERS);
  return Object.fromEntries(
    members.map(([name, member]) => [name, responseShapeFromSchema(member, level + 1)]),
  );
}

/** The id of a contract, made of a text such as its method and path. Two texts may give the same. */
export function contractIdOf(text: string): string {
  const hyphenated = text.replace(/[^a-z0-9]+/gi, "-").toLowerCase();
  return hyphenated.replace(/^-|-$/g, "").slice(0, 80);
}
