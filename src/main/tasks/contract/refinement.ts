import {
  type EvidenceEvent,
  type ExternalFactPolicy,
  INTENT_COMMIT_TOOL,
  type IntentContract,
  type TaskContract,
  type ToolRecord,
} from "../../../shared/records/index.ts";
import {
  activateExternalFactPolicyFromObservation,
  applyModelVerificationPlanCandidate,
  bringsOutsideFacts,
} from "../../evidence/index.ts";
import { modelVerificationPlanFromToolResult, resolveModelIntentContractUpdate } from "../intent/index.ts";
import { withExternalFactPolicy } from "./evidence-policy.ts";

export interface FinishedTool {
  readonly tool: Pick<ToolRecord, "name" | "result">;
  /** What the evidence ledger made of the call. */
  readonly evidenceEvent: Pick<EvidenceEvent, "kind" | "query" | "command"> | null;
}

export interface ContractRefinementResult {
  /** Null when the call left the intent contract as it was. */
  readonly refinedIntent: IntentContract | null;
  /** The answer needs outside facts from now on, and did not before. */
  readonly externalFactActivated: boolean;
}

/** Sharpens the given contract itself by what a tool call of its turn has committed or found. */
export function applyToolTurnContractRefinement(
  contract: TaskContract,
  { tool, evidenceEvent }: FinishedTool,
): ContractRefinementResult {
  const wasRequired = contract.externalFactPolicy?.required === true;
  const isCommit = tool.name?.toLowerCase().endsWith(INTENT_COMMIT_TOOL);
  const refinedIntent = isCommit ? applyModelTurnContractRefinement(contract, tool.result) : null;
  if (evidenceEvent && bringsOutsideFacts(tool, evidenceEvent))
    applyExternalFactRefinement(contract, activateExternalFactPolicyFromObservation);
  return {
    refinedIntent,
    externalFactActivated: !wasRequired && contract.externalFactPolicy?.required === true,
  };
}

function applyModelTurnContractRefinement(
  contract: TaskContract,
  toolResult: unknown,
): IntentContract | null {
  const refined = contract.intentContract
    ? resolveModelIntentContractUpdate(contract.intentContract, toolResult)
    : null;
  if (refined) contract.intentContract = refined;

  const plan = modelVerificationPlanFromToolResult(toolResult);
  // A plan is no research yet. Work that has its own proof owes none until it goes and looks something up.
  const allowActivation = contract.taskType === "general";
  applyExternalFactRefinement(contract, (policy) =>
    applyModelVerificationPlanCandidate(policy, plan, { allowActivation }),
  );

  if (refined?.clarificationPolicy.required && contract.evidencePolicy?.externalFact)
    contract.evidencePolicy = { ...contract.evidencePolicy, allowClarificationWithoutEvidence: true };
  return refined;
}

function applyExternalFactRefinement(
  contract: TaskContract,
  refine: (policy: ExternalFactPolicy) => ExternalFactPolicy | null,
): void {
  const policy = contract.externalFactPolicy && refine(contract.externalFactPolicy);
  if (!policy?.required) return;
  contract.externalFactPolicy = policy;
  contract.evidencePolicy &&= withExternalFactPolicy(contract.evidencePolicy, policy);
}
