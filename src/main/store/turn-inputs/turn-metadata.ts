import { parseJson } from "../../../shared/values/index.ts";
import { fallbackSnapshot, normalizeSnapshot, type TurnBinding } from "./binding-snapshot.ts";
import {
  cloneBoundedRecord,
  deepFreeze,
  fitsBytes,
  type JsonRecord,
  MAX_CHARACTER_BINDING_BYTES,
} from "./bounded-json.ts";
import { normalizeQueueRecoveryEnvelope, type QueueRecoveryEnvelope } from "./queue-recovery-envelope.ts";
import type { TurnMetadata } from "./turn-input.ts";

type LedgerRecords = { snapshot: TurnBinding | null; envelope: QueueRecoveryEnvelope | null };

/** The stored metadata within its bounds; null for what is none. */
export function parseBoundedTurnMetadata(text: string): JsonRecord | null {
  return fitsBytes(text, MAX_CHARACTER_BINDING_BYTES) ? cloneBoundedRecord(parseJson(text)) : null;
}

/**
 * The text to store. Callers cannot set the ledger's own two records. When all of it together breaks a bound,
 * what the callers know gives way: without the envelope a waiting message could never run.
 */
export function serializeTurnMetadata(metadata: unknown, { snapshot, envelope }: LedgerRecords): string {
  const own = {
    ...(snapshot && { characterWorlds: snapshot }),
    ...(envelope && { queueRecovery: envelope }),
  };
  const callers = withoutLedgerRecords(cloneBoundedRecord(metadata) ?? {});
  return JSON.stringify(cloneBoundedRecord({ ...callers, ...own }) ?? cloneBoundedRecord(own) ?? {});
}

export function hydrateTurnMetadata(text: string): TurnMetadata {
  const metadata = parseBoundedTurnMetadata(text) ?? {};
  const envelope = normalizeQueueRecoveryEnvelope(metadata.queueRecovery);
  return deepFreeze({
    ...withoutLedgerRecords(metadata),
    ...("characterWorlds" in metadata && {
      characterWorlds: normalizeSnapshot(metadata.characterWorlds) ?? fallbackSnapshot(),
    }),
    ...(envelope && { queueRecovery: envelope }),
  });
}

/**
 * Lays the patch's fields over the stored ones. No patch changes the ledger's own records; only a message that
 * takes its place in the queue later gets its envelope by this.
 */
export function mergeTurnMetadata(
  stored: string,
  patch: unknown,
  envelope: QueueRecoveryEnvelope | null = null,
): string {
  const metadata = hydrateTurnMetadata(stored);
  return serializeTurnMetadata(
    { ...withoutLedgerRecords(metadata), ...withoutLedgerRecords(cloneBoundedRecord(patch) ?? {}) },
    { snapshot: metadata.characterWorlds ?? null, envelope: envelope ?? metadata.queueRecovery ?? null },
  );
}

function withoutLedgerRecords(metadata: TurnMetadata | JsonRecord): JsonRecord {
  const { characterWorlds, queueRecovery, ...callers } = metadata;
  return callers;
}
