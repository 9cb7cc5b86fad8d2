import type { Db } from "../db/index.ts";
import { migrateLegacyExternalIdentities } from "./legacy-turn-inputs/phone-identities.ts";

/** A phone command is known by its two devices and its key, and admitted once in the whole database. */
export function migratePhoneCommandDevices(db: Db): void {
  db.exec(`
    ALTER TABLE turn_inputs ADD COLUMN external_desktop_device_id TEXT;
    ALTER TABLE turn_inputs ADD COLUMN external_mobile_device_id TEXT;
  `);
  migrateLegacyExternalIdentities(db);
  db.exec(`
    CREATE UNIQUE INDEX idx_turn_inputs_external_idempotency
      ON turn_inputs (external_desktop_device_id, external_mobile_device_id, external_idempotency_key)
      WHERE external_desktop_device_id IS NOT NULL
        AND external_mobile_device_id IS NOT NULL
        AND external_idempotency_key IS NOT NULL;
  `);
}
