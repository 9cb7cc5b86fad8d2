import type { DocumentDeliveryAssessment } from "../../../shared/records/index.ts";
import { documentsToCheck, lacksOnlyOfficeChecks } from "../documents/delivery.ts";
import { claimsMadeFile } from "../gate/file-claim.ts";
import { wantsWords } from "../gate/file-request.ts";
import { isQuestionBack } from "../gate/question-back.ts";
import { leftSomethingUndone } from "../ledger/attempts.ts";
import { fileNameOf, normalizePathKey } from "../ledger/paths.ts";
import type { AnswerTexts } from "../texts/index.ts";
import { mayWriteElsewhere } from "./absent-files.ts";
import type { AnswerRequest, Outcome } from "./answer-request.ts";

/** What the user gets when the documents that were asked for are missing, broken or unchecked. */
export function failedDelivery(
  request: AnswerRequest,
  delivery: DocumentDeliveryAssessment,
  texts: AnswerTexts,
  canRenderOfficeFiles: () => boolean,
): Outcome {
  const { missing, artifacts, reason = "" } = delivery;
  const assessment = {
    ok: false,
    required: true,
    strongClaim: true,
    hasEvidence: artifacts.length > 0,
    reason,
    documentDelivery: delivery,
  };
  if (missing.includes("output_file")) {
    if (claimsFileThatIsNotThere(request)) return { assessment };
    const owesNothing = !leftSomethingUndone(request);
    return { assessment: { ...assessment, clarification: isQuestionBack(request.assistant), owesNothing } };
  }

  const toCheck = documentsToCheck(delivery);
  const triggerDocumentVerifyRetry =
    !request.recoveryAttempt &&
    toCheck.length > 0 &&
    (!lacksOnlyOfficeChecks(toCheck) || canRenderOfficeFiles());
  // A document that nobody has looked at need not be a bad one, and the further pass tells what it finds.
  const notes = [
    { text: texts.documentBroken, files: artifacts.filter(({ checks }) => !checks.structure.ok) },
    { text: texts.formulasUnsolved, files: artifacts.filter(({ checks }) => !checks.recalculated) },
  ].flatMap(({ text, files }) => {
    const names = files
      .map(({ path }) => `\`${fileNameOf(normalizePathKey(path))}\``)
      .join(texts.listSeparator);
    return names ? [text.replace("{files}", () => names)] : [];
  });
  return {
    assistant: [request.assistant, ...notes].join("\n\n"),
    assessment: { ...assessment, deliveredUnverifiedWithNote: true },
    triggerDocumentVerifyRetry,
  };
}

/** A question back, the reason for a failure and a file of another kind are all true answers. */
export function claimsFileThatIsNotThere({
  assistant,
  artifacts,
  fileChanges,
  evidenceSummary,
  userText,
  tools,
}: AnswerRequest): boolean {
  const wroteFile =
    artifacts.length > 0 ||
    fileChanges.length > 0 ||
    evidenceSummary.events.some(({ kind, success }) => kind === "file_write" && success);
  return !wroteFile && !tools.some(mayWriteElsewhere) && claimsMadeFile(assistant) && !wantsWords(userText);
}
