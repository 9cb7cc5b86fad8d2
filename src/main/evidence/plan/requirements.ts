import type { VerificationPlan } from "../../../shared/records/index.ts";
import REQUIREMENTS from "./requirements.json" with { type: "json" };
import { isRanking, wantsPrimarySources } from "./verification-plan.ts";

/** What the engine is told that its answer must do under a plan. */
export function requirementsForPlan(plan: VerificationPlan): string[] {
  const { authorityHosts: hosts } = plan;
  const lines: [applies: boolean, line: string][] = [
    [plan.clarificationRequired, REQUIREMENTS.clarifyScope],
    [plan.scopeDisclosureRequired, REQUIREMENTS.discloseScope],
    [plan.entityEvidenceRequired, REQUIREMENTS.mapEntities],
    [wantsPrimarySources(plan), REQUIREMENTS.primarySources],
    [plan.evidenceAnchorGroups.length > 0, REQUIREMENTS.anchorGroups],
    [hosts.length > 0, `${REQUIREMENTS.authorityHosts}${hosts.join(", ")}.`],
    [plan.classificationEvidenceRequired, REQUIREMENTS.proveClassification],
  ];
  return [
    ...initialResearchRequirements(plan),
    ...lines.filter(([applies]) => applies).map(([, line]) => line),
  ];
}

function initialResearchRequirements(plan: VerificationPlan): string[] {
  return [
    ...REQUIREMENTS.research,
    ...(plan.classificationEvidenceRequired ? [REQUIREMENTS.verifyPremise] : []),
    ...(isRanking(plan) ? [REQUIREMENTS.oneRanking] : []),
  ];
}
