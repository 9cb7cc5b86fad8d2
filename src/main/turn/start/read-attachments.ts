/*
 * Turns the user's message into text and files that the engine can work with, and looks up
 * workspace files for turns that need coverage. The message goes through the image step and then
 * the document step, so the second one works on what the first gave back. A step that answers with
 * a failure doesn't end the start: a note about it joins the text, and the files stay as they
 * came. What was learnt goes to the turn's evidence ledger, after a check that the turn is still
 * the current one.
 */
import type { Attachment } from "../../../shared/records/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { appendExtractedContext } from "../../engine-text/index.ts";
import type { DocumentEvidence } from "../../runtime/index.ts";
import type { Preflight, TurnPolicy } from "../model/index.ts";
import { engineTextOfUser, mustBeCurrent, noticeSink, type StartingTurn } from "./starting-turn.ts";

/** The message as the engine can read it: with the content of attachments that it can't open itself. */
export interface ReadableMessage {
  readonly text: string;
  readonly files: readonly Attachment[];
}

const log = getLogger("turn-orchestrator");

export async function readAttachments(turn: StartingTurn): Promise<ReadableMessage> {
  const { options, rawText, files } = turn;
  // With both skip options set, this is the result, and the payload in the state is left alone.
  let message: ReadableMessage = { text: engineTextOfUser(rawText), files };
  if (!options.skipVision) message = keep(turn, await readImages(turn, message));
  if (!options.skipDocument) message = keep(turn, await readDocuments(turn, message));
  return message;
}

function keep({ state }: StartingTurn, message: ReadableMessage): ReadableMessage {
  // The payload is replaced by a copy after each step, so a reader of the state sees the message
  // as far as it has been read. Without a payload there is nothing to update.
  if (state.currentPayload) state.currentPayload = { ...state.currentPayload, ...message };
  return message;
}

async function readImages(turn: StartingTurn, { text, files }: ReadableMessage): Promise<ReadableMessage> {
  const { core, state, allowImageFileParts } = turn;
  const { engine } = core.services;
  const answer = await engine.runVisionPreflight(text, files, {
    emitNotice: noticeSink(turn),
    signal: state.ended.signal,
    nativeVision: allowImageFileParts,
  });
  // The turn may have ended during the wait. Without this check, its evidence could land in a
  // state that has moved on.
  mustBeCurrent(turn);
  // Recorded before the outcome is looked at, so evidence from a failed reading counts too. The
  // document step records its evidence only on success.
  if (answer.visionEvidence) state.evidenceLedger?.recordVisionObservation(answer.visionEvidence);
  if (answer.ok) return { text: answer.text, files: answer.files };
  const detail = failureOf(answer, "VISION_FAILED");
  log.warn("images not read: %s", detail);
  const context = engine.buildVisionFailureContext(files, detail);
  // The note is added to the text that came in, not to the text of the failed answer.
  return { text: appendExtractedContext(text, context, "Image recognition result"), files };
}

async function readDocuments(turn: StartingTurn, { text, files }: ReadableMessage): Promise<ReadableMessage> {
  const { core, state, session } = turn;
  const { engine } = core.services;
  const answer = await engine.runDocumentPreflight(text, files, {
    sessionId: session.id,
    emitNotice: noticeSink(turn),
    signal: state.ended.signal,
  });
  mustBeCurrent(turn);
  if (answer.ok) {
    if (answer.documentEvidence) {
      state.evidenceLedger?.recordDocumentExtraction(answer.documentEvidence);
      keepDocumentIndex(turn, answer.documentEvidence);
    }
    return { text: answer.text, files: answer.files };
  }
  const detail = failureOf(answer, "DOCUMENT_FAILED");
  log.warn("documents not read: %s", detail);
  // Images don't count as documents here: for two PDFs and a photo, sourceCount is 2.
  state.evidenceLedger?.recordDocumentExtraction({
    sourceCount: files.filter(({ isImage }) => !isImage).length,
  });
  const context = engine.buildDocumentFailureContext(files, detail);
  return { text: appendExtractedContext(text, context, "Document extraction result"), files };
}

/**
 * An empty detail or error is passed over like a missing one, so the log and the note get some
 * wording.
 */
const failureOf = ({ detail, error }: Preflight, fallback: string): string => detail || error || fallback;

/** Lets later questions of the turn search the documents. */
function keepDocumentIndex({ core, session, turnId }: StartingTurn, evidence: DocumentEvidence): void {
  const { index, extractedPaths } = evidence;
  if (!index) return;
  try {
    core.services.documents.persistDocumentQueryIndex({
      sessionId: session.id,
      turnId,
      index,
      extractedPaths,
    });
  } catch (error) {
    // The text for the engine already has its content by now, so a failed save must not end the
    // turn.
    log.warn("document index not kept: %s", errorMessage(error));
  }
}

/** Names the files that a request for completeness must not miss. */
export async function findWorkspaceCandidates(turn: StartingTurn, policy: TurnPolicy): Promise<void> {
  const { core, project, state } = turn;
  const terms = policy.sourceCoverage?.explicitTerms ?? [];
  const wanted = policy.rigor === "coverage" || policy.requiresSourceCoverage;
  // Without a project folder or a term there is nothing to search, even if coverage is wanted.
  if (!project?.path || !wanted || terms.length === 0) return;
  // A budget of 0 also becomes 20, because 0 is falsy.
  const limit = policy.evidenceBudget.maxFilesToRead || 20;
  const found = await core.services.workspaceIndex.searchWorkspaceIndex(project.path, terms, { limit });
  mustBeCurrent(turn);
  state.evidenceLedger?.addWorkspaceCandidates(found);
}
