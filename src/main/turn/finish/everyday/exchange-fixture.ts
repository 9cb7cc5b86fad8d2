/*
 * Plays a written request and answer through the contract, the evidence ledger, the check of the
 * answer and the task's verdict, and returns what comes out of them. The work between the two is
 * given as data: it fills the ledger, puts files into a fresh folder and decides how the yes-or-no
 * questions are answered. Order matters here, as the ledger must hold all tools before it is
 * summed up, and the files must exist before those that the request mentions are looked up.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { ConversationMessage, ToolRecord } from "../../../../shared/records/index.ts";
import { folderForFile } from "../../../../shared/testing/folders.ts";
import { resolveMentionedDocumentFiles } from "../../../documents/index.ts";
import { agreeingJudge } from "../../../evidence/evidence-fixture.ts";
import { EvidenceLedger, evaluateAnswerEvidenceWithJudge, whenToCheck } from "../../../evidence/index.ts";
import type { Judge } from "../../../evidence/judge/semantic-judge.ts";
import { contractOf } from "../../../tasks/contract/contract-fixture.ts";
import { applyToolTurnContractRefinement } from "../../../tasks/contract/index.ts";
import { evidenceOf } from "../../../tasks/run/evidence-fixture.ts";
import { assessTaskVerification } from "../../../tasks/run/verification.ts";
import { buildTurnPolicy } from "../../model/index.ts";

/** What a turn had and did between the request and the answer. */
export interface Work {
  readonly tools?: readonly ToolRecord[];
  /** An attachment that was read out for the model. */
  readonly attached?: string;
  /** An attachment that could not be read. */
  readonly unreadable?: string;
  /** What the model says when it is asked whether the answer tells what is not so. */
  readonly isUntrue?: true | undefined;
  /** An earlier turn of the conversation has read an attachment. */
  readonly readEarlier?: true;
  /** Files of the workspace, beside those that the turn has written. */
  readonly onDisk?: readonly string[];
  /** What the turns before this one called. */
  readonly earlier?: readonly ToolRecord[];
}

export type Exchange = readonly [request: string, answer: string, work?: Work];

/**
 * The two kinds of attachment are recorded separately, so a ledger can hold one that was read,
 * with 900 characters, and one source that failed.
 */
function ledgerWith({ attached, unreadable }: Work): EvidenceLedger {
  const ledger = new EvidenceLedger();
  if (attached)
    ledger.recordDocumentExtraction({ documents: [{ id: "1", label: attached, charLength: 900 }] });
  if (unreadable) ledger.recordDocumentExtraction({ sourceCount: 1, failedCount: 1 });
  return ledger;
}

const desks = folderForFile("desks ");

/**
 * Only finished calls of write count. A failed one leaves neither a file on disk nor an entry
 * among the changes.
 */
const writtenBy = (tools: readonly ToolRecord[]) =>
  tools.filter(({ name, status }) => name === "write" && status === "done");

function workspaceWith({ tools = [], onDisk = [] }: Work): string {
  const workspace = mkdtempSync(path.join(desks, "desk-"));
  // Written files are reduced to their base name, so /home/docs/report.md lies as report.md at the
  // top of the workspace. Those on disk keep their subfolders, which is why parents are created
  // first. All of them are empty.
  for (const file of [
    ...onDisk,
    ...writtenBy(tools).map(({ input }) => path.basename(String(input?.filePath))),
  ]) {
    mkdirSync(path.dirname(path.join(workspace, file)), { recursive: true });
    writeFileSync(path.join(workspace, file), "");
  }
  return workspace;
}

/** Takes an exchange through classifier, gates and the task's verdict, and answers what the user is left with. */
export async function play([userText, assistant, work = {}]: Exchange, judge: Judge = agreeingJudge) {
  const { tools = [] } = work;
  // The unreadable attachment is listed as well: the contract knows its name, while the ledger
  // knows only that a source failed.
  const files = [work.attached, work.unreadable].flatMap((name) => (name ? [{ name }] : []));
  const earlier: ConversationMessage = {
    role: "assistant",
    record: { meta: { evidenceSummary: ledgerWith({ attached: "lease.pdf" }).summary() } },
  };
  const taskContract = contractOf(userText, { files, messages: work.readEarlier ? [earlier] : [] });
  const turnPolicy = buildTurnPolicy({ text: userText, taskContract });
  const ledger = ledgerWith(work);
  ledger.recordPriorSourceContent(taskContract);
  // Each tool is recorded first, because the refinement takes the event that the ledger returns.
  // The turn policy was already built before these refinements.
  for (const tool of tools)
    applyToolTurnContractRefinement(taskContract, { tool, evidenceEvent: ledger.recordTool(tool) });

  const evidenceSummary = ledger.summary();
  const fileChanges = writtenBy(tools).map(({ id, input }) => ({
    filePath: String(input?.filePath),
    toolId: id,
  }));
  const request = { assistant, userText, taskContract, turnPolicy, evidenceSummary, tools, fileChanges };
  const workspacePath = workspaceWith(work);
  const { files: inputFiles } = await resolveMentionedDocumentFiles(userText, workspacePath, []);
  const workspace = {
    workspacePath,
    inputFiles,
    // The earlier turn comes first and the current one last, with its tools beside the user's
    // text.
    turnsSoFar: () => [{ tools: work.earlier }, { user: { text: userText, files }, tools }],
  };
  // Without this check, checked stays null: the answer is shown as it was written, and the verdict
  // gets no assessment from the evidence gate.
  const isChecked =
    taskContract.evidencePolicy?.required ||
    whenToCheck({ assistant, userText, tools, fileChanges, inputFiles });
  const checked = isChecked
    ? await evaluateAnswerEvidenceWithJudge(
        { ...request, ...workspace, artifacts: [], recoveryAttempt: false },
        { judge, askYesOrNo: async ({ statements }) => statements.map(() => work.isUntrue === true) },
      )
    : null;
  // The verdict is made from the same summary and the same changes as the check, whether or not
  // the check took place.
  const { status, reason } = assessTaskVerification({
    taskType: taskContract.taskType,
    deliverables: taskContract.intentContract?.deliverables ?? [],
    evidence: evidenceOf(tools, workspacePath),
    evidenceGateAssessment: checked?.assessment ?? null,
    evidenceSummary,
    fileChangeCount: fileChanges.length,
  });
  return {
    shown: checked?.assistant ?? assistant,
    isRepeated: Boolean(checked?.triggerVerifyRetry || checked?.triggerDocumentVerifyRetry),
    status,
    why: `${taskContract.taskType}: ${reason}`,
  };
}
