import { writeJsonFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { readRecord } from "./session-store.ts";

/** For whoever helps a user whose old conversations are missing from the list; nothing reads it back. */
export function writeRecoveryManifest(section: Record<string, unknown>): void {
  const file = userDataPath("legacy-message-recovery.json");
  const fresh = { schemaVersion: 1, updatedAt: new Date().toISOString() };
  writeJsonFileAtomic(file, { ...fresh, ...readRecord(file), ...section });
}
