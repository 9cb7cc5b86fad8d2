/*
 * Defines what passes between the parsing thread and the pool, and checks it on arrival. The
 * worker uses the constant and `boundedDetails` to build its reply; the pool hands each reply to
 * `readReply`, which returns a card or the ordinary attachment and throws for everything else. An
 * error crosses as a code and a few short details, and gets its message on this side.
 */
import { deserialize } from "node:v8";
import { fieldsOf, isPlainRecord } from "../../../shared/values/index.ts";
import type { EmbeddedBookSummary, ParsedCharacterCard } from "../cards/index.ts";
import { codeOf } from "../file-access/index.ts";
import { codedError, MAX_CHARACTER_WORKER_RESULT_BYTES } from "../limits/index.ts";
import type { CharacterCanonical, PreparedRevision } from "../plain-data/index.ts";
import { importError } from "./errors.ts";
import type { PreparedCard } from "./prepared-card.ts";

/**
 * Serializing loses the object's identity, so the receiving side compares the fields and then
 * returns this constant, not the worker's copy.
 */
export const ORDINARY_ATTACHMENT = Object.freeze({
  ok: false,
  kind: "ordinaryAttachment",
  code: "NOT_A_CHARACTER_CARD",
});

export type OrdinaryAttachmentResult = typeof ORDINARY_ATTACHMENT;

/** What a preview shows of a card, and what a commit stores of it. */
export type ImportedCard = Omit<ParsedCharacterCard, "canonical" | "preserved" | "characterBook"> & {
  /** Without its very long fields: an import shows none of a card's texts. */
  readonly canonical: Partial<CharacterCanonical>;
  readonly bookSummary: EmbeddedBookSummary | null;
  readonly isLong: boolean;
  readonly prepared: PreparedCard;
};

export interface ParsedImport {
  readonly ok: true;
  readonly card: ImportedCard;
  /** What the card takes of memory. */
  readonly bytes: number;
}

/**
 * The id is unknown because the worker sends back whatever it was given, even in a malformed
 * request.
 */
export type ImportWorkerReply =
  { jobId: unknown; ok: true; payload: Uint8Array } | { jobId: unknown; ok: false; error: { code: string } };

const DETAIL_FIELDS = ["limit", "maximum", "actual", "limitKind", "limitsVersion", "entryId"];
/**
 * Matches the whole code: `CARD_DEPTH_EXCEEDED` passes, while `EIO` is turned into
 * `IMPORT_WORKER_PROTOCOL`.
 */
const PASSED_CODE =
  /^((CARD|PNG|WORLD_BOOK)_[A-Z0-9_]{1,70}|IMPORT_PARSE_FAILED|IMPORT_WORKER_RESULT_TOO_LARGE)$/;
const FORMATS: readonly unknown[] = ["v1_json", "v2_json", "v3_json"];
/**
 * Undefined belongs to a plain JSON card, for which `prepareCard` fills in "json".
 */
const CONTAINERS: readonly unknown[] = [undefined, "png", "apng"];
const SECTIONS = [
  "supported",
  "migrated",
  "preservedInert",
  "ignoredInvalid",
  "rejectedExecutable",
  "warnings",
];

/** All that crosses of an error beside its code: never a message, a stack or a path. */
export function boundedDetails(error: unknown): Record<string, unknown> {
  const fields = DETAIL_FIELDS.map((name) => [name, fieldsOf(error)[name]] as const);
  // A string of more than 1024 characters is dropped, not cut. `Number.isFinite` drops absent
  // fields, NaN and every other type.
  return Object.fromEntries(
    fields.filter(([, value]) => (typeof value === "string" ? value.length <= 1024 : Number.isFinite(value))),
  );
}

/**
 * Returns the error; the caller throws it.
 */
const invalid = (what: string) =>
  importError("IMPORT_WORKER_PROTOCOL", `Character import worker returned ${what}`);

/** The worker has run over a stranger's bytes, so its answer is checked like outside data. Throws its failure. */
export function readReply(message: unknown, jobId: string): ParsedImport | OrdinaryAttachmentResult {
  const { jobId: answered, ok, error, payload } = fieldsOf(message);
  // The id comes first, so that neither a result nor an error meant for another job is taken for
  // this one.
  if (answered !== jobId || typeof ok !== "boolean") throw invalid("an invalid message");
  if (!ok) throw workerError(error);
  // The size is tested before unpacking, so an oversized payload is never deserialized.
  if (!(payload instanceof Uint8Array) || payload.length > MAX_CHARACTER_WORKER_RESULT_BYTES)
    throw invalid("an invalid payload");
  let result: unknown;
  try {
    result = deserialize(payload);
  } catch {
    throw invalid("an invalid payload");
  }
  // Must come before the card test, which demands `ok: true` and would refuse an ordinary
  // attachment as invalid data.
  if (isOrdinaryAttachment(fieldsOf(result))) return ORDINARY_ATTACHMENT;
  if (!isCard(result)) throw invalid("invalid data");
  return { ok: true, card: result, bytes: payload.length };
}

function workerError(error: unknown): Error {
  if (!isPlainRecord(error)) return invalid("an invalid error");
  // The details are bounded a second time here, since the worker's own filtering cannot be relied
  // on.
  const code = PASSED_CODE.test(codeOf(error)) ? codeOf(error) : "IMPORT_WORKER_PROTOCOL";
  return codedError(code, "Character card could not be parsed", boundedDetails(error));
}

function isOrdinaryAttachment(result: Record<string, unknown>): boolean {
  const wanted = Object.entries(ORDINARY_ATTACHMENT);
  // With the count equal and each wanted field matching, there is no room for an extra field.
  return (
    Object.keys(result).length === wanted.length && wanted.every(([name, value]) => result[name] === value)
  );
}

/**
 * Each section of `compatibility` must be a list, though it may be empty. A card without a book
 * must say so with null; a missing `book` is refused.
 */
function isCard(result: unknown): result is ImportedCard {
  const { ok, format, container, canonical, compatibility, prepared } = fieldsOf(result);
  const { character, book } = fieldsOf(prepared);
  return (
    ok === true &&
    FORMATS.includes(format) &&
    CONTAINERS.includes(container) &&
    isPlainRecord(canonical) &&
    SECTIONS.every((section) => Array.isArray(fieldsOf(compatibility)[section])) &&
    isPrepared(character) &&
    (book === null || isPrepared(book))
  );
}

/**
 * Tests the types that storing relies on: the two JSON texts come packed as bytes, the hashes as
 * strings, and the name may not be empty.
 */
function isPrepared(revision: unknown): revision is PreparedRevision {
  const { displayName, canonicalJson, sourceJson, canonicalHash, revisionHash } = fieldsOf(revision);
  return (
    typeof displayName === "string" &&
    displayName !== "" &&
    [canonicalJson, sourceJson].every((packed) => packed instanceof Uint8Array) &&
    [canonicalHash, revisionHash].every((hash) => typeof hash === "string")
  );
}
