import {
  type LooseRecord,
  RUNTIME_CONTRACT,
  type RuntimeEventType,
} from "../../../shared/runtime-events/index.ts";
import { isPlainRecord } from "../../base/index.ts";

const CHARACTER_STATUSES: readonly unknown[] = ["native", "applied", "bypassed"];
const CHARACTER_PROFILES: readonly unknown[] = ["immersive", "balanced", "task_preserving"];
const CHARACTER_REASONS: readonly unknown[] = [
  "policy_disabled",
  "snapshot_not_ready",
  "revision_missing",
  "identity_missing",
  "budget_zero",
  "provider_unsupported",
  "activation_invalid",
  "prompt_budget_exhausted",
  "request_build_failed",
];
const FINGERPRINT = /^sha256:[0-9a-f]{64}$/;

const KINDS: Readonly<Record<string, (value: unknown) => boolean>> = {
  array: Array.isArray,
  object: isPlainRecord,
  integer: Number.isInteger,
  number: Number.isFinite,
};

/** Throws when a payload breaks what the contract says of its type. */
export function assertRuntimePayload(type: RuntimeEventType, payload: LooseRecord): void {
  const contract = RUNTIME_CONTRACT.payloadContracts[type];
  if (!contract) return;
  for (const key of contract.required ?? []) {
    if (!Object.hasOwn(payload, key)) throw new Error(`RuntimeEvent ${type} payload requires ${key}`);
  }
  for (const [key, kind] of Object.entries(contract.properties ?? {})) {
    const value = payload[key];
    if (!Object.hasOwn(payload, key) || (KINDS[kind]?.(value) ?? typeof value === kind)) continue;
    throw new Error(`RuntimeEvent ${type} payload.${key} must be ${kind}`);
  }
  if (type === "character.application") assertCharacterApplication(payload, contract.properties ?? {});
}

/** It tells how a private text was used, so nothing may slip in beside the known words. */
function assertCharacterApplication(payload: LooseRecord, properties: object): void {
  const { status, reason, expressionProfile } = payload;
  if (!CHARACTER_STATUSES.includes(status)) throw new Error("Invalid character application status");
  if (!Object.keys(payload).every((key) => Object.hasOwn(properties, key)))
    throw new Error("Invalid character application metadata");
  if (reason !== undefined && !CHARACTER_REASONS.includes(reason))
    throw new Error("Invalid character application reason");
  if (expressionProfile !== undefined && !CHARACTER_PROFILES.includes(expressionProfile))
    throw new Error("Invalid character application profile");
  for (const fingerprint of [payload.activationFingerprint, payload.narrativeFingerprint]) {
    if (fingerprint !== undefined && !FINGERPRINT.test(String(fingerprint)))
      throw new Error("Invalid character application fingerprint");
  }
}
