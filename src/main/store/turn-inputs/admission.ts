import type { Db } from "../db/index.ts";
import {
  type AdmissionKeyColumn,
  type AdmissionKeys,
  admissionKeys,
  hasQuarantinedAdmission,
  isAdmissionKey,
  KEY_COLUMNS,
  keyValues,
  rowOfAdmissionKey,
  rowOfExternalIdentity,
} from "./admission-keys.ts";
import { fallbackSnapshot, type TurnBinding } from "./binding-snapshot.ts";
import { snapshotInheritedCharacterBinding } from "./inherited-snapshot.ts";
import { normalizeQueueRecoveryEnvelope, type QueueRecoveryEnvelope } from "./queue-recovery-envelope.ts";
import { firstAttemptOf, hydrateTurnInput, rowOf, type TurnInputRow, type TurnKey } from "./rows.ts";
import type { TurnDelivery, TurnInput } from "./turn-input.ts";
import { hydrateTurnMetadata, mergeTurnMetadata, serializeTurnMetadata } from "./turn-metadata.ts";

export type AdmissionInput = {
  turnId: string;
  /** "queue" unless given. */
  delivery?: TurnDelivery;
  /** Every turn is born like this. */
  status?: "admitted";
  userText?: string;
  files?: unknown;
  metadata?: Record<string, unknown>;
  createdAt?: number;
  /** The turn whose request this one makes again. */
  repeatedTurnId?: string | null;
  /** Who answers in place of the conversation's own character, which "" means. */
  characterId?: string | undefined;
};

export type AdmissionContext = {
  ownerScope: string;
  /** Brings the keys under which a scheduled run or a phone command is admitted once. */
  queueRecoveryEnvelope?: unknown;
  /** The new turn takes over this one's character, also when the text is empty and so names none. */
  sourceTurnId?: string;
};

export type AdmissionErrorCode =
  | "ADMISSION_KEY_INVALID"
  | "QUEUE_RECOVERY_INVALID"
  | "OWNER_SCOPE_UNAVAILABLE"
  | "LEGACY_ADMISSION_AMBIGUOUS"
  | "ADMISSION_CONFLICT_UNRESOLVED"
  | "EXTERNAL_IDENTITY_OWNERSHIP_MISMATCH"
  | "IDEMPOTENCY_CONFLICT";

/** A duplicate is good news: the message is in the ledger already, and `turn` is what became of it. */
export type AdmissionResult =
  | {
      readonly ok: true;
      readonly inserted: boolean;
      readonly duplicate: boolean;
      readonly adopted?: true;
      readonly turn: TurnInput;
    }
  | {
      readonly ok: false;
      readonly error: AdmissionErrorCode;
      readonly inserted: false;
      readonly duplicate?: true;
      readonly turn: TurnInput | null;
    };

/** The character that a conversation has now for a new request, or for one that is made again, or the given one; null when it has none. */
export type CurrentSnapshot = (
  db: Db,
  sessionId: string,
  ownerScope: string,
  characterId?: string,
  repeatedTurnId?: string | null,
) => TurnBinding | null;

type Admission = TurnKey & {
  input: AdmissionInput;
  envelope: QueueRecoveryEnvelope | null;
  keys: AdmissionKeys;
};

/** Decides in one transaction whether a message is new, a repetition or refused. */
export class TurnAdmission {
  readonly #db: Db;
  readonly #currentSnapshot: CurrentSnapshot;

  constructor(db: Db, currentSnapshot: CurrentSnapshot) {
    this.#db = db;
    this.#currentSnapshot = currentSnapshot;
  }

