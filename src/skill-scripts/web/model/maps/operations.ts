import { isReadMethod } from "../../../../shared/web-systems/index.ts";
import type { SpecAction } from "../spec.ts";
import { contractForAction } from "./action-contract.ts";
import { buildApiContractCatalog, type CatalogueContract } from "./catalogue.ts";
import type { Evidence } from "./evidence.ts";
import { paramsFromAction } from "./params.ts";

function executionStrategyForAction(contract: CatalogueContract | null) {
  return {
    preferred: contract ? "api-first" : "needs-learned-flow",
    executionMode: contract ? "api-direct" : "needs-learned-flow",
    runtimePlanPolicy: "materialize-from-learned-graph-only",
    allowRuntimeGeneratedScripts: false,
    fallback: contract ? "explicit-browser-recovery" : "relearn-required",
    apiContractRefs: contract ? [contract.id] : [],
    browserFallback: "explicit-only",
    stalePolicy: "refresh-session-or-relearn",
  };
}

const MISSING_FLOW = {
  status: "missing",
  mode: "needs-learned-flow",
  source: "not-captured",
  materialization: "blocked-at-runtime",
  reason: "No learned API contract or compiled browser flow exists for this capability.",
  recovery:
    "Re-run learning for this action and capture an API contract or compiled browser flow before exposing it for normal use.",
};

function learnedFlowForAction(
  { risk }: SpecAction,
  { id: contractId, method, contentType }: CatalogueContract,
) {
  return {
    status: "ready",
    mode: "api-direct",
    source: "learned-api-contract",
    materialization: "bind-params-to-contract",
    contractId,
    operationTemplate: {
      type: "apiRequest",
      contractId,
      method,
      risk,
      bindParamsTo: isReadMethod(method) ? "query" : "body",
      contentType: contentType === "form" ? "form" : "json",
    },
  };
}

/** What can be done in the system, and how each action is run. Worked out once, so that all maps agree. */
export function deriveOperations(evidence: Evidence) {
  const catalogue = buildApiContractCatalog(evidence);
  const actions = evidence.spec.actions.map((action) => {
    const contract = contractForAction(action, catalogue, evidence.spec.baseUrl);
    return {
      action,
      contract,
      params: paramsFromAction(action, contract),
      strategy: executionStrategyForAction(contract),
      learnedFlow: contract ? learnedFlowForAction(action, contract) : MISSING_FLOW,
    };
  });
  return { contracts: catalogue.map(({ contract }) => contract), actions };
}

export type Operations = ReturnType<typeof deriveOperations>;
export type DerivedAction = Operations["actions"][number];
