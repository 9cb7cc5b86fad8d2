import { deserialize, serialize } from "node:v8";
import { fieldsOf, isPlainRecord, recordOf } from "../../../shared/values/index.ts";
import type { EmbeddedBookSummary, ParsedCharacterCard } from "../cards/index.ts";
import { codeOf } from "../file-access/index.ts";
import { codedError, MAX_CHARACTER_WORKER_RESULT_BYTES } from "../limits/index.ts";
import { hashOfJson, stableJson } from "../plain-data/index.ts";
import { importError } from "./errors.ts";

export const ORDINARY_ATTACHMENT = Object.freeze({
  ok: false,
  kind: "ordinaryAttachment",
  code: "NOT_A_CHARACTER_CARD",
});

export type OrdinaryAttachmentResult = typeof ORDINARY_ATTACHMENT;

/** The worker takes the hash too: for a large card it would hold the main loop. */
export type HashedCard = ParsedCharacterCard & { readonly contentHash: string };

/** What a preview shows of a card. */
type CardOutline = Omit<HashedCard, "preserved" | "characterBook"> & {
  readonly bookSummary: EmbeddedBookSummary | null;
  /** The whole document and the book, still as bytes: they may hold a million values, and only a commit reads them. */
  readonly bulk: Uint8Array;
};

export interface ParsedImport {
  readonly ok: true;
  readonly card: CardOutline;
  /** The same as bytes, for whoever keeps it: `unpackCard` makes the whole card of them. */
  readonly serialized: Uint8Array;
}

export type ImportWorkerReply =
  { jobId: unknown; ok: true; payload: Uint8Array } | { jobId: unknown; ok: false; error: { code: string } };

const DETAIL_FIELDS = ["limit", "maximum", "actual", "limitKind", "limitsVersion", "entryId"];
const PASSED_CODE =
  /^((CARD|PNG|WORLD_BOOK)_[A-Z0-9_]{1,70}|IMPORT_PARSE_FAILED|IMPORT_WORKER_RESULT_TOO_LARGE)$/;
const FORMATS: readonly unknown[] = ["v1_json", "v2_json", "v3_json"];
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
  return Object.fromEntries(
    fields.filter(([, value]) => (typeof value === "string" ? value.length <= 1024 : Number.isFinite(value))),
  );
}

export function outlineOf({ preserved, characterBook, ...card }: ParsedCharacterCard): CardOutline {
  return {
    ...card,
    contentHash: hashOfJson(stableJson(card.canonical)),
    bookSummary: characterBook?.summary ?? null,
    bulk: serialize({ preserved, characterBook }),
  };
}

export function unpackCard(serialized: Uint8Array): HashedCard {
  const outline: CardOutline = deserialize(serialized);
  const { preserved, characterBook } = deserialize(outline.bulk);
  if (fieldsOf(preserved).schemaVersion !== 1) throw invalid("invalid data");
  return { ...outline, preserved, characterBook };
}

const invalid = (what: string) =>
  importError("IMPORT_WORKER_PROTOCOL", `Character import worker returned ${what}`);

/** The worker has run over a stranger's bytes, so its answer is checked like outside data. Throws its failure. */
export function readReply(message: unknown, jobId: string): ParsedImport | OrdinaryAttachmentResult {
  const { jobId: answered, ok, error, payload } = fieldsOf(message);
  if (answered !== jobId || typeof ok !== "boolean") throw invalid("an invalid message");
  if (!ok) throw workerError(error);
  if (!(payload instanceof Uint8Array) || payload.length > MAX_CHARACTER_WORKER_RESULT_BYTES)
    throw invalid("an invalid payload");
  let result: unknown;
  try {
    result = deserialize(payload);
  } catch {
    throw invalid("an invalid payload");
  }
  if (isOrdinaryAttachment(fieldsOf(result))) return ORDINARY_ATTACHMENT;
  if (!isCard(result)) throw invalid("invalid data");
  return { ok: true, card: result, serialized: payload };
}

function workerError(error: unknown): Error {
  if (!isPlainRecord(error)) return invalid("an invalid error");
  const code = PASSED_CODE.test(codeOf(error)) ? codeOf(error) : "IMPORT_WORKER_PROTOCOL";
  return codedError(code, "Character card could not be parsed", boundedDetails(error));
}

function isOrdinaryAttachment(result: Record<string, unknown>): boolean {
  const wanted = Object.entries(ORDINARY_ATTACHMENT);
  return (
    Object.keys(result).length === wanted.length && wanted.every(([name, value]) => result[name] === value)
  );
}

function isCard(result: unknown): result is CardOutline {
  const { ok, format, container, canonical, bulk, compatibility, contentHash } = fieldsOf(result);
  const name = recordOf(canonical)?.name;
  return (
    ok === true &&
    FORMATS.includes(format) &&
    CONTAINERS.includes(container) &&
    typeof name === "string" &&
    name !== "" &&
    typeof contentHash === "string" &&
    bulk instanceof Uint8Array &&
    SECTIONS.every((section) => Array.isArray(fieldsOf(compatibility)[section]))
  );
}
