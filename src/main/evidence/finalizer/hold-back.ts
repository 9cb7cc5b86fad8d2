import type { TaskContract } from "../../../shared/records/index.ts";
import { requiresDocumentDelivery } from "../documents/delivery.ts";
import { externalFactRiskTier } from "../external-facts/policy.ts";
import { isRanking } from "../plan/verification-plan.ts";
import { isSwitchedOff } from "../switches.ts";
import { isSourceContentContract } from "./answer-request.ts";

const RANKING_REASONS = ["ranking", "superlative_comparison"];

/** Whether the answer is shown only after it was checked. Asked for every streamed piece. */
export function shouldBufferAssistantAnswer(contract: TaskContract | null): boolean {
  if (isSourceContentContract(contract) || requiresDocumentDelivery(contract)) return true;
  const policy = contract?.externalFactPolicy;
  if (!policy?.required || isSwitchedOff("TOVIX_EVIDENCE_RISK_TIERS")) return false;
  if (externalFactRiskTier(policy) === "hard") return true;
  // A list that may not be researched can only come from memory.
  const { researchProhibited, verificationPlan: plan, reasonCodes } = policy;
  return (
    researchProhibited &&
    (plan.entityEvidenceRequired ||
      isRanking(plan) ||
      reasonCodes.some((code) => RANKING_REASONS.includes(code)))
  );
}
