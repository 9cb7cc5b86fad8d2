import type {
  Attachment,
  EvidencePolicy,
  EvidenceSummary,
  EvidenceVerdict,
} from "../../../shared/records/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { isSideEffectFreeToolRun } from "../../tools/index.ts";
import { EvidenceCorpus } from "../claims/evidence-corpus.ts";
import {
  assessDocumentDelivery,
  requiresDocumentDelivery,
  withDocumentOutputEvidence,
} from "../documents/delivery.ts";
import { assessFinalAnswerEvidence } from "../gate/final-answer-gate.ts";
import type { GateInput } from "../gate/gate-input.ts";
import type { Judge } from "../judge/semantic-judge.ts";
import type { AskYesOrNo, YesOrNoQuestion } from "../judge/yes-or-no.ts";
import { isSwitchedOn } from "../switches.ts";
import { textsFor } from "../texts/index.ts";
import { doubtedFiles, filesReportedIn } from "./absent-files.ts";
import {
  type AnswerEvidenceResult,
  type AnswerRequest,
  asWritten,
  earlierTurns,
  isExternalFactContract,
  isSourceContentContract,
  type Outcome,
} from "./answer-request.ts";
import { confirmedDoubts, type Doubt, type Fault, NO_FILE_MADE, notesOn } from "./doubts.ts";
import { reviewExternalAnswer } from "./external-answer.ts";
import { claimsFileThatIsNotThere, failedDelivery } from "./failed-delivery.ts";
import { factsFromMemory, mayGoOnFromPages } from "./follow-up.ts";
import { alsoAskingForLeftOpen, mayLeaveOpen } from "./left-open.ts";
import { noteOnSkippedLines, skippedLines } from "./skipped-lines.ts";
import { doubtedSendings } from "./told-sendings.ts";
import { type AnsweredTurn, doubtedDeeds, doubtsMayWait } from "./undone-deeds.ts";
import { leavesFileUnopened, reviewUnreadSources } from "./unread-source.ts";

const log = getLogger("evidence");

export interface AnswerCheckMeans {
  /** Asked at most once. */
  readonly judge: Judge;
  /** Without it there are no rulings. */
  readonly askYesOrNo?: AskYesOrNo;
  /** Whether LibreOffice is there. Taken for granted when absent. */
  readonly canRenderOfficeFiles?: () => boolean;
}

/**
 * Decides what the user sees of an answer, which verdict is stored with it, and whether one further pass follows.
 *
 * A failed check does not cost the user the answer. Only one that tells nothing but the content of a file that nobody has read is
 * replaced. Notes below an answer say what of it is not so, once a model has confirmed that. Never rejects: an error lets
 * the answer through.
 */
export async function evaluateAnswerEvidenceWithJudge(
  given: AnswerRequest,
  offered: AnswerCheckMeans,
): Promise<AnswerEvidenceResult> {
  const request = { ...given, assistant: given.assistant.trim() };
  const unsettled: YesOrNoQuestion[] = [];
  const { askYesOrNo, hasLeftOpen, isOwed } = alsoAskingForLeftOpen(request, async (question, ...more) => {
    const rulings = (await offered.askYesOrNo?.(question, ...more)) ?? null;
    if (!rulings) unsettled.push(question);
    return rulings;
  });
  const means = { ...offered, askYesOrNo };
  // Side by side: the user waits for all of them.
  const [unread, outcome, deeds, skipped] = await Promise.all([
    reviewUnreadSources(request, askYesOrNo),
    check(request, means).catch((error): Outcome => {
      log.warn("answer shown without its evidence check: %s", errorMessage(error));
      return afterInternalError(request);
    }),
    undoneDeeds(request, askYesOrNo).catch((error) => {
      log.warn("answer not held against what its turn has done: %s", errorMessage(error));
      return { faults: [], hasAskedAll: false };
    }),
    noteOnSkippedLines(request, askYesOrNo).catch((error) => {
      log.warn("answer not held against the lines that its turn has read: %s", errorMessage(error));
      return "";
    }),
  ]);
  if (unread.becomes === "replaced")
    return { ...asWritten(request), ...contentUnread(request), assistant: unread.assistant };
  const content = unread.becomes === "doubted" ? contentUnread(request) : {};
  const result = withFaults(request, { ...asWritten(request), ...outcome, ...content }, deeds.faults);
  const assistant = [result.assistant, unread.note, skipped].filter(Boolean).join("\n\n");
  const checked = {
    ...{ ...result, assistant },
    ...(unsettled.length > 0 && { isUnsettled: true }),
    ...(hasLeftOpen() && { leavesOpen: true }),
  };
  const { assessment, triggerVerifyRetry, triggerDocumentVerifyRetry } = checked;
  const isRepeated = triggerVerifyRetry || triggerDocumentVerifyRetry;
  if (isRepeated) return checked;
  const { unsupportedClaims = [] } = assessment ?? {};
  const sendings = deeds.hasAskedAll
    ? []
    : doubtedSendings(request).filter(({ told }) => !unsupportedClaims.includes(told));
  const isSettled = assistant !== request.assistant || assessment?.semanticJudged;
  // What the model saw in images no text holds.
  const mayRecall = !isSettled && mayGoOnFromPages(request) && !request.inputFiles.some(isImageFile);
  if (sendings.length === 0 && !mayRecall && !isOwed()) return checked;
  return {
    ...checked,
    async checkFurther() {
      const told = sendings.length > 0 ? await withToldSendings(request, checked, sendings, means) : checked;
      const recalled = mayRecall ? await withFactsFromMemory(request, told, means) : told;
      const isAnswered = !isOwed() || (await askYesOrNo({ texts: {}, statements: [] })) !== null;
      return {
        ...recalled,
        ...(!isAnswered && { isUnsettled: true }),
        ...(hasLeftOpen() && { leavesOpen: true }),
      };
    },
  };
}

