import { isPlainRecord } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { isBoundedText } from "./bounded-json.ts";
import type { QueueRecoveryEnvelope } from "./queue-recovery-envelope.ts";
import { ownedRow, type TurnInputRow } from "./rows.ts";

const MAX_ADMISSION_KEY_BYTES = 512;

/** What a scheduled run or a phone command is admitted once under. A typed message has none of them. */
export type AdmissionKeys = {
  scheduledTaskRunId: string | null;
  externalCommandId: string | null;
  externalIdempotencyKey: string | null;
  externalPayloadHash: string | null;
  externalDesktopDeviceId: string | null;
  externalMobileDeviceId: string | null;
};

/** The two devices of a phone command and its key, which admit one turn in the whole database. */
export type ExternalIdentity = { desktopDeviceId: string; mobileDeviceId: string; idempotencyKey: string };

export function isAdmissionKey(value: unknown): value is string {
  return isBoundedText(value, MAX_ADMISSION_KEY_BYTES);
}

/**
 * Null when a key is there but unusable, or when a phone command does not say all that identifies it: such a
 * message would be admitted twice, or never run.
 */
export function admissionKeys(envelope: QueueRecoveryEnvelope | null): AdmissionKeys | null {
  const scheduledTaskRunId = envelope?.options.scheduledTaskRunId ?? null;
  const command = envelope?.options.externalCommand ?? null;
  const commandKeys = command === null ? NO_COMMAND : commandKeysOf(command);
  if (scheduledTaskRunId !== null && !isAdmissionKey(scheduledTaskRunId)) return null;
  return commandKeys && { scheduledTaskRunId, ...commandKeys };
}

const NO_COMMAND = {
  externalCommandId: null,
  externalIdempotencyKey: null,
  externalPayloadHash: null,
  externalDesktopDeviceId: null,
  externalMobileDeviceId: null,
};

function commandKeysOf(command: unknown): Omit<AdmissionKeys, "scheduledTaskRunId"> | null {
  if (!isPlainRecord(command)) return null;
  const { commandId, idempotencyKey, payloadHash, desktopDeviceId, mobileDeviceId } = command;
  if (!isAdmissionKey(commandId) || !isAdmissionKey(idempotencyKey) || !isAdmissionKey(payloadHash))
    return null;
  if (!isAdmissionKey(desktopDeviceId) || !isAdmissionKey(mobileDeviceId)) return null;
  return {
    externalCommandId: commandId,
    externalIdempotencyKey: idempotencyKey,
    externalPayloadHash: payloadHash,
    externalDesktopDeviceId: desktopDeviceId,
    externalMobileDeviceId: mobileDeviceId,
  };
}

export const KEY_COLUMNS = [
  "scheduled_task_run_id",
  "external_command_id",
  "external_idempotency_key",
  "external_payload_hash",
  "external_desktop_device_id",
  "external_mobile_device_id",
] as const;

export type AdmissionKeyColumn = "scheduled_task_run_id" | "external_command_id";

/** The values for `KEY_COLUMNS`, in their order. */
export function keyValues(keys: AdmissionKeys): (string | null)[] {
  return [
    keys.scheduledTaskRunId,
    keys.externalCommandId,
    keys.externalIdempotencyKey,
    keys.externalPayloadHash,
    keys.externalDesktopDeviceId,
    keys.externalMobileDeviceId,
  ];
}

/** The turn that holds the key; none holds a null. */
export function rowOfAdmissionKey(
  db: Db,
  sessionId: string,
  ownerScope: string,
  column: AdmissionKeyColumn,
  value: string | null,
): TurnInputRow | undefined {
  return ownedRow(db, `owner_scope = ? AND session_id = ? AND ${column} = ?`, ownerScope, sessionId, value);
}

/** Whoever owns it: one command of one phone is one turn, in whichever conversation. */
export function rowOfExternalIdentity(
  db: Db,
  desktopDeviceId: string | null,
  mobileDeviceId: string | null,
  idempotencyKey: string | null,
): TurnInputRow | undefined {
  return ownedRow(
    db,
    "external_desktop_device_id = ? AND external_mobile_device_id = ? AND external_idempotency_key = ?",
    desktopDeviceId,
    mobileDeviceId,
    idempotencyKey,
  );
}

/** A row of an earlier version whose owner is unknown may be this very run or command: never run it again. */
export function hasQuarantinedAdmission(db: Db, sessionId: string, keys: AdmissionKeys): boolean {
  const quarantined = (index: string, condition: string, ...params: string[]) =>
    db.get(
      `SELECT 1 FROM turn_inputs INDEXED BY ${index}
       WHERE owner_scope = 'legacy_ambiguous' AND session_id = ? AND migration_status <> 'owned'
         AND ${condition} LIMIT 1`,
      sessionId,
      ...params,
    ) !== undefined;
  const { scheduledTaskRunId, externalCommandId } = keys;
  const scheduled =
    scheduledTaskRunId !== null &&
    (quarantined("idx_turn_inputs_quarantine_scheduled", "scheduled_task_run_id = ?", scheduledTaskRunId) ||
      quarantined("idx_turn_inputs_quarantine_scheduled_session", "scheduled_session_barrier = 1"));
  return (
    scheduled ||
    (externalCommandId !== null &&
      quarantined("idx_turn_inputs_quarantine_external", "external_command_id = ?", externalCommandId))
  );
}
