/*
 * Cuts a task contract down to two sizes. The small form holds kind, type, categories and
 * workspace, with a cap on each text and each list. The archive form spreads the small one in and
 * adds the strategy, the intents and the external fact policy without bounding them. The small
 * form also goes into the contract reference of a context snapshot, so its member order takes part
 * in fingerprints there.
 */
import type {
  ArchivedTaskContract,
  ExternalFactPolicy,
  TaskContract,
  TaskContractSummary,
} from "../../../shared/records/index.ts";
import { cleanText } from "../../../shared/values/index.ts";
import { boundedLines } from "../bounded-text.ts";

export function taskContractEventPayload(contract: TaskContract): TaskContractSummary {
  return {
    kind: cleanText(contract.kind, 80),
    taskType: cleanText(contract.taskType, 80),
    categories: boundedLines(contract.categories, 16, 80),
    workspaceProfile: cleanText(contract.workspaceProfile, 100),
    workspaceSignals: boundedLines(contract.workspaceSignals, 16, 100),
  };
}

/** Of the contract that a turn ran under, what the next turn needs to continue its task. */
export function archivedTaskContract(contract: TaskContract): ArchivedTaskContract {
  const { externalFactPolicy } = contract;
  // `active` is written as true and not copied, so the caller decides which contracts get here.
  // Absent members become null or an empty list, since JSON would drop undefined ones.
  return {
    active: true,
    ...taskContractEventPayload(contract),
    verificationStrategy: contract.verificationStrategy ?? [],
    contentIntent: contract.contentIntent ?? null,
    programIntent: contract.programIntent ?? null,
    semanticIntent: contract.semanticIntent ?? null,
    intentContract: contract.intentContract ?? null,
    externalFact: externalFactPolicy?.required ? archivedExternalFact(externalFactPolicy) : null,
  };
}

/**
 * Reached only when `required` is true, so the flag itself is not carried over: a result that is
 * not null already says it.
 */
function archivedExternalFact(policy: ExternalFactPolicy): ArchivedTaskContract["externalFact"] {
  return {
    reasonCodes: policy.reasonCodes,
    requiresFreshness: policy.requiresFreshness,
    requiresSourceLinks: policy.requiresSourceLinks,
    researchProhibited: policy.researchProhibited,
    scopeClarificationRecommended: policy.scopeClarificationRecommended,
    scopeClarificationRequired: policy.scopeClarificationRequired,
    scopeDisclosureRequired: policy.scopeDisclosureRequired,
    verificationPlan: policy.verificationPlan,
  };
}
