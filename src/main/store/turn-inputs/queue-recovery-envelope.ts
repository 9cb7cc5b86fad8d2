import { ATTACHMENT_FIELDS } from "../../../shared/records/index.ts";
import {
  cloneBoundedRecord,
  deepFreeze,
  fitsBytes,
  hasExactly,
  isBoundedText,
  isPlainData,
  type JsonRecord,
} from "./bounded-json.ts";

/**
 * All that a waiting message needs besides its own text and files, kept in its row of the ledger: after a
 * restart the queue is rebuilt from it alone.
 */
export type QueueRecoveryEnvelope = {
  readonly schemaVersion: 2;
  readonly kind: "durable_queue";
  readonly queueItemId: string;
  readonly fileRefs: readonly JsonRecord[];
  readonly options: Readonly<Partial<Record<QueueRecoveryOption, unknown>>>;
};

export const QUEUE_RECOVERY_SCHEMA_VERSION = 2;
export const QUEUE_RECOVERY_KIND = "durable_queue";

const MAX_QUEUE_ITEM_ID_BYTES = 512;
const MAX_FILE_REF_COUNT = 64;
const MAX_FILE_REF_STRING_BYTES = 8_192;

const FILE_REF_KEYS = [...ATTACHMENT_FIELDS, "capabilityId"];

/** Limits of a turn (its mode, its tools, `engineLimits`) wait with it, or it would run under wider rights. */
const OPTION_KEYS = [
  "engineText",
  "recordUser",
  "recovery",
  "localAssistant",
  "spawnEngine",
  "mayAskForSchedule",
  "skipPreflight",
  "skipVision",
  "skipDocument",
  "scheduledTaskId",
  "scheduledTaskRunId",
  "scheduledTaskTitle",
  "nonInteractive",
  "permissionMode",
  "disallowedTools",
  "engineLimits",
  "queueOrigin",
  "queueVisibility",
  "expectedArtifactPaths",
  "documentDeliveryRecovery",
  "externalCommand",
  "sourceTurnId",
  "replacedMessageIds",
  "requiredSuccessfulTools",
  "turnId",
  "durableQueueKey",
  "modelSelection",
  // Says nothing, but stands in every message that an earlier version left waiting.
  "reloadSkillsBeforeStart",
] as const;

export type QueueRecoveryOption = (typeof OPTION_KEYS)[number];

const ENVELOPE_KEYS = ["schemaVersion", "kind", "queueItemId", "fileRefs", "options"];
/** The first schema kept the files under another name. */
const LEGACY_ENVELOPE_KEYS = ["schemaVersion", "kind", "queueItemId", "displayFiles", "options"];

/** Throws when the item cannot be made durable: it must not be queued then. */
export function createQueueRecoveryEnvelope({
  item,
  options,
}: {
  item: { id: string; displayFiles?: unknown };
  options?: Partial<Record<QueueRecoveryOption, unknown>> | null;
}): QueueRecoveryEnvelope {
  const fileRefs = safeFileRefs(item.displayFiles ?? []);
  if (!fileRefs) throw new Error("queue recovery file references are invalid");
  const envelope = normalizeQueueRecoveryEnvelope({
    schemaVersion: QUEUE_RECOVERY_SCHEMA_VERSION,
    kind: QUEUE_RECOVERY_KIND,
    queueItemId: item.id,
    fileRefs,
    options: options ?? {},
  });
  if (!envelope) throw new Error("failed to create a bounded queue recovery envelope");
  return envelope;
}

/** The only gate for an envelope, stored or new: null unless every part of it is sound. */
export function normalizeQueueRecoveryEnvelope(value: unknown): QueueRecoveryEnvelope | null {
  const copy = cloneBoundedRecord(value);
  if (!copy) return null;
  const legacy = copy.schemaVersion === 1;
  const fileRefs = safeFileRefs(legacy ? copy.displayFiles : copy.fileRefs);
  const { queueItemId, options } = copy;
  const sound =
    (legacy || copy.schemaVersion === QUEUE_RECOVERY_SCHEMA_VERSION) &&
    hasExactly(copy, legacy ? LEGACY_ENVELOPE_KEYS : ENVELOPE_KEYS) &&
    copy.kind === QUEUE_RECOVERY_KIND;
  if (!sound || !fileRefs || !isBoundedText(queueItemId, MAX_QUEUE_ITEM_ID_BYTES) || !isOptions(options)) {
    return null;
  }
  return deepFreeze({
    schemaVersion: QUEUE_RECOVERY_SCHEMA_VERSION,
    kind: QUEUE_RECOVERY_KIND,
    queueItemId,
    fileRefs,
    options,
  });
}

/** References to files without their contents. One unsound entry refuses all: a message never loses a file. */
function safeFileRefs(value: unknown): JsonRecord[] | null {
  if (!Array.isArray(value) || value.length > MAX_FILE_REF_COUNT) return null;
  const refs = value.map(fileRefOf);
  return refs.every((ref) => ref !== null) ? refs : null;
}

function fileRefOf(file: unknown): JsonRecord | null {
  if (!isPlainData(file)) return null;
  const kept = FILE_REF_KEYS.filter((key) => Object.hasOwn(file, key)).map(
    (key) => [key, file[key]] as const,
  );
  const bounded = kept.every(
    ([, member]) => typeof member !== "string" || fitsBytes(member, MAX_FILE_REF_STRING_BYTES),
  );
  return bounded ? cloneBoundedRecord(Object.fromEntries(kept)) : null;
}

function isOptions(value: unknown): value is QueueRecoveryEnvelope["options"] {
  const known: readonly string[] = OPTION_KEYS;
  return isPlainData(value) && Object.keys(value).every((key) => known.includes(key));
}