  admit(
    sessionId: string,
    input: AdmissionInput,
    context: AdmissionContext,
    { needsEnvelope }: { needsEnvelope: boolean },
  ): AdmissionResult {
    const { turnId } = input;
    if (!sessionId || !turnId) throw new Error("admitTurnInput requires sessionId and turnId");
    return this.#db.transaction((): AdmissionResult => {
      const ownerScope = context.ownerScope || "";
      const envelope = normalizeQueueRecoveryEnvelope(context.queueRecoveryEnvelope);
      const keys = admissionKeys(envelope);
      if (!keys) return refusal("ADMISSION_KEY_INVALID");
      if (needsEnvelope && !envelope) return refusal("QUEUE_RECOVERY_INVALID");
      if (keys.scheduledTaskRunId || keys.externalCommandId) {
        if (!isAdmissionKey(ownerScope)) return refusal("OWNER_SCOPE_UNAVAILABLE");
        if (hasQuarantinedAdmission(this.#db, sessionId, keys)) return refusal("LEGACY_ADMISSION_AMBIGUOUS");
      }
      const admission = { sessionId, turnId, ownerScope, input, envelope, keys };
      const snapshot = this.#snapshotFor(admission, context.sourceTurnId);
      const metadata = serializeTurnMetadata(input.metadata, { snapshot, envelope });
      if (envelope && !isRecoverable(metadata)) return refusal("QUEUE_RECOVERY_INVALID");
      if (this.#insert(admission, metadata, snapshot)) {
        return { ok: true, inserted: true, duplicate: false, turn: this.#read(admission) };
      }
      return this.#answerRepetition(admission);
    })();
  }

  #snapshotFor(admission: Admission, sourceTurnId: string | undefined): TurnBinding | null {
    try {
      return sourceTurnId === undefined
        ? this.#currentSnapshot(
            this.#db,
            admission.sessionId,
            admission.ownerScope,
            admission.input.characterId,
            admission.input.repeatedTurnId,
          )
        : snapshotInheritedCharacterBinding(this.#db, { ...admission, turnId: sourceTurnId });
    } catch {
      return fallbackSnapshot();
    }
  }

