/*
 * Builds the evidence policy of an answer by laying the demands of the external fact policy over
 * those of the task type. One shared helper does the merging, both when a contract is first built
 * and when a running turn turns out to need outside facts. The two callers differ in where the own
 * demands come from and in the wording for unsupported claims.
 */
import type {
  EvidencePolicy,
  ExternalFactPolicy,
  TaskClass,
  TaskIntents,
} from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { taskTypeDefinition } from "../classify/index.ts";
import SENTENCES from "./sentences.json" with { type: "json" };

const COMMON_SOURCES = ["user_request", "tool_output", "local_knowledge_base"];
const EXTERNAL_SOURCES = [
  "web_search_or_fetch_result",
  "live_api_response",
  "authoritative_external_document",
  "user_supplied_source",
];

type OwnDemands = Pick<EvidencePolicy, "allowedSources" | "requiredEvidenceKinds">;

/**
 * Sources and evidence kinds are only added to. A policy that already went through here can do so
 * again, because distinct drops the repeated external entries.
 */
function withExternalDemands(own: OwnDemands, external: ExternalFactPolicy) {
  const { required } = external;
  return {
    allowedSources: distinct([...own.allowedSources, ...(required ? EXTERNAL_SOURCES : [])]),
    requiredEvidenceKinds: distinct([...own.requiredEvidenceKinds, ...(required ? ["external"] : [])]),
    externalFact: required,
    externalFactReasonCodes: external.reasonCodes,
    requireSourceLinks: external.requiresSourceLinks,
    allowClarificationWithoutEvidence: external.scopeClarificationRequired,
    scopeClarificationRequired: external.scopeClarificationRequired,
    scopeDisclosureRequired: external.scopeDisclosureRequired,
    verificationPlan: external.verificationPlan,
    sourceAuthority: external.sourceAuthority,
    entityEvidenceRequired: external.entityEvidenceRequired,
  };
}

export function buildEvidencePolicy(
  { active, taskType, contentIntent }: TaskClass & Pick<TaskIntents, "contentIntent">,
  external: ExternalFactPolicy,
): EvidencePolicy {
  const { evidenceSources, requiredEvidenceKinds } = taskTypeDefinition(taskType);
  // An inactive task still lists its allowed sources but owes no kind of evidence.
  const own = {
    allowedSources: [...COMMON_SOURCES, ...evidenceSources],
    requiredEvidenceKinds: active ? requiredEvidenceKinds : [],
  };
  const requirements = [
    ...SENTENCES.finalAnswer.everyTask,
    ...(contentIntent?.attachmentKinds.length ? SENTENCES.finalAnswer.sourceContent : []),
  ];
  return {
    required: active,
    ...withExternalDemands(own, external),
    unsupportedClaimPolicy: SENTENCES.unsupportedClaims[active ? "active" : "inactive"],
    finalAnswerRequirements: active ? distinct(requirements) : [],
  };
}

/** The policy of a running turn that has come to need outside facts, or more of them. */
export function withExternalFactPolicy(policy: EvidencePolicy, external: ExternalFactPolicy): EvidencePolicy {
  // Plain talk was built with required false, so it is set here. Its final answer requirements
  // remain the empty list it had.
  return {
    required: true,
    ...withExternalDemands(policy, external),
    unsupportedClaimPolicy: SENTENCES.unsupportedClaims.external,
    finalAnswerRequirements: policy.finalAnswerRequirements,
  };
}
