import type { ConversationMessage, ToolRecord } from "../../../../shared/records/index.ts";
import { EvidenceLedger, evaluateAnswerEvidenceWithJudge } from "../../../evidence/index.ts";
import type { Judge } from "../../../evidence/judge/semantic-judge.ts";
import { contractOf } from "../../../tasks/contract/contract-fixture.ts";
import { applyToolTurnContractRefinement } from "../../../tasks/contract/index.ts";
import { buildTaskToolEvidence } from "../../../tasks/run/tool-evidence.ts";
import { assessTaskVerification } from "../../../tasks/run/verification.ts";
import { buildTurnPolicy } from "../../model/index.ts";

/** What a turn had and did between the request and the answer. */
export interface Work {
  readonly tools?: readonly ToolRecord[];
  /** An attachment that was read out for the model. */
  readonly attached?: string;
  /** An attachment that could not be read. */
  readonly unreadable?: string;
  /** An earlier turn of the conversation has read an attachment. */
  readonly readEarlier?: true;
}

export type Exchange = readonly [request: string, answer: string, work?: Work];

const call = (
  name: string,
  input: ToolRecord["input"],
  result: string,
  more: Partial<ToolRecord> = {},
): ToolRecord => ({
  id: name,
  name,
  input,
  result,
  status: "done",
  ...more,
});

export const read = (filePath: string, text: string) => call("read", { filePath }, text);
export const write = (filePath: string) => call("write", { filePath }, "Wrote file successfully.");
export const run = (command: string, output: string, exit = 0) =>
  call("bash", { command }, output, { metadata: { exit } });
export const fetchPage = (url: string, text: string) => call("webfetch", { url }, text);
export const search = (url: string, snippet: string) =>
  call("websearch", { query: "…" }, `<result><url>${url}</url><snippet>${snippet}</snippet></result>`);

/** Is only asked about claims that stand in the evidence, and finds them supported. */
const judge: Judge = async ({ claims }) => ({
  ok: true,
  verdict: {
    supportedClaims: claims.map(({ label }) => label),
    unsupportedClaims: [],
    conflictingClaims: [],
    authoritativeUrls: [],
    informalLabel: false,
    stakes: "low",
  },
});

function ledgerWith({ attached, unreadable }: Work): EvidenceLedger {
  const ledger = new EvidenceLedger();
  if (attached)
    ledger.recordDocumentExtraction({ documents: [{ id: "1", label: attached, charLength: 900 }] });
  if (unreadable) ledger.recordDocumentExtraction({ sourceCount: 1, failedCount: 1 });
  return ledger;
}

/** Takes an exchange through classifier, gates and the task's verdict, and answers what the user is left with. */
export async function play([userText, assistant, work = {}]: Exchange) {
  const { tools = [] } = work;
  const files = [work.attached, work.unreadable].flatMap((name) => (name ? [{ name }] : []));
  const earlier: ConversationMessage = {
    role: "assistant",
    record: { meta: { evidenceSummary: ledgerWith({ attached: "lease.pdf" }).summary() } },
  };
  const taskContract = contractOf(userText, { files, messages: work.readEarlier ? [earlier] : [] });
  const turnPolicy = buildTurnPolicy({ text: userText, taskContract });
  const ledger = ledgerWith(work);
  ledger.recordPriorSourceContent(taskContract);
  for (const tool of tools)
    applyToolTurnContractRefinement(taskContract, { tool, evidenceEvent: ledger.recordTool(tool) });

  const evidenceSummary = ledger.summary();
  const fileChangeCount = tools.filter(({ name }) => name === "write").length;
  const request = { assistant, userText, taskContract, turnPolicy, evidenceSummary, tools, fileChangeCount };
  const checked = taskContract.evidencePolicy?.required
    ? await evaluateAnswerEvidenceWithJudge(
        { ...request, inputFiles: [], artifacts: [], recoveryAttempt: false },
        { judge },
      )
    : null;
  const { status, reason } = assessTaskVerification({
    taskType: taskContract.taskType,
    successCriteria: taskContract.intentContract?.successCriteria ?? [],
    deliverables: taskContract.intentContract?.deliverables ?? [],
    evidence: tools.map(buildTaskToolEvidence),
    evidenceGateAssessment: checked?.assessment ?? null,
    evidenceSummary,
    fileChangeCount,
  });
  return {
    shown: checked?.assistant ?? assistant,
    isRepeated: Boolean(checked?.triggerVerifyRetry || checked?.triggerDocumentVerifyRetry),
    status,
    why: `${taskContract.taskType}: ${reason}`,
  };
}
