/*
 * Checks the metadata text of an old turn input and gathers the identities that it claims. Size,
 * encoding, JSON and structure are tested in that order; if one test fails, the facts come from an
 * empty record, so the admission keys are null and the status tells why. Otherwise each identity
 * is collected from the places where it may stand, at the top level or in the queue options, and
 * values that differ make a conflict. The result depends on the text alone, which lets a later
 * step derive the same facts again.
 */
import { isPlainRecord } from "../../../base/index.ts";
import { readySnapshotCharacter } from "./snapshot.ts";

/**
 * The byte limits count UTF-8, so a letter such as é counts as two.
 */
const MAX_MIGRATION_METADATA_BYTES = 2 * 1024 * 1024;
const MAX_MIGRATION_STRING_BYTES = 1024 * 1024;
const MAX_MIGRATION_METADATA_DEPTH = 12;
/**
 * Counts the root, arrays and records as well as plain values: a flat record with 8191 numbers
 * just passes.
 */
const MAX_MIGRATION_METADATA_NODES = 8192;
const MAX_ADMISSION_KEY_BYTES = 512;
/**
 * `JSON.parse` makes `__proto__` an ordinary own key, so the walk over the entries does see it.
 * One such key at any depth rejects the whole metadata.
 */
const DANGEROUS_KEYS = new Set(["__proto__", "prototype", "constructor"]);

export type MetadataFailure =
  "metadata_oversize" | "metadata_invalid_utf8" | "metadata_corrupt" | "metadata_invalid";

type ParsedMetadata =
  { status: "ok"; value: Record<string, unknown> } | { status: MetadataFailure; value: null };

/** What the metadata of an old turn input says about its origin. Claims, not proof: only the keys are kept. */
export interface LegacyAdmissionFacts {
  metadataStatus: "ok" | MetadataFailure;
  /**
   * Holds every distinct valid id, even when they conflict; the single value below is then null.
   */
  scheduledTaskRunIds: readonly string[];
  scheduledTaskRunId: string | null;
  /**
   * Also true for a run id that is unusable, or when only a task id or the queue origin points to
   * a schedule.
   */
  scheduledHint: boolean;
  externalCommandId: string | null;
  externalIdempotencyKey: string | null;
  externalPayloadHash: string | null;
  externalDesktopDeviceId: string | null;
  externalMobileDeviceId: string | null;
  /**
   * Set by a command id alone; an idempotency key or a device without one does not count.
   */
  externalHint: boolean;
  /** One identity has several values, or one that cannot be a key. */
  identityConflict: boolean;
  characterRevisionId: string | null;
}

export function legacyAdmissionFacts(metadataJson: unknown): LegacyAdmissionFacts {
  const { status, value: root } = parseMigrationMetadata(metadataJson);
  const metadata = root ?? {};
  const options = queueOptions(metadata);
  const command = isPlainRecord(options.externalCommand) ? options.externalCommand : {};

  // The order of the sources gives none of them priority: different values conflict instead of one
  // winning.
  const run = candidateFacts(metadata.scheduledTaskRunId, options.scheduledTaskRunId);
  const task = candidateFacts(metadata.scheduledTaskId, options.scheduledTaskId);
  const commandId = candidateFacts(metadata.externalCommandId, metadata.commandId, command.commandId);
  const idempotencyKey = candidateFacts(
    metadata.externalIdempotencyKey,
    metadata.idempotencyKey,
    command.idempotencyKey,
  );
  const payloadHash = candidateFacts(metadata.externalPayloadHash, metadata.payloadHash, command.payloadHash);
  const desktop = candidateFacts(
    metadata.externalDesktopDeviceId,
    metadata.desktopDeviceId,
    command.desktopDeviceId,
  );
  const mobile = candidateFacts(
    metadata.externalMobileDeviceId,
    metadata.mobileDeviceId,
    command.mobileDeviceId,
  );
  const scheduledOrigin = [metadata.queueOrigin, options.queueOrigin].includes("scheduled_task");

  return {
    metadataStatus: status,
    scheduledTaskRunIds: run.values,
    scheduledTaskRunId: run.value,
    scheduledHint: run.present || task.present || scheduledOrigin,
    externalCommandId: commandId.value,
    externalIdempotencyKey: idempotencyKey.value,
    externalPayloadHash: payloadHash.value,
    externalDesktopDeviceId: desktop.value,
    externalMobileDeviceId: mobile.value,
    externalHint: commandId.present,
    identityConflict: [run, task, commandId, idempotencyKey, payloadHash, desktop, mobile].some(
      (identity) => identity.conflict,
    ),
    characterRevisionId: readySnapshotCharacter(metadata.characterWorlds),
  };
}

