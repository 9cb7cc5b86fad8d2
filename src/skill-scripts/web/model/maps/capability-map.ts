import type { SpecAction } from "../spec.ts";
import { actionKeywords, actionName, intentsOf, objectNameOf, slugify, wholeTextOf } from "./action-texts.ts";
import { API_STALE_SIGNALS } from "./api-map.ts";
import type { Evidence, LearnedScan } from "./evidence.ts";
import type { DerivedAction, Operations } from "./operations.ts";

export const EXECUTOR_SCRIPT = "scripts/execute_web_playbook.cjs";

const NOTHING_MADE_AT_RUNTIME = {
  runtimeModelAuthoredPlansAllowed: false,
  runtimeScriptGenerationAllowed: false,
};

function inferActionObject(action: SpecAction, scan: LearnedScan | null) {
  const text = wholeTextOf(action).toLowerCase();
  for (const { id, name = id } of scan?.businessObjects ?? []) {
    if (name && text.includes(name.toLowerCase()))
      return { id: id || slugify(name, action.id), name, source: "scan" };
  }
  const name = objectNameOf(action);
  return { id: slugify(name, action.id), name, source: action.entry ? "entry" : "action" };
}

function successSignalForAction({ action, contract }: DerivedAction) {
  return {
    read: {
      type: contract ? "api-response-or-extracted-content" : "extracted-content",
      evidence: ["non-empty result", "source page or endpoint recorded"],
    },
    prepare: { type: "draft-ready", evidence: ["draft fields visible", "no submit performed"] },
    submit: {
      type: contract ? "mutation-confirmed" : "ui-confirmation",
      evidence: ["success message, status change, redirect, or accepted API response"],
    },
    destructive: {
      type: "destructive-action-confirmed",
      evidence: [
        "explicit user confirmation",
        "target identity recorded",
        "success message or accepted response",
      ],
    },
  }[action.risk];
}

function recoveryForAction({ risk }: SpecAction) {
  return {
    onAuthExpired:
      "Refresh the local browser session with capture_session, then retry the same learned flow with --storage-state.",
    onApiFailure:
      "Do not open a browser automatically. Refresh the local session or mark the capability stale and re-run learning; captured browser fallback is explicit one-off recovery only.",
    onSelectorFailure: "Run partial re-learning for this action and capture a new flow before retrying.",
    onAmbiguousTarget:
      risk === "read"
        ? "Ask one clarifying question."
        : "Stop and ask the user to identify the exact target before any write.",
  };
}

function execution({ action, strategy: { apiContractRefs, ...strategy }, learnedFlow }: DerivedAction) {
  return {
    ...strategy,
    apiContractRefs,
    learnedFlow,
    playbookAction: actionName(action),
    executor: EXECUTOR_SCRIPT,
    planContract: {
      planSource: "learned-graph",
      validateFirst: true,
      dryRunRequired: true,
      ...NOTHING_MADE_AT_RUNTIME,
      confirmedFlagRequired: action.confirmation !== "none",
    },
  };
}

function capability(derived: DerivedAction, scan: LearnedScan | null) {
  const { action, params } = derived;
  const changes = action.risk !== "read";
  return {
    id: actionName(action),
    action: actionName(action),
    title: action.name,
    object: inferActionObject(action, scan),
    risk: action.risk,
    confirmation: action.confirmation,
    intents: intentsOf(action),
    keywords: actionKeywords(action),
    params,
    askWhenMissing: Object.values(params.properties)
      .filter(({ required }) => required)
      .map(({ id, label, type, options }) => ({
        param: id,
        question: `Please provide ${label}.`,
        type,
        options,
      })),
    execution: execution(derived),
    successSignal: successSignalForAction(derived),
    staleSignals: [
      ...["auth_expired", "selector_not_found", "assert_text_failed", "web_action_failed"],
      ...(changes ? ["confirmation_contract_changed"] : []),
      ...API_STALE_SIGNALS,
    ],
    recovery: recoveryForAction(action),
    audit: {
      recordInputSummary: true,
      recordResultSummary: true,
      redactSecrets: true,
      includeEndpointIds: true,
    },
    resultPresentation: {
      mode: changes ? "action-result" : "answer-with-sources",
      includeWhatChanged: changes,
      includeNextStep: changes,
    },
  };
}

/** `capability-map.json`: each capability becomes one tool. */
export function buildCapabilityMap({ spec, scan, at }: Evidence, { actions }: Operations) {
  return {
    schemaVersion: 1,
    systemId: spec.id,
    systemName: spec.systemName,
    generatedAt: at,
    baseUrl: spec.baseUrl,
    allowedDomains: spec.allowedDomains,
    learnsRecordForms: true,
    defaultExecutionMode: "learned-graph",
    runtimePolicy: {
      planSource: "learned-graph",
      ...NOTHING_MADE_AT_RUNTIME,
      visibleBrowserOnlyFor: [
        "login",
        "human-verification",
        "explicit-user-auth",
        "first-time-learning",
        "special-browser-context-recovery",
      ],
      normalExecution: ["api-direct", "compiled-browser-flow"],
    },
    routing: {
      strategy: "intent-then-keyword-then-ask",
      lowConfidencePolicy: "ask-one-focused-question",
      examplesFile: "examples.jsonl",
    },
    capabilities: actions.map((derived) => capability(derived, scan)),
    maintenance: {
      stalePolicy: "partial-relearn-action-before-retry",
      loginPolicy: "interactive-browser-session",
      secretsPolicy: "never-store-credentials",
      reviewGeneratedPlans: false,
      generatedFlowsAtLearningTimeOnly: true,
    },
  };
}
