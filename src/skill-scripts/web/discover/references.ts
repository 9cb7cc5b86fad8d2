import { fieldsOf, isPlainRecord, type LooseRecord, recordOf, textOf } from "../../../shared/values/index.ts";
import type { JsonSchema } from "../../../shared/web-systems/index.ts";
import { isSensitiveName, REDACTED_SCHEMA } from "../model/index.ts";

/** The type of a part of a part is looked up by its name, in the list of the document's types. */
const MAX_REFERENCES_IN_CHAIN = 2;
const MAX_DEPTH = 12;
const MAX_LIST_LENGTH = 200;
/** Of one schema. Types that all refer to each other would else multiply at every level. */
const MAX_FOLLOWED = 24;

/** Null for a reference into another file, and for one that leads to no object. */
function targetOf(reference: string, root: unknown): LooseRecord | null {
  if (!reference.startsWith("#/")) return null;
  const steps = reference.slice(2).split("/");
  return recordOf(
    steps.reduce<unknown>((node, step) => {
      const name = step.replaceAll("~1", "/").replaceAll("~0", "~");
      return Array.isArray(node) ? node[Number(name)] : fieldsOf(node)[name];
    }, root),
  );
}

/** A parameter, a body or a response, which a document may give by reference too. */
export function partOf(node: unknown, root: unknown): LooseRecord {
  return targetOf(textOf(fieldsOf(node).$ref), root) ?? fieldsOf(node);
}

const lastSegment = (reference: unknown) => String(reference).split("/").at(-1);

const mapMembers = (node: LooseRecord, map: (member: unknown, name: string) => unknown) =>
  Object.fromEntries(Object.entries(node).map(([name, member]) => [name, map(member, name)]));

/** Finite, without secrets, and with each reference replaced by its target or by a marker that names its type. */
export function derefSchema(schema: unknown, root: unknown): JsonSchema {
  let followed = 0;

  function walk(node: unknown, depth: number, chain: readonly string[]): unknown {
    const inner = (member: unknown) => walk(member, depth + 1, chain);
    if (Array.isArray(node)) return node.slice(0, MAX_LIST_LENGTH).map(inner);
    if (!isPlainRecord(node)) return node;
    if (typeof node.$ref === "string") return follow(node.$ref, depth, chain);
    return mapMembers(node, (member, name) => {
      if (name === "$ref") return lastSegment(member);
      if (name !== "properties" || !isPlainRecord(member)) return inner(member);
      return mapMembers(member, (property, key) =>
        isSensitiveName(key) ? REDACTED_SCHEMA : inner(property),
      );
    });
  }

  function follow(reference: string, depth: number, chain: readonly string[]): unknown {
    const mayFollow =
      depth < MAX_DEPTH &&
      chain.length < MAX_REFERENCES_IN_CHAIN &&
      followed < MAX_FOLLOWED &&
      !chain.includes(reference);
    const target = mayFollow && targetOf(reference, root);
    if (!target) return { $ref: lastSegment(reference) };
    followed += 1;
    return walk(target, depth + 1, [...chain, reference]);
  }

  return fieldsOf(walk(schema, 0, []));
}
