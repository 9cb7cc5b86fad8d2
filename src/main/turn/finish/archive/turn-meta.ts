import type {
  EngineMeta,
  FailureMeta,
  TaskContract,
  TaskContractSummary,
  TaskCore,
  TurnMeta,
  TurnPolicySummary,
  TurnRecord,
} from "../../../../shared/records/index.ts";
import { firstUnits } from "../../../engine-text/index.ts";
import type { FinalizePayload, TaskOfTurn, TurnPolicy, TurnServices, TurnState } from "../../model/index.ts";
import { jsonText } from "../failure/values.ts";

const PREVIEW_CHARS = 1200;

interface FinishedTurn {
  readonly state: TurnState;
  readonly record: TurnRecord;
  readonly payload: FinalizePayload;
}

/** How the turn ended and what it ran under. */
export function turnMeta(services: TurnServices, turn: FinishedTurn): TurnMeta {
  const { state, payload } = turn;
  const { terminal, tools } = turn.record;
  return {
    terminal,
    interrupted: terminal === "turn.interrupted",
    stalled: terminal === "turn.stalled",
    failed: terminal === "turn.failed",
    failure: terminal === "turn.failed" ? failureMeta(payload) : null,
    ...(payload.notes?.length && { notes: payload.notes }),
    resultFromCli: Boolean(payload.resultFromCli),
    toolsSummary: { count: tools.length },
    taskContract: state.taskContract && contractMeta(services, state.taskContract),
    taskCore: taskCoreMeta(services.tasks.taskOfTurn(state.sessionId)),
    turnPolicy: state.turnPolicy && policyMeta(state.turnPolicy),
    evidenceSummary: state.evidenceLedger?.summary() ?? null,
    ...(payload.scheduledDraft && { scheduledDraft: payload.scheduledDraft }),
    engine: state.enginePayload && engineMeta(services, turn),
    workspaceVersionBaseline: state.workspaceVersionBaseline,
  };
}

function failureMeta(payload: FinalizePayload): FailureMeta {
  return {
    error: payload.error ?? "",
    errorCode: payload.errorCode || payload.code || "",
    ...(payload.errorParams && { errorParams: payload.errorParams }),
    errorCategory: payload.errorCategory || "",
    retryable: payload.retryable !== false,
    source: payload.source || "",
    exitCode: payload.exitCode ?? null,
  };
}

function contractMeta({ tasks }: TurnServices, contract: TaskContract): TaskContractSummary {
  const { externalFactPolicy: policy, intentContract } = contract;
  return {
    active: true,
    kind: contract.kind,
    taskType: contract.taskType ?? "",
    categories: contract.categories ?? [],
    workspaceProfile: contract.workspaceProfile ?? "",
    workspaceSignals: contract.workspaceSignals ?? [],
    verificationStrategy: contract.verificationStrategy ?? [],
    contentIntent: contract.contentIntent ?? null,
    programIntent: contract.programIntent ?? null,
    semanticIntent: contract.semanticIntent ?? null,
    intentContract: intentContract ? tasks.compactIntentContract(intentContract) : null,
    externalFact: policy?.required
      ? {
          reasonCodes: policy.reasonCodes ?? [],
          requiresFreshness: Boolean(policy.requiresFreshness),
          requiresSourceLinks: Boolean(policy.requiresSourceLinks),
          researchProhibited: Boolean(policy.researchProhibited),
          scopeClarificationRecommended: Boolean(policy.scopeClarificationRecommended),
          scopeClarificationRequired: Boolean(policy.scopeClarificationRequired),
          scopeDisclosureRequired: Boolean(policy.scopeDisclosureRequired),
          verificationPlan: policy.verificationPlan ?? null,
        }
      : null,
  };
}

function taskCoreMeta({ taskCore, contextSnapshot, taskAdmission }: TaskOfTurn): TaskCore | null {
  if (taskCore) return taskCore;
  if (contextSnapshot) {
    const { schemaVersion, fingerprint, taskId, turnId } = contextSnapshot;
    return { schemaVersion, fingerprint, taskId, turnId, admission: taskAdmission, contextSnapshot };
  }
  return taskAdmission && { schemaVersion: taskAdmission.schemaVersion, admission: taskAdmission };
}

function policyMeta(policy: TurnPolicy): TurnPolicySummary {
  const { schemaVersion, taskType, rigor, allowedClaimStrength } = policy;
  const { requiresFreshness, requiresWorkspaceGrounding, requiresSourceCoverage } = policy;
  return {
    schemaVersion,
    taskType,
    rigor,
    requiresFreshness,
    requiresWorkspaceGrounding,
    requiresSourceCoverage,
    allowedClaimStrength,
  };
}

function engineMeta(services: TurnServices, { state, record }: FinishedTurn): EngineMeta | null {
  const { enginePayload, usage } = state;
  if (!enginePayload) return null;
  const { text, model, trace } = enginePayload;
  const textChanged = text !== "" && text !== (record.user?.text ?? "");
  const estimate = (tokens: number | undefined, estimated: () => string) => {
    if (tokens) return { tokens, source: "runtime_usage" };
    const route = { provider: model?.providerID ?? "", model: model?.modelID ?? "" };
    return services.context.estimateTokensForText(estimated(), route);
  };
  const prompt = estimate(usage?.input_tokens, () => text);
  const output = estimate(usage?.output_tokens, () => outputText(record));
  return {
    textChanged,
    effectiveTextPreview: textChanged ? firstUnits(text, PREVIEW_CHARS) : null,
    promptChars: text.length,
    estimatedPromptTokens: prompt.tokens,
    estimatedPromptTokenSource: prompt.source,
    estimatedOutputTokens: output.tokens,
    estimatedOutputTokenSource: output.source,
    trace: trace ?? null,
  };
}

function outputText({ assistantText, tools }: TurnRecord): string {
  const results = tools.map(({ result }) =>
    typeof result === "string" ? result : result && jsonText(result),
  );
  return [assistantText, ...results].filter(Boolean).join("\n");
}
