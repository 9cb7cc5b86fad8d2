/*
 * Turns an intent about outside facts into the policy for a turn: its flags, its plan and the
 * texts that say how to answer. A plan from the model or a visit to the web can change that policy
 * later. Both go back through the same builder as a new intent, so flags, plan and texts stay in
 * step and the old policy is left as it was.
 */
import type {
  ExternalFactIntent,
  ExternalFactPolicy,
  ExternalFactRiskTier,
  VerificationPlan,
} from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import { requirementsForPlan } from "../plan/requirements.ts";
import { mergeModelVerificationPlan, normalizeVerificationPlan } from "../plan/verification-plan.ts";
import { isSwitchedOff } from "../switches.ts";
import TEXTS from "./policy-texts.json" with { type: "json" };

const HARD_RISK_REASONS = ["high_stakes"];

/**
 * Without `active` the reasons and demands are dropped, but a ban on research is kept. Freshness
 * holds unless the intent says false, while source links need an explicit true.
 */
export function buildExternalFactPolicy(intent: Partial<ExternalFactIntent> = {}): ExternalFactPolicy {
  const { active: required = false, researchProhibited = false } = intent;
  const plan = normalizeVerificationPlan(required && intent.verificationPlan);
  return {
    required,
    reasonCodes: required ? distinct(intent.reasonCodes ?? []) : [],
    requiresFreshness: required && intent.requiresFreshness !== false,
    requiresSourceLinks: required && intent.requiresSourceLinks === true,
    researchProhibited,
    scopeClarificationRecommended: required && intent.scopeClarificationRecommended === true,
    scopeClarificationRequired: plan.clarificationRequired,
    scopeDisclosureRequired: plan.scopeDisclosureRequired,
    verificationPlan: plan,
    sourceAuthority: plan.sourceAuthority,
    entityEvidenceRequired: plan.entityEvidenceRequired,
    ...(required
      ? instructions(plan, researchProhibited)
      : { policy: TEXTS.notRequired, finalAnswerRequirements: [] }),
  };
}

function instructions(plan: VerificationPlan, researchProhibited: boolean) {
  const { noResearch, research, clarifyFirst } = TEXTS;
  // The ban comes first: even a required policy then gets neither the research texts nor the
  // requirements of its plan.
  if (researchProhibited)
    return { policy: noResearch.policy, finalAnswerRequirements: [...noResearch.requirements] };
  return {
    policy: plan.clarificationRequired ? clarifyFirst : research.policy,
    finalAnswerRequirements: [...research.requirements, ...requirementsForPlan(plan)],
  };
}

/**
 * The policy refined by the plan that the model committed. Null when nothing applies: to switch a policy on, the model
 * must say that the answer rests on outside facts and name a kind of claim.
 */
export function applyModelVerificationPlanCandidate(
  policy: ExternalFactPolicy,
  candidate: unknown,
  { allowActivation = false }: { readonly allowActivation?: boolean } = {},
): ExternalFactPolicy | null {
  if (!isPlainRecord(candidate)) return null;
  const verificationPlan = mergeModelVerificationPlan(policy.verificationPlan, candidate);
  // A policy says `required` where an intent says `active`. Without `active: true` the builder
  // would fall back to false and switch a required policy off.
  const refined = {
    ...policy,
    active: true,
    scopeClarificationRecommended:
      policy.scopeClarificationRecommended || verificationPlan.clarificationRequired,
    verificationPlan,
  };
  if (policy.required) return buildExternalFactPolicy(refined);
  const activates =
    allowActivation && candidate.externalFact === true && verificationPlan.claimKinds.length > 0;
  // The reason must be spread last, to replace the false flags and empty reasons that `refined`
  // copied from a policy not required.
  return activates ? buildExternalFactPolicy({ ...refined, ...switchedOnBy("model_external_fact") }) : null;
}

/** A turn that went to the web answers with outside facts, whatever its request looked like. Null when it did already. */
export function activateExternalFactPolicyFromObservation(
  policy: ExternalFactPolicy,
): ExternalFactPolicy | null {
  if (policy.required) return null;
  // The ban is carried over, so such a turn becomes required and still gets the texts for no
  // research.
  return buildExternalFactPolicy({
    ...switchedOnBy("observed_external_research"),
    researchProhibited: policy.researchProhibited,
    verificationPlan: normalizeVerificationPlan({
      profileIds: ["observed_external_research"],
      claimKinds: ["external_fact"],
      entityEvidenceRequired: true,
    }),
  });
}

const switchedOnBy = (reason: string) => ({
  active: true,
  reasonCodes: [reason],
  requiresFreshness: true,
  requiresSourceLinks: true,
});

export function externalFactRiskTier({ required, reasonCodes }: ExternalFactPolicy): ExternalFactRiskTier {
  // Asked before `required`, so without tiers even a policy that demands nothing is hard.
  if (isSwitchedOff("TOVIX_EVIDENCE_RISK_TIERS")) return "hard";
  if (!required) return "advisory";
  // One grave reason is enough: "ranking" with "high_stakes" is hard, "ranking" alone is
  // "verify_soft".
  return reasonCodes.some((code) => HARD_RISK_REASONS.includes(code)) ? "hard" : "verify_soft";
}
