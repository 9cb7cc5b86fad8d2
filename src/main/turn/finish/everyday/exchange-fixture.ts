import type { ConversationMessage, ToolRecord } from "../../../../shared/records/index.ts";
import { agreeingJudge } from "../../../evidence/evidence-fixture.ts";
import { EvidenceLedger, evaluateAnswerEvidenceWithJudge } from "../../../evidence/index.ts";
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
        { judge: agreeingJudge },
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
