/*
 * Prepares the extra turn that goes over documents whose delivery check failed. One half turns the
 * assessment into a numbered prompt with the paths still open. The other rewrites that turn's
 * contract and policy, so that it is treated as document work and not by the wording of the
 * prompt.
 */
import type {
  DeliveryCheck,
  DocumentDeliveryAssessment,
  EvidencePolicy,
  TaskContract,
} from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { answerLanguage, escapeLocalPathText } from "../../engine-text/index.ts";
import { buildExternalFactPolicy } from "../external-facts/policy.ts";
import TEXTS from "./continuation-texts.json" with { type: "json" };
import { documentsToCheck, isOfPages } from "./delivery.ts";

/* A document that was not fully checked gets one more turn, which checks it and does not make it anew. */

/** Null when there is no document left to check. */
export function prepareDocumentDeliveryRecovery({
  documentDelivery,
  userText = "",
}: {
  readonly documentDelivery?: DocumentDeliveryAssessment | null;
  readonly userText?: string;
}): { paths: string[]; content: string } | null {
  const open = documentDelivery ? documentsToCheck(documentDelivery) : [];
  const paths = distinct(open.map(({ path }) => path.trim())).filter(Boolean);
  // Several documents may lack the same check. The repeats do no harm, as the prompt only asks
  // whether any of them concerns pages.
  const missing = open.flatMap((document) => document.missing);
  return paths.length > 0
    ? {
        paths,
        content: buildDocumentDeliveryRecoveryPrompt(
          paths,
          missing,
          documentDelivery?.mailed ?? [],
          userText,
        ),
      }
    : null;
}

/** Asks for pages to be drawn and looked at only where that is missing: the model may not see pictures. */
function buildDocumentDeliveryRecoveryPrompt(
  paths: readonly string[],
  missing: readonly DeliveryCheck[],
  mailed: readonly string[],
  userText: string,
): string {
  const { beforePaths, required, steps } = answerLanguage(userText) === "zh" ? TEXTS.zh : TEXTS.en;
  const listed = paths.map((file) => `- ${escapeLocalPathText(file)}`);
  const sent = mailed.map((file) => escapeLocalPathText(file)).join(", ");
  // The mailed step is filled in through a function because a file name may hold "$&", which a
  // plain replacement string would expand.
  const owed = [
    steps.structure,
    steps.programs,
    ...(missing.some(isOfPages) ? [steps.render, steps.look, steps.defects, steps.gap] : []),
    ...(sent ? [steps.mailed.replace("{files}", () => sent)] : []),
    steps.answer,
  ];
  // Numbers are given after the optional steps are chosen, so they run without gaps: 1 to 3 with
  // neither option, 1 to 8 with both.
  return [...beforePaths, ...listed, required, ...owed.map((step, index) => `${index + 1}. ${step}`)].join(
    "\n",
  );
}

/**
 * The two omitted fields are the ones that a turn keeps from its own policy; all others are
 * overridden.
 */
const DOCUMENT_EVIDENCE: Omit<EvidencePolicy, "allowedSources" | "unsupportedClaimPolicy"> = {
  required: true,
  requiredEvidenceKinds: ["document_output"],
  externalFact: false,
  externalFactReasonCodes: [],
  requireSourceLinks: false,
  allowClarificationWithoutEvidence: false,
  scopeClarificationRequired: false,
  scopeDisclosureRequired: false,
  verificationPlan: null,
  sourceAuthority: "standard",
  entityEvidenceRequired: false,
  finalAnswerRequirements: [],
};

interface TurnIntelligence {
  readonly taskContract: TaskContract;
  readonly turnPolicy: { readonly taskType: string; readonly rigor: string };
}

/** That turn is a document delivery whatever its prompt reads like, which speaks of "current" files and of repairs. */
export function documentDeliveryTurnIntelligence<Intelligence extends TurnIntelligence>(
  intelligence: Intelligence,
  isContinuation: boolean,
): Intelligence {
  if (!isContinuation) return intelligence;
  const { semanticIntent, evidencePolicy, workspaceGroundingPolicy } = intelligence.taskContract;
  // The order of the spreads decides: empty defaults serve only where the contract has no evidence
  // policy, its own values come next, and the document rules win. With this task type and a
  // "modify" intent, requiresDocumentDelivery holds for the turn. Workspace grounding is switched
  // off only where such a policy exists, and none is added.
  const taskContract: TaskContract = {
    ...intelligence.taskContract,
    active: true,
    taskType: "document_work",
    semanticIntent: { ...semanticIntent, operation: "modify", outputMode: "artifact" },
    evidencePolicy: {
      allowedSources: [],
      unsupportedClaimPolicy: "",
      ...evidencePolicy,
      ...DOCUMENT_EVIDENCE,
    },
    externalFactPolicy: buildExternalFactPolicy(),
    ...(workspaceGroundingPolicy && {
      workspaceGroundingPolicy: { ...workspaceGroundingPolicy, required: false },
    }),
  };
  // Copies are returned, so the intelligence passed in stays as it was and its other fields carry
  // over.
  const turnPolicy = { ...intelligence.turnPolicy, taskType: "document_work", rigor: "grounded" };
  return { ...intelligence, taskContract, turnPolicy };
}
