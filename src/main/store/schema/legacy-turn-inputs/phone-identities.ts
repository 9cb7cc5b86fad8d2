/*
 * Fills in the desktop and mobile device of old turn inputs that hold a command id. It derives the
 * facts from the metadata again and compares them with the keys stored in the row, so it must run
 * after the step that stores those keys. Rows that lack a device, contradict themselves or
 * disagree with their columns are passed over unchanged.
 */
import type { Db } from "../../db/index.ts";
import { type LegacyAdmissionFacts, legacyAdmissionFacts } from "./metadata.ts";

const MOBILE_MIGRATION_BATCH_SIZE = 256;

interface CommandRow {
  rowid: number;
  metadata_json: unknown;
  external_command_id: string;
  external_idempotency_key: string | null;
  external_payload_hash: string | null;
}

/**
 * Names the two devices of old phone commands, so that a command repeated by the phone is still known.
 * Of several rows with the same devices and key the first one gets them.
 */
export function migrateLegacyExternalIdentities(db: Db): void {
  const seen = new Set<string>();
  for (const row of commandRows(db)) {
    const facts = legacyAdmissionFacts(row.metadata_json);
    const { externalDesktopDeviceId: desktop, externalMobileDeviceId: mobile } = facts;
    if (desktop === null || mobile === null || !agrees(facts, row)) continue;
    // The array form keeps the parts apart and a null key distinct from any text. The session is
    // not part of it, so repeats are found across conversations.
    const identity = JSON.stringify([desktop, mobile, row.external_idempotency_key]);
    if (seen.has(identity)) {
      // The repeat keeps its owner, status and command id; only the reason records why it got no
      // devices.
      db.run(
        "UPDATE turn_inputs SET migration_reason = 'legacy_external_identity_duplicate' WHERE rowid = ?",
        row.rowid,
      );
      continue;
    }
    seen.add(identity);
    db.run(
      "UPDATE turn_inputs SET external_desktop_device_id = ?, external_mobile_device_id = ? WHERE rowid = ?",
      desktop,
      mobile,
      row.rowid,
    );
  }
}

/**
 * Null agrees only with null, so a key that stands on one side alone rules the row out.
 */
function agrees(facts: LegacyAdmissionFacts, row: CommandRow): boolean {
  return (
    !facts.identityConflict &&
    facts.externalCommandId === row.external_command_id &&
    facts.externalIdempotencyKey === row.external_idempotency_key &&
    facts.externalPayloadHash === row.external_payload_hash
  );
}

function* commandRows(db: Db): Generator<CommandRow> {
  let rowid = Number.MIN_SAFE_INTEGER;
  while (true) {
    const batch = db.all<CommandRow>(
      `SELECT rowid, metadata_json, external_command_id, external_idempotency_key, external_payload_hash
       FROM turn_inputs WHERE external_command_id IS NOT NULL AND rowid > ?
       ORDER BY rowid LIMIT ${MOBILE_MIGRATION_BATCH_SIZE}`,
      rowid,
    );
    // The updates change neither the rowid nor the command id, so the next batch continues exactly
    // behind this one.
    yield* batch;
    const last = batch.at(-1);
    if (!last) return;
    rowid = last.rowid;
  }
}
