/*
 * Has the translator extract a turn's attached documents and puts their text into the prompt, with
 * notices for the user along the way. Each return has `ok: true`: a failed extraction degrades the
 * turn instead of stopping it. While the extraction runs, the progress callback collects the names
 * of failed and doubtful files, and these lists then decide which single closing notice is sent.
 * The evidence in the result compares the number of documents attached with the number extracted.
 */
import type { EngineNotice } from "../../../shared/records/index.ts";
import type { DocumentTranslator, ExtractedDocuments } from "../../documents/index.ts";
import { givenName } from "./attachment.ts";
import {
  buildDocumentFailureContext,
  failureDetail,
  preflightNotice,
  progressNotice,
} from "./preflight-texts.ts";
import type { DocumentEvidence, DocumentPreflight } from "./preflight-types.ts";
import { sourceContentEvidence } from "./source-evidence.ts";
import type { AttachmentRecord, PromptServices } from "./types.ts";

/** The extractor leaves it where it has cut a document. */
const CUT_DOCUMENT = /\[Content truncated[,:] /;

export interface DocumentPreflightOptions extends Pick<PromptServices, "resolveLiveFilePath"> {
  readonly translator: DocumentTranslator;
  readonly emitNotice: (notice: EngineNotice) => void;
  readonly signal?: AbortSignal;
  readonly sessionId?: string | undefined;
}

/** Puts the text of attached documents into the prompt. The same promises as for images hold. */
export async function runDocumentPreflight<File extends AttachmentRecord>(
  text: string,
  files: readonly File[],
  options: DocumentPreflightOptions,
): Promise<DocumentPreflight<File>> {
  const { translator, emitNotice, signal, sessionId } = options;
  // Without documents the prompt passes through untouched, with no notice and no evidence.
  if (!translator.hasDocumentInputFiles(files)) return { ok: true, text, files };
  const sourceCount = files.filter((file) => translator.isExtractableDocumentFile(file)).length;

  emitNotice(preflightNotice("documentPreparing", "progress"));
  const unread: string[] = [];
  const unsure: string[] = [];
  const answer = await translator.extractDocuments(files, {
    userText: text,
    signal,
    sessionId,
    // A failure without a label is still forwarded as progress, but can't be named in the closing
    // notice.
    onProgress: (event) => {
      if (event.phase === "file-failed" && event.label) unread.push(event.label);
      if (event.phase === "file-unsure" && event.label) unsure.push(event.label);
      if (event.phase && event.phase !== "started") emitNotice(progressNotice("document", event));
    },
  });
  // Without an answer, text and files stay as they were. The evidence says "unavailable", and the
  // turn counts as degraded only if there was something to extract.
  if (!answer) {
    const documentEvidence = extractionEvidence(null, sourceCount);
    return { ok: true, text, files, documentEvidence, documentDegraded: sourceCount > 0 };
  }
  if (!answer.ok) {
    emitNotice(
      namingNotice("documentSkipped", files.filter(translator.isExtractableDocumentFile).map(givenName)),
    );
    // The model gets a description of the failure in place of the content, and the files stay in
    // the list because nothing replaces them.
    return {
      ok: true,
      text: translator.buildEnrichedUserText(text, buildDocumentFailureContext(files, failureDetail(answer))),
      files,
      documentEvidence: extractionEvidence(null, sourceCount),
      documentDegraded: true,
    };
  }
  const degraded = answer.degraded === true;
  // True only if the locked files are as many as the failed ones: with two failures and one locked
  // file, 1 is not 2, and the general "documentSkipped" is used.
  const areLocked = answer.unread?.filter(({ isLocked }) => isLocked).length === unread.length;
  // The order ranks the outcomes: failures hide doubtful files, and both hide the answer's own
  // unread list, which is reported as too large only when neither list has a name.
  if (unread.length > 0) emitNotice(namingNotice(areLocked ? "documentLocked" : "documentSkipped", unread));
  else if (unsure.length > 0) emitNotice(namingNotice("documentUnsure", unsure));
  else if (answer.unread?.length)
    emitNotice(
      namingNotice(
        "documentTooLarge",
        answer.unread.map(({ name }) => name),
      ),
    );
  else emitNotice(preflightNotice("documentReady", "info", "documentPreparing"));
  // Extracted files leave the list, since their text is now in the prompt. They are matched by
  // live path, so `extractedPaths` must hold paths as `resolveLiveFilePath` returns them.
  const extracted = new Set(answer.extractedPaths);
  const context = [answer.text, answer.documentIndexText].filter(Boolean).join("\n\n");
  return {
    ok: true,
    text: translator.buildEnrichedUserText(text, context),
    files: answer.keepOriginal
      ? files
      : files.filter((file) => !extracted.has(options.resolveLiveFilePath(file))),
    documentEvidence: extractionEvidence(answer, sourceCount),
    documentDegraded: degraded,
  };
}

const namingNotice = (code: string, names: readonly string[]): EngineNotice => ({
  ...preflightNotice(code, "warning", "documentPreparing"),
  params: { names: names.join(", ") },
});

/**
 * Nothing extracted is "unavailable", whatever else holds. With 2 of 3 documents read the status
 * is "partial" and `failedCount` is 1. A cut or degraded extraction is "partial" too, even if
 * every document was read.
 */
function extractionEvidence(answer: ExtractedDocuments | null, sourceCount: number): DocumentEvidence {
  const extractedPaths = answer?.extractedPaths ?? [];
  const observedCount = extractedPaths.length;
  const text = answer?.text ?? "";
  const coverageLimited = CUT_DOCUMENT.test(text);
  const inPart = answer?.degraded || coverageLimited || observedCount < sourceCount;
  const index = answer?.documentIndex ?? null;
  return {
    ...sourceContentEvidence({
      sourceType: "document",
      method: "local_document_extraction",
      status: observedCount === 0 ? "unavailable" : inPart ? "partial" : "complete",
      sourceCount,
      observedCount,
      failedCount: sourceCount - observedCount,
      extractedChars: text.length,
      coverageLimited,
      unread: answer?.unread ?? [],
    }),
    index,
    documents: index?.documents ?? [],
    chunks: index?.chunks ?? [],
    extractedPaths,
  };
}
