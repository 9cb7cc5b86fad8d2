/*
 * Restates a task contract in the shape that a task core stores, with each list cut to a fixed
 * number of lines of fixed length. The intent is restated first, with fallbacks from the contract
 * around it. The envelope then takes objective, deliverables, criteria and more from that one
 * restatement and also holds it whole, so the two places agree. Identity, owner, project and files
 * come from the context snapshot, not from the contract.
 */
import type { ContextSnapshot, TaskContract, TaskContractEnvelope } from "../../../shared/records/index.ts";
import { boundedLines } from "../bounded-text.ts";
import { PLAIN_TALK } from "../classify/index.ts";
import { id } from "./references.ts";

/**
 * Two line lengths for the lists here: 240 characters for prose, 100 for identifiers and kinds.
 * Both accept an absent list, so callers need no check of their own.
 */
const sentences = (items: readonly string[] | undefined, count: number) => boundedLines(items, count, 240);
const names = (items: readonly string[] | undefined, count: number) => boundedLines(items, count, 100);

/** The task contract under the bounds of a task core. */
export function taskContractEnvelope(
  given: TaskContract | null,
  snapshot: ContextSnapshot,
): TaskContractEnvelope {
  // Without a contract the plain-talk one supplies the content. The status below still reads
  // `given`, so a null contract counts as active and only an explicit `active: false` makes it
  // inactive.
  const contract: TaskContract = given ?? PLAIN_TALK;
  const { evidencePolicy } = contract;
  const intent = restateIntent(contract);
  // These rules serve as constraints only when there is no intent contract. One that is there with
  // an empty constraint list yields an empty list, not these.
  const forbidden = contract.negativeConstraints?.map(({ rule }) => rule);
  return {
    schemaVersion: 1,
    taskId: snapshot.taskId,
    sessionId: snapshot.sessionId,
    ownerScope: snapshot.admission.ownerScope,
    projectId: snapshot.sources.projectId,
    objective: intent.objective,
    currentInstruction: intent.currentInstruction,
    inputs: snapshot.sources.files,
    constraints: contract.intentContract ? intent.constraints : sentences(forbidden, 20),
    requestedDeliverables: intent.deliverables,
    acceptanceCriteria: intent.successCriteria,
    requiredCapabilities: intent.neededCapabilities,
    permissionBoundary: {
      nonInteractive: false,
      workspaceProfile: id(contract.workspaceProfile, 100),
      platformRules: sentences(contract.platformRules, 20),
    },
    externalFactRequirement: externalFactRequirement(contract),
    verificationPolicy: {
      required: evidencePolicy?.required ?? false,
      allowedSources: names(evidencePolicy?.allowedSources, 16),
      requiredEvidenceKinds: names(evidencePolicy?.requiredEvidenceKinds, 16),
      strategy: sentences(contract.verificationStrategy, 20),
    },
    status: given?.active === false ? "inactive" : "active",
    assumptions: intent.assumptions,
    criticalUnknowns: intent.criticalUnknowns,
    amendments: intent.amendments,
    intentContract: intent,
  };
}

/**
 * The fallbacks use `??`, so an empty list or text in the intent stays empty and only an absent
 * member is replaced. Categories stand in for needed capabilities as well, and the verification
 * strategy for success criteria. Without an intent the revision is 1 here, while
 * `contractReference` writes 0, so the two are not to be compared.
 */
function restateIntent(contract: TaskContract): TaskContractEnvelope["intentContract"] {
  const { intentContract: intent, categories } = contract;
  return {
    schemaVersion: 1,
    contractId: intent?.contractId ?? "",
    revision: intent?.revision ?? 1,
    relation: intent?.relation ?? "new",
    taskType: intent?.taskType ?? contract.taskType,
    categories: names(intent?.categories ?? categories, 16),
    objective: intent?.objective ?? "",
    currentInstruction: intent?.currentInstruction ?? "",
    deliverables: sentences(intent?.deliverables, 12),
    successCriteria: sentences(intent?.successCriteria ?? contract.verificationStrategy, 20),
    constraints: sentences(intent?.constraints, 20),
    assumptions: sentences(intent?.assumptions, 12),
    criticalUnknowns: sentences(intent?.criticalUnknowns, 12),
    neededCapabilities: boundedLines(intent?.neededCapabilities ?? categories, 16, 120),
    amendments: sentences(intent?.amendments, 12),
    riskLevel: intent?.riskLevel ?? "low",
  };
}

function externalFactRequirement({
  externalFactPolicy: policy,
}: TaskContract): TaskContractEnvelope["externalFactRequirement"] {
  // A policy that is absent or not required leaves nothing but the flag. Readers must test
  // `required` before they touch the plan, and a required policy must come with one.
  if (!policy?.required) return { required: false };
  const { profileIds, claimKinds, authorityUrlPolicy } = policy.verificationPlan;
  return {
    required: true,
    reasonCodes: names(policy.reasonCodes, 12),
    requiresFreshness: policy.requiresFreshness,
    requiresSourceLinks: policy.requiresSourceLinks,
    verificationPlan: {
      profileIds: names(profileIds, 12),
      claimKinds: names(claimKinds, 12),
      authorityUrlPolicy,
    },
  };
}
