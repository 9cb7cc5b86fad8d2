import { z } from "zod";
import type { CharacterApplicationPayload, RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";

const fingerprint = z
  .string()
  .regex(/^sha256:[0-9a-f]{64}$/)
  .optional();

/** It tells how a private text was used, so nothing may slip in beside the known words. */
const characterApplication = z.strictObject({
  status: z.enum(["native", "applied", "bypassed"]),
  reason: z
    .enum([
      "policy_disabled",
      "snapshot_not_ready",
      "revision_missing",
      "identity_missing",
      "budget_zero",
      "provider_unsupported",
      "activation_invalid",
      "prompt_budget_exhausted",
      "request_build_failed",
    ])
    .optional(),
  revisionId: z.string().optional(),
  expressionProfile: z.enum(["immersive", "balanced", "task_preserving"]).optional(),
  activationFingerprint: fingerprint,
  narrativeFingerprint: fingerprint,
}) satisfies z.ZodType<CharacterApplicationPayload>;

const FAULT_NAMES: Readonly<Record<string, string>> = {
  status: "status",
  reason: "reason",
  expressionProfile: "profile",
  activationFingerprint: "fingerprint",
  narrativeFingerprint: "fingerprint",
};

/** Throws for what a payload's type cannot rule out. All other payloads are the compiler's to check. */
export function assertRuntimePayload(type: RuntimeEventType, payload: LooseRecord): void {
  if (type !== "character.application") return;
  const issue = characterApplication.safeParse(payload).error?.issues[0];
  if (!issue) return;
  const field = String(issue.path[0] ?? "");
  if (field && Object.hasOwn(payload, field) && typeof payload[field] !== "string")
    throw new Error(`RuntimeEvent ${type} payload.${field} must be string`);
  throw new Error(`Invalid character application ${FAULT_NAMES[field] ?? "metadata"}`);
}
