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
import { FILE_NAME } from "../gate/file-claim.ts";
import { assessFinalAnswerEvidence } from "../gate/final-answer-gate.ts";
import type { GateInput } from "../gate/gate-input.ts";
import type { Judge } from "../judge/semantic-judge.ts";
import type { AskYesOrNo } from "../judge/yes-or-no.ts";
import { isSwitchedOn } from "../switches.ts";
import { textsFor } from "../texts/index.ts";
import { noteOnAbsentFiles } from "./absent-files.ts";
import {
  type AnswerEvidenceResult,
  type AnswerRequest,
  asWritten,
  isExternalFactContract,
  isSourceContentContract,
  type Outcome,
} from "./answer-request.ts";
import { reviewExternalAnswer } from "./external-answer.ts";
import { claimsFileThatIsNotThere, failedDelivery } from "./failed-delivery.ts";
import { figuresUnlikeDocuments, type ReadDocument } from "./made-documents.ts";
import { undoneDeeds } from "./undone-deeds.ts";
import { reviewUnreadSources } from "./unread-source.ts";
import { noteOnUnsentMail } from "./unsent-mail.ts";

const log = getLogger("evidence");
const MAX_EARLIER_TURNS = 12;

export interface AnswerCheckMeans {
  /** Asked at most once. */
  readonly judge: Judge;
  /** Without it there are no rulings. */
  readonly askYesOrNo?: AskYesOrNo;
  /** Whether LibreOffice is there. Taken for granted when absent. */
  readonly canRenderOfficeFiles?: () => boolean;
  /** Without it an answer is not held against the documents that its turn has made. */
  readonly readDocument?: ReadDocument;
}

/**
 * Decides what the user sees of an answer, which verdict is stored with it, and whether one further pass follows.
 *
 * A failed check does not cost the user the answer. Only one that tells the content of a file that nobody has read is
 * replaced. An answer that owes no evidence is only asked for the files that it reports. Never rejects: an error lets
 * the answer through.
 */
export async function evaluateAnswerEvidenceWithJudge(
  given: AnswerRequest,
  means: AnswerCheckMeans,
): Promise<AnswerEvidenceResult> {
  const request = { ...given, assistant: given.assistant.trim() };
  const { askYesOrNo = async () => null } = means;
  const unread = await reviewUnreadSources(request, askYesOrNo);
  if (unread.isInvented) return { ...asWritten(request), ...inventedContent(request, unread.assistant) };
  const { lacksFile, ...outcome } = await check(request, means).catch((error): Outcome => {
    log.warn("answer shown without its evidence check: %s", errorMessage(error));
    return afterInternalError(request);
  });
  const [wrongFigures, madeUpDeeds, unsentMail] = await Promise.all([
    wrongFiguresIn(request, means),
    undoneDeeds(request, askYesOrNo),
    noteOnUnsentMail(request, askYesOrNo),
  ]);
  const checked = { ...asWritten(request), ...outcome };
  const result = withDoubt(
    request,
    withDoubt(request, checked, "figuresDiffer", wrongFigures),
    "nothingDone",
    madeUpDeeds,
  );
  const absentFiles = await noteOnAbsentFiles(request, result.assistant).catch((error) => {
    log.warn("the files of an answer were not looked for: %s", errorMessage(error));
    return "";
  });
  const { documentMissing } = textsFor(request.userText, request.assistant);
  const note = absentFiles || (lacksFile ? documentMissing : "");
  return {
    ...result,
    assistant: [result.assistant, unread.note, note, unsentMail].filter(Boolean).join("\n\n"),
  };
}

async function wrongFiguresIn(
  request: AnswerRequest,
  { readDocument, askYesOrNo }: AnswerCheckMeans,
): Promise<readonly string[]> {
  if (!readDocument || !askYesOrNo) return [];
  return figuresUnlikeDocuments(request, readDocument, askYesOrNo).catch((error) => {
    log.warn("answer not held against the documents of its turn: %s", errorMessage(error));
    return [];
  });
}

const DOUBTS = { figuresDiffer: "claim_not_in_document", nothingDone: "strong_claim_without_evidence" };

/** Notes below the answer what of it was shown to be wrong, so that it does not count as checked either. */
function withDoubt(
  request: AnswerRequest,
  result: AnswerEvidenceResult,
  doubt: keyof typeof DOUBTS,
  claims: readonly string[],
): AnswerEvidenceResult {
  if (claims.length === 0) return result;
  const texts = textsFor(request.userText, request.assistant);
  const [open = "", close = ""] = texts.quotes;
  const listed = claims.map((claim) => `${open}${claim}${close}`).join(texts.listSeparator);
  const { unsupportedClaims = [] } = result.assessment ?? {};
  return {
    ...result,
    assistant: `${result.assistant}\n\n${texts[doubt].replace("{claims}", () => listed)}`,
    assessment: {
      required: false,
      strongClaim: true,
      hasEvidence: doubt === "figuresDiffer",
      ...result.assessment,
      ok: false,
      reason: DOUBTS[doubt],
      unsupportedClaims: [...unsupportedClaims, ...claims],
      deliveredUnverifiedWithNote: false,
    },
  };
}

/** A file of the workspace can still be read in a further pass. An attachment that could not be read can't. */
function inventedContent(request: AnswerRequest, assistant: string): Outcome {
  const mayReadNow = request.evidenceSummary.sourceContentCoverage.status === "none";
  return {
    assistant,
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
  const { taskContract, artifacts, tools } = request;
  const { evidencePolicy, externalFactPolicy: policy } = taskContract ?? {};
  const { canRenderOfficeFiles = () => true } = means;
  const judge: Judge = (question) => means.judge(question, request.stop);
  const texts = textsFor(request.userText, request.assistant);
  const documentDelivery = await assessDocumentDelivery(taskContract, artifacts, tools, request.seesPictures);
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
    ? await reviewExternalAnswer(request, input, { policy, texts, judge, askYesOrNo: means.askYesOrNo })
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
  return {
    assessment,
    triggerVerifyRetry: mayLookAgain(request),
    lacksFile: lacksDocument(request, assessment),
  };
}

/**
 * Not every wish for a document is recognised as one, but an answer that reports a file owes it. Where one was read or
 * named, the answer may speak of that.
 */
function lacksDocument(request: AnswerRequest, { reason }: EvidenceVerdict): boolean {
  const { counts, sourceContentCoverage } = request.evidenceSummary;
  return (
    reason === "missing_required_evidence:document_output" &&
    counts.filesRead === 0 &&
    sourceContentCoverage.status === "none" &&
    !FILE_NAME.test(request.userText) &&
    claimsFileThatIsNotThere(request)
  );
}

function gateInputOf(
  request: AnswerRequest,
  evidencePolicy: EvidencePolicy,
  summary: EvidenceSummary,
): GateInput {
  const { assistant, tools, userText, attachmentText, turnPolicy, fileChangeCount, inputFiles } = request;
  // An answer also draws on what the conversation has found out before.
  const earlier = request.turnsSoFar?.().slice(0, -1).slice(-MAX_EARLIER_TURNS) ?? [];
  return {
    assistant,
    userText,
    evidencePolicy,
    turnPolicy,
    summary,
    corpus: new EvidenceCorpus(
      [...tools, ...earlier.flatMap((turn) => turn.tools ?? [])],
      [userText, ...earlier.map((turn) => textOf(turn.user?.text))].join("\n"),
      attachmentText,
    ),
    toolCount: tools.length,
    fileChangeCount,
    hasImageInput: inputFiles.some(isImageFile),
  };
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
