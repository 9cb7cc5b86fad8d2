/*
 * Derives the meta of a turn's record from three sources: the live state, the payload that ended
 * the turn and the record as built so far. The record must already hold its terminal event, tools,
 * user message and answer, because the flags, the tool count and the token estimates are read from
 * it. Nothing is changed on the way; parts that the turn never had become null or are left out.
 */
import type {
  EngineMeta,
  FailureMeta,
  TaskCore,
  TurnMeta,
  TurnPolicySummary,
  TurnRecord,
} from "../../../../shared/records/index.ts";
import { firstUnits } from "../../../../shared/values/index.ts";
import { archivedTaskContract, type TaskOfTurn } from "../../../tasks/index.ts";
import type { FinalizePayload, TurnPolicy, TurnServices, TurnState } from "../../model/index.ts";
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
    taskContract: state.taskContract && archivedTaskContract(state.taskContract),
    taskCore: taskCoreMeta(services.tasks.taskOfTurn(state.sessionId)),
    turnPolicy: state.turnPolicy && policyMeta(state.turnPolicy),
    evidenceSummary: state.evidenceLedger?.summary() ?? null,
    ...(payload.scheduledDraft && { scheduledDraft: payload.scheduledDraft }),
    engine: state.enginePayload && engineMeta(services, turn),
    workspaceVersionBaseline: state.workspaceVersionBaseline,
  };
}

/**
 * Absent values become empty strings or null, so the stored failure has the same fields each time,
 * except for errorParams. A failure counts as retryable unless the payload says false outright; a
 * missing value means true.
 */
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

/**
 * A task that has been admitted but has no core yet is still archived, as a partial core with the
 * admission and its schema version. With neither, the result is null or undefined.
 */
function taskCoreMeta({ taskCore, taskAdmission }: TaskOfTurn): Partial<TaskCore> | null {
  return (
    taskCore ?? (taskAdmission && { schemaVersion: taskAdmission.schemaVersion, admission: taskAdmission })
  );
}

/**
 * Picks the fields by name, so whatever else the live policy holds stays out of the stored record.
 */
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
  // An empty engine text counts as unchanged. For a turn without a user message, the comparison is
  // with an empty string, so any other text counts as changed.
  const textChanged = text !== "" && text !== (record.user?.text ?? "");
  // A count of 0 is treated like a missing one and leads to an estimate. The text comes as a
  // function, so the tool results are joined only if the engine has reported no output tokens.
  const estimate = (tokens: number | undefined, estimated: () => string) => {
    if (tokens) return { tokens, source: "runtime_usage" };
    const route = { provider: model?.providerID ?? "", model: model?.modelID ?? "" };
    return services.context.estimateTokensForText(estimated(), route);
  };
  // The engine counts what the model took from its cache apart from the rest of the prompt.
  const cached = (usage?.cache_read_input_tokens ?? 0) + (usage?.cache_creation_input_tokens ?? 0);
  // With 200 input tokens, 1000 read from the cache and 300 written to it, the prompt counts 1500.
  // Without the cached part, a long conversation would look like a short prompt.
  const prompt = estimate((usage?.input_tokens ?? 0) + cached, () => text);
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

/**
 * The answer and the tool results, one after another, as the basis of an estimate. Results that
 * aren't strings are turned into JSON text, and empty ones are dropped so that they add no blank
 * lines.
 */
function outputText({ assistantText, tools }: TurnRecord): string {
  const results = tools.map(({ result }) =>
    typeof result === "string" ? result : result && jsonText(result),
  );
  return [assistantText, ...results].filter(Boolean).join("\n");
}
