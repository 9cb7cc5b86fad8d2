import { setTimeout as pause } from "node:timers/promises";
import type {
  ArtifactDeliveryCheck,
  DeliveryCheck,
  DocumentDeliveryAssessment,
  EvidenceSummary,
  TaskContract,
  TurnArtifact,
} from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { isCalledPrivate, isOfOfficeProgram, isOthersWork, statesOfFile } from "../../files/index.ts";
import type { AnswerRequest } from "../finalizer/answer-request.ts";
import { filesSentIn } from "../ledger/mail-calls.ts";
import { lacksFormulaResults } from "./formulas.ts";
import {
  bestRendering,
  type QualityCall,
  qualityCallsOf,
  type Rendering,
  wasRecalculated,
  wasSeen,
} from "./quality-calls.ts";
import { structureCheck } from "./structure.ts";

const DOCUMENT_EXTENSIONS = ".doc .docx .xls .xlsx .ppt .pptx .pdf .odt .ods .odp .rtf".split(" ");
const DOCUMENT_OPERATIONS = ["create", "modify", "convert"];
const MAX_DOCUMENTS = 20;
/** A program that saves a document leaves it cut off or away for less than this. */
const SAVING_MS = 1000;

export type Artifact = Pick<TurnArtifact, "path" | "ext"> & Partial<Pick<TurnArtifact, "kind" | "isMoved">>;

/** What a turn has done to documents, so far or in all. */
type DocumentWork = Pick<
  AnswerRequest,
  "taskContract" | "artifacts" | "fileChanges" | "tools" | "turnsSoFar" | "workspacePath" | "seesPictures"
>;

/** Whether the request alone tells that documents are its point. */
export function requiresDocumentDelivery(contract: TaskContract | null): boolean {
  if (contract?.taskType !== "document_work") return false;
  const intent = contract.semanticIntent ?? contract.contentIntent;
  return DOCUMENT_OPERATIONS.includes(intent?.operation ?? "") || intent?.outputMode === "artifact";
}

const documentArtifacts = (artifacts: readonly Artifact[]): Artifact[] =>
  artifacts.filter(({ ext }) => DOCUMENT_EXTENSIONS.includes(ext)).slice(0, MAX_DOCUMENTS);

/**
 * Whether each document of a turn is sound, was rendered and looked at, and had its formulas worked out. Pages are drawn
 * only to be looked at, so a model that sees no pictures owes neither. What other work has fetched or produced on its way only
 * has to open. A document that was only renamed or moved is the user's, and as good as it was.
 * So are pages of others that were only taken out, put together or unlocked.
 */
export async function assessDocumentDelivery(request: DocumentWork): Promise<DocumentDeliveryAssessment> {
  const assessment = await assessAsTheyAre(request);
  if (assessment.artifacts.every(({ checks }) => checks.structure.ok)) return assessment;
  // The user may be saving one of them right now.
  await pause(SAVING_MS);
  return await assessAsTheyAre(request);
}

async function assessAsTheyAre(request: DocumentWork): Promise<DocumentDeliveryAssessment> {
  const { taskContract: contract, artifacts: produced, workspacePath } = request;
  const made: Artifact[] = [];
  for (const one of produced) if (!one.isMoved && !(await hasOthersPages(one, workspacePath))) made.push(one);
  const isAllOthers = produced.length > 0 && made.length === 0;
  const isDocumentWork = requiresDocumentDelivery(contract) && !isAllOthers;
  const looks = looksOf(request);
  const artifacts: ArtifactDeliveryCheck[] = [];
  // One by one: each may be read whole.
  for (const document of documentArtifacts(made)) {
    const structure = await structureCheck(document.path, document.ext);
    if (isDocumentWork || !structure.ok || (await owesChecks(document, request, looks)))
      artifacts.push(await assessArtifact(document, structure, looks));
  }
  if (!isDocumentWork && artifacts.length === 0)
    return { required: false, ok: true, status: "not_required", artifacts: [], missing: [] };
  const missing: DeliveryCheck[] =
    artifacts.length > 0 ? distinct(artifacts.flatMap((artifact) => artifact.missing)) : ["output_file"];
  const ok = missing.length === 0;
  return {
    required: true,
    ok,
    status: ok ? "verified" : "unverified",
    reason: ok ? "document_delivery_verified" : `document_delivery_missing:${missing.join(",")}`,
    artifacts,
    missing,
    retryRecommended: !ok && artifacts.length > 0,
    ...(!ok && looks.mailed.length > 0 && { mailed: looks.mailed }),
  };
}

const hasOthersPages = async ({ path, ext }: Artifact, workspacePath: string | undefined) =>
  DOCUMENT_EXTENSIONS.includes(ext) && (await isOthersWork(path, workspacePath).catch(() => false));

/**
 * However the request was worded: what the turn has made anew with a program for documents, and what it has changed and drawn the pages of
 * without a look. Of others' documents it may have drawn them to count them.
 */
async function owesChecks(
  { path }: Artifact,
  { fileChanges }: DocumentWork,
  { calls, workspacePath }: Looks,
): Promise<boolean> {
  const isChanged = fileChanges.some(({ filePath, status }) => filePath === path && status === "modified");
  return isChanged
    ? bestRendering(path, calls)?.visual.inspected === 0
    : await isOfOfficeProgram(path, workspacePath).catch(() => false);
}

interface Looks {
  readonly seesPictures: boolean;
  readonly calls: readonly QualityCall[];
  /** Of the turns before. */
  readonly earlier: () => readonly QualityCall[];
  readonly workspacePath: string | undefined;
  /** What the turn has sent by mail, and is as it was. */
  readonly mailed: readonly string[];
}