export function parseMigrationMetadata(text: unknown): ParsedMetadata {
  // Anything but a string, such as null or a blob, gets this status too.
  if (typeof text !== "string" || Buffer.byteLength(text) > MAX_MIGRATION_METADATA_BYTES) {
    return { status: "metadata_oversize", value: null };
  }
  if (!isWellFormed(text)) return { status: "metadata_invalid_utf8", value: null };
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return { status: "metadata_corrupt", value: null };
  }
  // `JSON.parse` also accepts a bare number, an array or null, none of which has named fields to
  // read.
  if (!isPlainRecord(value) || !isBounded(value)) return { status: "metadata_invalid", value: null };
  return { status: "ok", value };
}

function isBounded(root: unknown): boolean {
  // The count is shared by the whole walk, while the depth belongs to one path. Both are tested
  // before going deeper, so the recursion ends at depth 13 at the latest.
  let values = 0;
  const visit = (value: unknown, depth: number): boolean => {
    values += 1;
    if (values > MAX_MIGRATION_METADATA_NODES || depth > MAX_MIGRATION_METADATA_DEPTH) return false;
    if (typeof value === "string") return isBoundedText(value);
    if (Array.isArray(value)) return value.every((item) => visit(item, depth + 1));
    if (!isPlainRecord(value)) return true;
    return Object.entries(value).every(
      ([key, item]) => isBoundedText(key) && !DANGEROUS_KEYS.has(key) && visit(item, depth + 1),
    );
  };
  return visit(root, 1);
}

function isBoundedText(text: string): boolean {
  return isWellFormed(text) && Buffer.byteLength(text) <= MAX_MIGRATION_STRING_BYTES;
}

function isWellFormed(text: string): boolean {
  // With the `u` flag a proper pair is read as one code point, so only an unpaired surrogate
  // matches.
  return !/\p{Surrogate}/u.test(text);
}

/** The options with which the message waited in the queue. */
function queueOptions(metadata: Record<string, unknown>): Record<string, unknown> {
  const envelope = metadata.queueRecovery;
  // An envelope of another kind or version yields no options, so identities inside it neither
  // count nor conflict.
  if (!isPlainRecord(envelope) || envelope.kind !== "durable_queue") return {};
  if (envelope.schemaVersion !== 1 && envelope.schemaVersion !== 2) return {};
  return isPlainRecord(envelope.options) ? envelope.options : {};
}

/** Brings together the places where one identity may stand. */
function candidateFacts(...candidates: unknown[]): {
  present: boolean;
  conflict: boolean;
  values: string[];
  value: string | null;
} {
  // Null and undefined count as absent. An empty string is present but no valid key, and so makes
  // a conflict.
  const present = candidates.filter((candidate) => candidate !== undefined && candidate !== null);
  const valid = present.filter(isAdmissionKey);
  // `c`, `c` and undefined give the value `c` without conflict; `c` and `d` give null and a
  // conflict; `c` and the number 7 give `c`, yet still a conflict.
  const values = [...new Set(valid)];
  return {
    present: present.length > 0,
    conflict: valid.length < present.length || values.length > 1,
    values,
    value: values.length === 1 ? (values[0] ?? null) : null,
  };
}

function isAdmissionKey(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value !== "" &&
    isWellFormed(value) &&
    Buffer.byteLength(value) <= MAX_ADMISSION_KEY_BYTES
  );
}