  /** False when the turn, its number or one of its keys is taken. */
  #insert(admission: Admission, metadata: string, snapshot: TurnBinding | null): boolean {
    const { sessionId, turnId, ownerScope, input, keys } = admission;
    const { changes } = this.#db.run(
      `INSERT INTO turn_inputs (admitted_seq, session_id, turn_id, delivery, status, user_text, files_json,
         metadata_json, created_at, owner_scope, migration_status, migration_reason, scheduled_session_barrier,
         first_turn_id, character_worlds_snapshot_json, ${KEY_COLUMNS.join(", ")})
       VALUES ((SELECT COALESCE(MAX(admitted_seq), 0) + 1 FROM turn_inputs WHERE session_id = ?),
         ?, ?, ?, 'admitted', ?, ?, ?, ?, ?, 'owned', 'current_admission', 0, ?, ?, ?, ?, ?, ?, ?, ?)
       ON CONFLICT DO NOTHING`,
      sessionId,
      sessionId,
      turnId,
      input.delivery ?? "queue",
      String(input.userText ?? ""),
      filesJson(input.files),
      metadata,
      Number.isFinite(input.createdAt) ? Number(input.createdAt) : Date.now(),
      ownerScope,
      input.repeatedTurnId ? firstAttemptOf(this.#db, input.repeatedTurnId) : null,
      snapshot && JSON.stringify(snapshot),
      ...keyValues(keys),
    );
    return changes === 1;
  }

  #answerRepetition(admission: Admission): AdmissionResult {
    const sameTurn = rowOf(this.#db, admission);
    const echoed = sameTurn !== undefined && admission.envelope !== null && isEchoedMessage(sameTurn);
    const adopted = echoed ? this.#adopt(admission, sameTurn) : null;
    if (adopted) return adopted;
    // An echoed message whose run or command is another turn's already gives way to that turn: dispatched
    // beside it, it would do the work twice.
    const row = echoed
      ? (this.#holderOfKeys(admission) ?? sameTurn)
      : (sameTurn ?? this.#holderOfKeys(admission));
    if (!row) return refusal("ADMISSION_CONFLICT_UNRESOLVED");
    const { keys, ownerScope } = admission;
    if (keys.externalDesktopDeviceId && row.owner_scope !== ownerScope) {
      return { ...refusal("EXTERNAL_IDENTITY_OWNERSHIP_MISMATCH"), duplicate: true };
    }
    const turn = hydrateTurnInput(row);
    if (keys.externalCommandId && isOtherCommand(row, keys)) {
      return { ...refusal("IDEMPOTENCY_CONFLICT"), duplicate: true, turn };
    }
    return { ok: true, inserted: false, duplicate: true, turn };
  }

  /** A message that was shown at once, before anything was decided about it, takes its place in the queue. */
  #adopt(admission: Admission, row: TurnInputRow): AdmissionResult | null {
    const { input, keys, envelope } = admission;
    const metadata = mergeTurnMetadata(row.metadata_json, input.metadata, envelope);
    if (!isRecoverable(metadata)) return refusal("QUEUE_RECOVERY_INVALID");
    const { changes } = this.#db.run(
      `UPDATE OR IGNORE turn_inputs SET delivery = 'queue', user_text = ?, files_json = ?, metadata_json = ?,
         ${KEY_COLUMNS.map((column) => `${column} = ?`).join(", ")}
       WHERE turn_id = ? AND migration_status = 'owned' AND status = 'admitted' AND delivery = 'local'`,
      String(input.userText ?? ""),
      filesJson(input.files),
      metadata,
      ...keyValues(keys),
      row.turn_id,
    );
    if (changes !== 1) return null;
    return { ok: true, inserted: false, adopted: true, duplicate: false, turn: this.#read(admission) };
  }

  #holderOfKeys({ sessionId, ownerScope, keys }: Admission): TurnInputRow | undefined {
    const holderOf = (column: AdmissionKeyColumn, value: string | null) =>
      rowOfAdmissionKey(this.#db, sessionId, ownerScope, column, value);
    return (
      holderOf("scheduled_task_run_id", keys.scheduledTaskRunId) ??
      rowOfExternalIdentity(
        this.#db,
        keys.externalDesktopDeviceId,
        keys.externalMobileDeviceId,
        keys.externalIdempotencyKey,
      ) ??
      holderOf("external_command_id", keys.externalCommandId)
    );
  }

  #read(key: TurnKey): TurnInput {
    const row = rowOf(this.#db, key);
    if (!row) throw new Error(`turn input ${key.turnId} is gone within its own transaction`);
    return hydrateTurnInput(row);
  }
}

function refusal(error: AdmissionErrorCode): AdmissionResult & { ok: false } {
  return { ok: false, error, inserted: false, turn: null };
}

/** A waiting message is worth nothing without its envelope: it could neither run nor come back. */
function isRecoverable(metadata: string): boolean {
  return hydrateTurnMetadata(metadata).queueRecovery !== undefined;
}

function isEchoedMessage(row: TurnInputRow): boolean {
  return (
    row.status === "admitted" &&
    row.delivery === "local" &&
    hydrateTurnMetadata(row.metadata_json).echoed === true
  );
}

function isOtherCommand(row: TurnInputRow, keys: AdmissionKeys): boolean {
  const { external_desktop_device_id: desktop, external_mobile_device_id: mobile } = row;
  return (
    row.external_payload_hash !== keys.externalPayloadHash ||
    row.external_idempotency_key !== keys.externalIdempotencyKey ||
    (desktop !== null && desktop !== keys.externalDesktopDeviceId) ||
    (mobile !== null && mobile !== keys.externalMobileDeviceId) ||
    (row.external_command_id === keys.externalCommandId && (desktop === null || mobile === null))
  );
}

function filesJson(files: unknown): string {
  try {
    return Array.isArray(files) ? JSON.stringify(files) : "[]";
  } catch {
    return "[]";
  }
}