async function withToldSendings(
  request: AnswerRequest,
  checked: AnswerEvidenceResult,
  sendings: readonly Doubt[],
  { askYesOrNo }: AnswerCheckMeans,
): Promise<AnswerEvidenceResult> {
  let isUnsettled = true;
  try {
    const faults = await confirmedDoubts(request, [sendings], async (question) => {
      const rulings = (await askYesOrNo?.(question)) ?? null;
      isUnsettled = !rulings;
      return rulings;
    });
    return isUnsettled ? { ...checked, isUnsettled } : withFaults(request, checked, faults);
  } catch (error) {
    log.warn("answer not held against what its turn has sent: %s", errorMessage(error));
    return checked;
  }
}

async function withFactsFromMemory(
  request: AnswerRequest,
  checked: AnswerEvidenceResult,
  means: AnswerCheckMeans,
): Promise<AnswerEvidenceResult> {
  try {
    const facts = await factsFromMemory(request, corpusOf(request), means);
    return facts ? withFaults(request, checked, facts) : { ...checked, isUnsettled: true };
  } catch (error) {
    log.warn("answer not held against the pages of earlier ones: %s", errorMessage(error));
    return checked;
  }
}

/**
 * When to check an answer that may tell something as done or read that was not. A mere promise can be looked at when the
 * turn has ended: "I'll keep that in mind" holds nobody up. Looks at no file, and asks nobody.
 */
export function whenToCheck(turn: AnsweredTurn & Pick<AnswerRequest, "inputFiles">): "now" | "later" | null {
  const mayTellOfUndone =
    leavesFileUnopened(turn) ||
    !doubtsMayWait(turn) ||
    filesReportedIn(turn.assistant, turn.tools).length > 0 ||
    skippedLines(turn.tools).length > 0;
  if (mayTellOfUndone) return "now";
  const mayFindMore =
    doubtedDeeds(turn).length > 0 ||
    doubtedSendings(turn).length > 0 ||
    mayGoOnFromPages(turn) ||
    mayLeaveOpen(turn);
  return mayFindMore ? "later" : null;
}

async function undoneDeeds(request: AnswerRequest, askYesOrNo: AskYesOrNo) {
  const { assistant, tools, taskContract } = request;
  const namesFile = filesReportedIn(assistant, tools).length > 0;
  const doubts = [
    ...(await doubtedFiles(request)),
    ...(!namesFile && claimsFileThatIsNotThere(request) ? [NO_FILE_MADE] : []),
    ...doubtedDeeds(request, taskContract?.evidencePolicy?.required),
  ];
  // The user waits for this answer anyway, and would wait no shorter for one question less.
  const sendings = doubts.length > 0 ? doubtedSendings(request) : [];
  const faults = await confirmedDoubts(request, [doubts, sendings], askYesOrNo);
  return { faults, hasAskedAll: doubts.length > 0 };
}

/** Notes below the answer what of it was shown to be wrong, so that it does not count as checked either. */
function withFaults(
  request: AnswerRequest,
  result: AnswerEvidenceResult,
  faults: readonly Fault[],
): AnswerEvidenceResult {
  if (faults.length === 0) return result;
  const texts = textsFor(request);
  const { unsupportedClaims = [] } = result.assessment ?? {};
  return {
    ...result,
    assistant: [result.assistant, ...notesOn(faults, texts)].join("\n\n"),
    assessment: {
      required: false,
      strongClaim: true,
      hasEvidence: false,
      ...result.assessment,
      ok: false,
      reason: "strong_claim_without_evidence",
      // The next turn is told of these: for the engine, the answer stands without its notes.
      unsupportedClaims: [...unsupportedClaims, ...faults.map(({ told }) => told)],
      claimsWork: true,
      owesNothing: false,
      deliveredUnverifiedWithNote: false,
    },
  };
}

