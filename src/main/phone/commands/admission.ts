import type {
  ExternalCommandAdmission,
  ExternalCommandEnvelope,
  ExternalCommandRecord,
} from "../../../shared/records/index.ts";

const LEDGER_SCHEMA_VERSION = 1;
const LEDGER_RETAIN_MS = 24 * 60 * 60_000;
/** Words steered into a running turn have no row of their own, so nothing could keep them from arriving twice. */
const STEER_DOWNGRADE_REASON = "STEER_IDEMPOTENCY_UNAVAILABLE";

const REQUIRED_FIELDS = [
  "commandId",
  "idempotencyKey",
  "payloadHash",
  "tovixSessionId",
  "desktopDeviceId",
  "mobileDeviceId",
] as const;

interface AdmissionFacts {
  readonly envelope: ExternalCommandEnvelope;
  readonly existingRecord: ExternalCommandRecord | null;
  readonly sessionExists: boolean;
  readonly sessionOwned: boolean;
  readonly now: number;
}

type AdmissionDecision =
  | { readonly outcome: "admit" | "idempotent_hit"; readonly record: ExternalCommandRecord }
  | {
      readonly outcome: "invalid" | "payload_conflict" | "session_absent" | "ownership_mismatch";
      readonly code: string;
    };

/** An earlier admission comes first: a repeated command gets it also when its conversation is gone. */
export function decideExternalCommandAdmission(facts: AdmissionFacts): AdmissionDecision {
  const { envelope, existingRecord } = facts;
  const fault = validateEnvelope(envelope);
  if (fault) return { outcome: "invalid", code: fault };
  if (existingRecord) {
    return existingRecord.payloadHash === envelope.payloadHash
      ? { outcome: "idempotent_hit", record: existingRecord }
      : { outcome: "payload_conflict", code: "IDEMPOTENCY_CONFLICT" };
  }
  if (!facts.sessionExists) return { outcome: "session_absent", code: "SESSION_ABSENT" };
  if (!facts.sessionOwned) return { outcome: "ownership_mismatch", code: "SESSION_OWNERSHIP_MISMATCH" };
  return { outcome: "admit", record: newCommandRecord(envelope, facts.now) };
}

/** The code of what is wrong with it, if anything is. */
function validateEnvelope(envelope: ExternalCommandEnvelope): string | null {
  if (REQUIRED_FIELDS.some((field) => !envelope[field].trim())) return "COMMAND_ENVELOPE_INVALID";
  return envelope.text.trim() || envelope.attachmentCount > 0 ? null : "COMMAND_EMPTY";
}

export function newCommandRecord(envelope: ExternalCommandEnvelope, now: number): ExternalCommandRecord {
  const { commandId, mobileDeviceId, mode } = envelope;
  const createdAt = new Date(now).toISOString();
  return {
    schemaVersion: LEDGER_SCHEMA_VERSION,
    tovixSessionId: envelope.tovixSessionId,
    commandId,
    idempotencyKey: envelope.idempotencyKey,
    correlationId: envelope.correlationId || commandId,
    payloadHash: envelope.payloadHash,
    desktopDeviceId: envelope.desktopDeviceId || null,
    mobileDeviceId,
    remoteSessionId: envelope.remoteSessionId || null,
    sourceSequence: envelope.sourceSequence,
    requestedMode: mode,
    effectiveMode: "queue",
    downgradeReason: mode === "steer" ? STEER_DOWNGRADE_REASON : null,
    state: "admitted",
    dispatchAttemptedAt: null,
    engineAcceptedAt: null,
    queueItemId: null,
    turnId: null,
    ownership: { source: "mobile", mobileDeviceId },
    createdAt,
    updatedAt: createdAt,
    terminalType: null,
    terminalError: null,
    retainUntil: new Date(now + LEDGER_RETAIN_MS).toISOString(),
  };
}

export function admissionResponse(record: ExternalCommandRecord): ExternalCommandAdmission {
  return {
    ok: true,
    commandId: record.commandId,
    idempotencyKey: record.idempotencyKey,
    correlationId: record.correlationId || record.commandId,
    state: record.state,
    requestedMode: record.requestedMode,
    effectiveMode: record.effectiveMode,
    downgradeReason: record.downgradeReason,
    queueItemId: record.queueItemId,
    turnId: record.turnId,
    outcomeUnknown: record.outcomeUnknown ?? false,
    dispatchAttemptId: record.dispatchAttemptId ?? null,
    dispatchStartedAt: record.dispatchStartedAt ?? null,
    engineAcceptedAt: record.engineAcceptedAt,
    terminalAt: record.terminalAt ?? null,
    terminalType: record.terminalType,
    terminalError: record.terminalError,
  };
}
