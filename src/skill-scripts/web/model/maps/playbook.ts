/*
 * Turns the evidence and the operations derived from it into the playbook object. `buildPlaybook`
 * takes the identity and domains from the spec and passes the contracts through unchanged, while
 * each derived action goes through `playbookAction` in its original order. Nothing is checked or
 * written here; the caller gets a plain object.
 */
import { actionName } from "./action-texts.ts";
import type { Evidence } from "./evidence.ts";
import type { DerivedAction, Operations } from "./operations.ts";

export const GENERATED_BY = "tovix-web-system-learning";

/**
 * The action is keyed by `actionName`, and the spec's own id survives only as `legacyActionId`.
 * Without a contract, or with one that has no response schema, `resultSchema` is an empty object.
 */
function playbookAction({ action, contract, params, strategy, learnedFlow }: DerivedAction) {
  // These fields appear twice in the metadata, flat and inside `executionStrategy`; both come from
  // the one `strategy` object, so they agree.
  const { executionMode, runtimePlanPolicy, browserFallback, stalePolicy, apiContractRefs } = strategy;
  return {
    action: actionName(action),
    title: action.name,
    connectorKind: "web",
    risk: action.risk,
    confirmation: action.confirmation,
    intentExamples: action.intentExamples,
    steps: action.steps,
    selectors: action.selectors ?? [],
    paramsSchema: params,
    resultSchema: contract?.responseSchema ? { source: contract.id, schema: contract.responseSchema } : {},
    metadata: {
      entry: action.entry,
      legacyActionId: action.id,
      executionStrategy: strategy,
      ...{ executionMode, runtimePlanPolicy, browserFallback, stalePolicy },
      allowRuntimeGeneratedScripts: false,
      learnedFlow,
      apiContractRefs,
    },
  };
}

/** `web-system-playbook.json`, against which the executor checks every plan. */
export function buildPlaybook({ spec, at }: Evidence, { contracts, actions }: Operations) {
  return {
    schemaVersion: 1,
    id: spec.id,
    name: spec.name,
    description: spec.summary,
    baseUrl: spec.baseUrl,
    allowedDomains: spec.allowedDomains,
    connector: {
      schemaVersion: 1,
      id: `${spec.id}-web`,
      name: `${spec.systemName} Web`,
      kind: "web",
      description: `Browser connector for ${spec.systemName}.`,
      capabilities: ["web.api", "web.open", "web.extract", "web.prepare", "web.submit"],
      auth: {
        type: "browser-session",
        secretRefs: [],
        scopes: [],
        notes:
          "User signs in interactively. Credentials, cookies, and tokens are never stored in this playbook.",
      },
      allowRemoteConfig: false,
      metadata: { generatedBy: GENERATED_BY },
    },
    apiContracts: contracts,
    actions: actions.map(playbookAction),
    createdAt: at,
  };
}