/** A file of the workspace can still be read in a further pass. An attachment that could not be read can't. */
function contentUnread(request: AnswerRequest): Outcome {
  const mayReadNow = request.evidenceSummary.sourceContentCoverage.status === "none";
  return {
    assessment: {
      ok: false,
      required: true,
      strongClaim: true,
      hasEvidence: false,
      reason: "missing_required_evidence:source_content",
    },
    triggerVerifyRetry: mayReadNow && mayLookAgain(request),
  };
}

const mayLookAgain = ({ recoveryAttempt, tools }: AnswerRequest): boolean =>
  isSwitchedOn("TOVIX_EVIDENCE_VERIFY_RETRY") && !recoveryAttempt && isSideEffectFreeToolRun(tools);

async function check(request: AnswerRequest, means: AnswerCheckMeans): Promise<Outcome> {
  const { taskContract, artifacts } = request;
  const { evidencePolicy, externalFactPolicy: policy } = taskContract ?? {};
  const { canRenderOfficeFiles = () => true } = means;
  const texts = textsFor(request);
  const documentDelivery = await assessDocumentDelivery(request);
  const evidenceSummary = withDocumentOutputEvidence(request.evidenceSummary, artifacts, documentDelivery);
  const facts = { documentDelivery, evidenceSummary };
  const withFailedDelivery = (assistant: string): Outcome => ({
    ...facts,
    assistant,
    ...failedDelivery({ ...request, assistant }, documentDelivery, texts, canRenderOfficeFiles),
  });
  if (!evidencePolicy?.required) return documentDelivery.ok ? {} : withFailedDelivery(request.assistant);

  const input = gateInputOf(request, evidencePolicy, evidenceSummary);
  const researched = policy?.required
    ? await reviewExternalAnswer(request, input, { policy, texts, ...means })
    : null;
  // A question about a document format is answered in words, whatever its request was taken for.
  const isAnsweredInWords =
    researched !== null &&
    documentDelivery.missing.includes("output_file") &&
    !claimsFileThatIsNotThere(request);
  if (!documentDelivery.ok && !isAnsweredInWords)
    return withFailedDelivery(researched?.assistant ?? request.assistant);

  const outcome = researched ?? reviewAnswer(request, input);
  const { assessment } = outcome;
  if (!assessment) return { ...facts, ...outcome };
  const verdict: EvidenceVerdict = {
    ...assessment,
    // Without a judge nobody has compared the answer with anything, however well its turn went.
    ...(!assessment.semanticJudged && { isPartlyChecked: true }),
    ...(documentDelivery.required && { documentDelivery }),
  };
  return { ...facts, ...outcome, assessment: verdict };
}

function reviewAnswer(request: AnswerRequest, input: GateInput): Outcome {
  const assessment = assessFinalAnswerEvidence(input);
  if (assessment.ok) return { assessment };
  // Whether it tells of a file that nobody has read was decided before.
  if (isSourceContentContract(request.taskContract))
    return { assessment: { ...assessment, owesNothing: true } };
  return { assessment, triggerVerifyRetry: mayLookAgain(request) };
}

function gateInputOf(
  request: AnswerRequest,
  evidencePolicy: EvidencePolicy,
  summary: EvidenceSummary,
): GateInput {
  const { assistant, tools, userText, turnPolicy, fileChanges, inputFiles } = request;
  return {
    assistant,
    userText,
    evidencePolicy,
    turnPolicy,
    summary,
    corpus: corpusOf(request),
    toolCount: tools.length,
    fileChangeCount: fileChanges.length,
    hasImageInput: inputFiles.some(isImageFile),
  };
}

/** An answer also draws on what the conversation has found out before. */
function corpusOf(request: AnswerRequest): EvidenceCorpus {
  const earlier = earlierTurns(request);
  return new EvidenceCorpus(
    [...request.tools, ...earlier.flatMap((turn) => turn.tools ?? [])],
    [request.userText, ...earlier.map((turn) => textOf(turn.user?.text))].join("\n"),
    request.attachmentText,
  );
}

const isImageFile = ({ isImage, mime, type }: Attachment): boolean =>
  isImage || [mime, type].some((name) => /^image\//i.test(name ?? ""));

/** An answer that had to be checked and was not must not count as verified. */
function afterInternalError({ taskContract }: AnswerRequest): Outcome {
  const unchecked = { ok: false, required: true, strongClaim: false, hasEvidence: false };
  if (requiresDocumentDelivery(taskContract))
    return { assessment: { ...unchecked, reason: "document_delivery_gate_internal_error" } };
  if (isExternalFactContract(taskContract) || isSourceContentContract(taskContract))
    return { assessment: { ...unchecked, reason: "evidence_gate_internal_error", failedOpen: true } };
  return {};
}
