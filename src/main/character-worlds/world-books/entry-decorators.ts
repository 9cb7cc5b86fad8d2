/*
 * Gives an entry its content, its decorator record and its list of preserved lines. An entry with
 * a stored record has that record checked for shape and keeps its content, while any other is
 * compiled from its text. Both ways end at the same bound on preserved lines.
 */
import {
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  listOf,
  recordsOf,
  textOf,
} from "../../../shared/values/index.ts";
import { MAX_WORLD_BOOK_PRESERVED_DECORATORS } from "../limits/index.ts";
import { compileWorldBookDecorators, cutShort } from "./decorators.ts";
import { assertAtMost } from "./errors.ts";
import type { CompiledDecorators, DecoratorDirective, OverriddenFields } from "./records.ts";

interface EntryDecorators {
  readonly content: string;
  readonly record: CompiledDecorators;
  readonly preservedDecorators: readonly unknown[];
}

/** An entry that carries a record is not compiled again: the lines that the record came from have left its content. */
export function resolveEntryDecorators(entry: LooseRecord, rawContent: string): EntryDecorators {
  const ownLines = listOf(entry.preservedDecorators);
  const resolved = isPlainRecord(entry.decorators)
    ? {
        content: rawContent,
        record: sanitizeCompiledDecorators(entry.decorators),
        preservedDecorators: ownLines,
      }
    : compileFresh(rawContent, ownLines);
  // Counts the entry's own lines and the newly added ones together: 3 of its own and 2 inert ones
  // make 5.
  assertAtMost(
    "preservedDecorators",
    MAX_WORLD_BOOK_PRESERVED_DECORATORS,
    resolved.preservedDecorators.length,
  );
  return resolved;
}

/**
 * An inert line ends up in two places: as text in the content, and in `preservedDecorators` behind
 * the entry's own lines.
 */
function compileFresh(rawContent: string, ownLines: readonly unknown[]): EntryDecorators {
  const { content, directives, inert, applied } = compileWorldBookDecorators(rawContent);
  return {
    content,
    record: { directives, inert, applied },
    preservedDecorators: [...ownLines, ...inert.map(({ line }) => line)],
  };
}

/** Checks only the shape. The readers of the entry's fields judge the overriding values. */
export function sanitizeCompiledDecorators(
  record: unknown,
  maximum: number = MAX_WORLD_BOOK_PRESERVED_DECORATORS,
): CompiledDecorators {
  const { directives, inert, applied } = fieldsOf(record);
  // Cuts the list before its members are checked, so malformed ones use up places. With a maximum
  // of 2, a nameless directive followed by two good ones leaves just one.
  const firstRecords = (list: unknown) => recordsOf(listOf(list).slice(0, maximum));
  const { activation, insertion } = fieldsOf(applied);
  return {
    directives: firstRecords(directives)
      .filter(({ name }) => typeof name === "string")
      .map(sanitizeDirective),
    inert: firstRecords(inert).flatMap(({ line, reason }) =>
      typeof line === "string"
        ? [{ line, reason: typeof reason === "string" ? reason : "unknown_decorator" }]
        : [],
    ),
    applied: { activation: scalarsOf(activation), insertion: scalarsOf(insertion) },
  };
}

/**
 * Rebuilds the directive from known fields, so extra ones fall away. `applied` must be exactly
 * true; a text such as "yes" becomes false.
 */
function sanitizeDirective({ name, kind, value, raw, applied, reason }: LooseRecord): DecoratorDirective {
  return {
    name: cutShort(textOf(name)),
    kind: typeof kind === "string" ? kind : "unknown",
    value: typeof value === "string" ? cutShort(value) : typeof value === "number" ? value : null,
    raw: cutShort(textOf(raw)),
    applied: applied === true,
    reason: typeof reason === "string" ? reason : null,
  };
}

/**
 * Keeps strings, numbers and booleans, and drops null, lists and nested records. The field names
 * are not checked here.
 */
function scalarsOf(section: unknown): OverriddenFields {
  return Object.fromEntries(
    Object.entries(fieldsOf(section)).filter((member): member is [string, OverriddenFields[string]] =>
      ["string", "number", "boolean"].includes(typeof member[1]),
    ),
  );
}
