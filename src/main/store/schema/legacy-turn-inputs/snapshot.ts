import { isPlainRecord } from "../../../base/index.ts";

const MAX_REVISION_ID_BYTES = 512;
const MAX_PROFILE_BYTES = 1024;
const KEYS = [
  "bindingVersion",
  "characterRevisionId",
  "compatibilityProfile",
  "mode",
  "schemaVersion",
  "snapshotStatus",
];

/**
 * The character revision that a turn was bound to, if its stored binding is whole. Turns of this age know one
 * form of binding only, with or without a persona.
 */
export function readySnapshotCharacter(snapshot: unknown): string | null {
  if (!isPlainRecord(snapshot)) return null;
  const { personaRevisionId, ...binding } = snapshot;
  const whole =
    Object.keys(binding).sort().join() === KEYS.join() &&
    binding.schemaVersion === 1 &&
    binding.mode === "character" &&
    binding.snapshotStatus === "ready" &&
    Number.isInteger(binding.bindingVersion) &&
    Number(binding.bindingVersion) >= 1 &&
    isBoundedText(binding.compatibilityProfile, MAX_PROFILE_BYTES) &&
    (personaRevisionId === undefined ||
      personaRevisionId === null ||
      isBoundedText(personaRevisionId, MAX_REVISION_ID_BYTES));
  return whole && isBoundedText(binding.characterRevisionId, MAX_REVISION_ID_BYTES)
    ? binding.characterRevisionId
    : null;
}

function isBoundedText(value: unknown, maxBytes: number): value is string {
  return typeof value === "string" && value !== "" && Buffer.byteLength(value) <= maxBytes;
}
