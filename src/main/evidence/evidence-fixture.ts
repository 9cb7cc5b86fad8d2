/*
 * Builds the inputs for a check of an answer's evidence and runs that check with a judge that
 * agrees to everything. Tool records pass through a ledger to become a summary, while a user's
 * text passes through intent and policy to become a contract. `checked` joins the two into one
 * request, in which whatever the caller brings replaces the defaults.
 */
import type {
  EvidenceSummary,
  ExternalFactPolicy,
  TaskContract,
  ToolRecord,
} from "../../shared/records/index.ts";
import { truncateToolResultForUi } from "../../shared/turn/index.ts";
import { classifyExternalFactIntent } from "./external-facts/intent.ts";
import { buildExternalFactPolicy } from "./external-facts/policy.ts";
import { type AnswerCheckMeans, evaluateAnswerEvidenceWithJudge } from "./finalizer/answer-finalizer.ts";
import type { AnswerRequest } from "./finalizer/answer-request.ts";
import type { Judge } from "./judge/semantic-judge.ts";
import { EvidenceLedger } from "./ledger/evidence-ledger.ts";

/** A finished call, in the form in which a turn holds it. */
export function call(name: string, input: Record<string, unknown>, output = "", status = "done"): ToolRecord {
  return { id: name, name, input, status, result: truncateToolResultForUi(output) };
}

/**
 * The exit code lands in the metadata alone: `bash("x", "", 1)` still has the status "done".
 */
export const bash = (command: string, output = "", exit = 0): ToolRecord => ({
  ...call("bash", { command }, output),
  metadata: { exit },
});
export const fetched = (url: string, page: string): ToolRecord => call("webfetch", { url }, page);
export const read = (filePath: string, content = ""): ToolRecord => call("read", { filePath }, content);

/**
 * A ledger that is passed in is filled, not copied, so its earlier records count in the summary
 * too. Without one, each call starts from an empty ledger.
 */
export function summaryOf(tools: readonly ToolRecord[], ledger = new EvidenceLedger()): EvidenceSummary {
  for (const tool of tools) ledger.recordTool(tool);
  return ledger.summary();
}

export const agreeingJudge: Judge = async () => ({ ok: true, wrong: [], isCovered: true });

export function contractOfType(
  taskType: string,
  kinds: string[],
  policy = buildExternalFactPolicy(),
): TaskContract {
  // The policy is spread before the fields that must win over it: `required` is true even under a
  // policy that requires nothing, while `externalFact` keeps the policy's own value.
  return {
    active: true,
    kind: taskType,
    taskType,
    categories: [],
    semanticIntent: { operation: "create", outputMode: "artifact" },
    externalFactPolicy: policy,
    evidencePolicy: {
      ...policy,
      required: true,
      allowedSources: [],
      requiredEvidenceKinds: kinds,
      externalFact: policy.required,
      externalFactReasonCodes: policy.reasonCodes,
      requireSourceLinks: policy.requiresSourceLinks,
      allowClarificationWithoutEvidence: policy.scopeClarificationRequired,
      unsupportedClaimPolicy: "",
    },
  };
}

export const policyOf = (userText: string): ExternalFactPolicy =>
  buildExternalFactPolicy(classifyExternalFactIntent(userText));

export const researchContract = (policy: ExternalFactPolicy): TaskContract =>
  contractOfType("external_fact", ["external"], policy);

/** Without a contract, the message is taken for a question about outside facts. */
export function checked(
  turn: Pick<AnswerRequest, "userText" | "assistant"> & Partial<AnswerRequest>,
  means: Partial<AnswerCheckMeans> = {},
) {
  // The defaults replace only undefined. A contract of null stays null, and the task type is then
  // "chat".
  const { tools = [], taskContract = researchContract(policyOf(turn.userText)) } = turn;
  const taskType = taskContract?.taskType ?? "chat";
  const request = {
    tools,
    taskContract,
    turnPolicy: { taskType, rigor: "grounded", requiresFreshness: false, requiresSourceCoverage: false },
    evidenceSummary: summaryOf(tools),
    fileChanges: [],
    inputFiles: [],
    artifacts: [],
    recoveryAttempt: false,
    ...turn,
  };
  // `means` comes last, so a test can put its own judge in place of the agreeing one.
  return evaluateAnswerEvidenceWithJudge(request, { judge: agreeingJudge, ...means });
}
