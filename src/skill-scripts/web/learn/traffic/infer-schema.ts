import { isPlainRecord } from "../../../../shared/values/index.ts";
import type { JsonSchema, RequestField } from "../../../../shared/web-systems/index.ts";
import { isSensitiveName, jsonType, REDACTED_SCHEMA } from "../../model/index.ts";
import { looksLikeToken } from "../common/secrets.ts";

const MAX_DEPTH = 8;
const MAX_ITEMS = 20;
const MAX_EXAMPLES = 12;
export const MAX_REQUEST_FIELDS = 120;

/** An object with more members is a table of records by their keys, not a record. */
const MAX_PROPERTIES = 300;

/** A learned skill can be shared, so it keeps small numbers and codes, but no names, amounts or phone numbers. */
export function isHarmlessValue(value: unknown): boolean {
  if (typeof value === "number") return Math.abs(value) < 1_000_000;
  return (
    typeof value === "string" && /^[\w-]{1,32}$/.test(value) && !/\d{7}/.test(value) && !looksLikeToken(value)
  );
}

function kindOf(value: unknown): string {
  if (Array.isArray(value)) return "array";
  return Number.isInteger(value) ? "integer" : typeof value;
}

/** What the samples at one place have in common. It keeps no sample, so its size does not grow with theirs. */
export class SchemaTally {
  /** Samples taken, null included. */
  count = 0;
  /** A page sends its filters empty where nothing is chosen. */
  isEmptied = false;
  readonly #depth: number;
  readonly #fewestExamples: number;
  readonly #kinds = new Set<string>();
  readonly #properties = new Map<string, SchemaTally>();
  #isNullable = false;
  #objectCount = 0;
  #items: SchemaTally | undefined;
  /** Null once a value showed that this is no short list of codes. */
  #values: Set<unknown> | null = new Set();

  constructor({ depth = 0, fewestExamples = 2 } = {}) {
    this.#depth = depth;
    this.#fewestExamples = fewestExamples;
  }

  add(sample: unknown): void {
    if (sample === undefined) return;
    this.count++;
    this.isEmptied ||= sample === "";
    if (this.#depth > MAX_DEPTH) return;
    if (sample === null) {
      this.#isNullable = true;
      return;
    }
    this.#kinds.add(kindOf(sample));
    if (Array.isArray(sample)) this.#addItems(sample);
    else if (isPlainRecord(sample)) this.#addMembers(sample);
    else if (!isHarmlessValue(sample) || (this.#values?.add(sample).size ?? 0) > MAX_EXAMPLES)
      this.#values = null;
  }

  schema(): JsonSchema {
    if (this.count === 0 || this.#depth > MAX_DEPTH) return {};
    return { ...this.#withoutNull(), ...(this.#isNullable && { nullable: true }) };
  }

  #below(): SchemaTally {
    return new SchemaTally({ depth: this.#depth + 1, fewestExamples: this.#fewestExamples });
  }

  #addItems(items: readonly unknown[]): void {
    this.#items ??= this.#below();
    for (const item of items.slice(0, MAX_ITEMS)) this.#items.add(item);
  }

  #addMembers(record: Record<string, unknown>): void {
    this.#objectCount++;
    for (const [name, value] of Object.entries(record)) {
      if (!this.#properties.has(name) && this.#properties.size < MAX_PROPERTIES)
        this.#properties.set(name, this.#below());
      this.#properties.get(name)?.add(value);
    }
  }

  #withoutNull(): JsonSchema {
    const [only = "string"] = this.#kinds.size === 1 ? this.#kinds : [];
    if (only === "array") return { type: only, items: this.#items?.schema() ?? {} };
    if (only === "object") return this.#objectSchema();
    const type = this.#kinds.has("integer") && this.#kinds.has("number") ? "number" : only;
    return {
      type,
      ...(this.#values && this.#values.size >= this.#fewestExamples && { examples: [...this.#values] }),
    };
  }

  #objectSchema(): JsonSchema {
    const members = [...this.#properties];
    const required = members
      .filter(([, { count, isEmptied }]) => count === this.#objectCount && !isEmptied)
      .map(([name]) => name);
    const properties = Object.fromEntries(
      members.map(([name, tally]) => [name, isSensitiveName(name) ? REDACTED_SCHEMA : tally.schema()]),
    );
    return { type: "object", properties, ...(required.length > 0 && { required }) };
  }
}

export function inferSchema(samples: readonly unknown[]): JsonSchema {
  const tally = new SchemaTally();
  for (const sample of samples) tally.add(sample);
  return tally.schema();
}

/** The members of a nested object get dotted names, since a tool's argument cannot be an object. */
export function requestFieldsFromSchema({ properties = {}, required = [] }: JsonSchema): RequestField[] {
  const fields = Object.entries(properties).flatMap(([name, member]): RequestField[] => {
    if (isSensitiveName(name)) return [];
    const isRequired = required.includes(name);
    if (member.properties)
      return requestFieldsFromSchema(member).map((field) => ({
        ...field,
        name: `${name}.${field.name}`,
        required: isRequired && field.required,
      }));
    const { examples } = member;
    return [
      { name, in: "body", type: jsonType(member), required: isRequired, ...(examples && { examples }) },
    ];
  });
  return fields.slice(0, MAX_REQUEST_FIELDS);
}