function looksOf({ tools, seesPictures = true, workspacePath, turnsSoFar }: DocumentWork): Looks {
  let earlier: readonly QualityCall[] | undefined;
  return {
    seesPictures,
    calls: qualityCallsOf(tools),
    earlier() {
      earlier ??= qualityCallsOf(
        turnsSoFar?.()
          .slice(0, -1)
          .flatMap((turn) => turn.tools ?? []) ?? [],
      );
      return earlier;
    },
    workspacePath,
    mailed: filesSentIn(tools),
  };
}

const formsOf = (file: string, workspacePath: string | undefined): ReturnType<typeof statesOfFile> =>
  statesOfFile(file, workspacePath).catch(() => ({ same: [], all: [] }));

/**
 * What was looked at of a document, or of the one that it was converted from. The turns before have owed a look at their own
 * documents. Of one that was seen there and then changed, the model knows which pages to look at.
 */
async function renderingOf(
  path: string,
  { calls, earlier, workspacePath }: Looks,
): Promise<Rendering | undefined> {
  const own = bestRendering(path, calls);
  if (own?.visual.ok) return own;
  const { same, all } = await formsOf(path, workspacePath);
  const rendering = bestRendering(path, calls, same);
  const { pageCount, visual } = rendering ?? { pageCount: 0, visual: { ok: false, inspected: 0, total: 0 } };
  const wasThere = () => wasSeen(all, earlier()) || bestRendering(path, earlier())?.visual.inspected;
  const isKnown = visual.ok || wasSeen(same, earlier()) || (visual.inspected > 0 && wasThere());
  return isKnown ? { pageCount, visual: { ...visual, ok: true } } : rendering;
}

/** The file, or what it was converted from or into. */
async function hasGoneOut(file: string, { mailed, workspacePath }: Looks): Promise<boolean> {
  if (mailed.length === 0) return false;
  const [own, ...sent] = await Promise.all([file, ...mailed].map((one) => formsOf(one, workspacePath)));
  return sent.some(({ same }) => same.some((digest) => own?.same.includes(digest)));
}

async function assessArtifact(
  { path, ext }: Artifact,
  structure: ArtifactDeliveryCheck["checks"]["structure"],
  looks: Looks,
): Promise<ArtifactDeliveryCheck> {
  const { calls, seesPictures, workspacePath } = looks;
  const rendering = await (seesPictures ? renderingOf(path, looks) : bestRendering(path, calls));
  const { pageCount = 0, visual = { ok: false, inspected: 0, total: 0 } } = rendering ?? {};
  const recalculated =
    ext !== ".xlsx" || !structure.ok || wasRecalculated(path, calls) || !(await lacksFormulaResults(path));
  const results: [check: DeliveryCheck, passed: boolean][] = [
    ["structure", structure.ok],
    ["render", !seesPictures || rendering !== undefined],
    ["visual_inspection", !seesPictures || rendering === undefined || visual.ok],
    ["formula_recalculation", recalculated],
  ];
  const missing = results.flatMap(([check, passed]) => (passed ? [] : [check]));
  const checks = { structure, rendered: rendering !== undefined, pageCount, visual, recalculated };
  const ok = missing.length === 0;
  // The turn itself may just have put it on the user's list.
  const isPrivate = !ok && workspacePath && isCalledPrivate(workspacePath, path);
  const isMailed = missing.length > 0 && missing.every(isOfPages) && (await hasGoneOut(path, looks));
  return { path, ext, ok, missing, checks, ...(isPrivate && { isPrivate }), ...(isMailed && { isMailed }) };
}

/** Those that the model is to go over once more. */
export const documentsToCheck = ({ artifacts }: DocumentDeliveryAssessment): ArtifactDeliveryCheck[] =>
  artifacts.filter(({ ok, isPrivate, isMailed }) => !ok && !isPrivate && !isMailed);

export const isOfPages = (check: DeliveryCheck): boolean =>
  check === "render" || check === "visual_inspection";

/** Those whose pages the model has yet to look at. Once they have gone out by mail, that can help nobody. */
export async function documentsToLookAt(
  work: DocumentWork,
  canRenderOfficeFiles: () => boolean,
): Promise<string[]> {
  const open = documentsToCheck(await assessDocumentDelivery(work)).filter(({ missing }) =>
    missing.some(isOfPages),
  );
  return lacksOnlyOfficeChecks(open) && !canRenderOfficeFiles() ? [] : open.map(({ path }) => path);
}

/** Without LibreOffice an Office file can be neither rendered nor recalculated, however often the agent tries. */
export const lacksOnlyOfficeChecks = (documents: readonly ArtifactDeliveryCheck[]): boolean =>
  documents.every(({ ext, checks }) => ext !== ".pdf" && checks.structure.ok && !checks.rendered);

export function withDocumentOutputEvidence(
  summary: EvidenceSummary,
  produced: readonly Artifact[],
  delivery: DocumentDeliveryAssessment,
): EvidenceSummary {
  const documentOutputs = documentArtifacts(produced).length;
  if (documentOutputs === 0) return summary;
  const isVerified = delivery.status === "verified";
  const verifications = Math.max(summary.counts.verifications, isVerified ? documentOutputs : 0);
  return {
    ...summary,
    counts: { ...summary.counts, documentOutputs, verifications },
    hasDocumentOutputEvidence: true,
    hasVerificationEvidence: summary.hasVerificationEvidence || isVerified,
  };
}
