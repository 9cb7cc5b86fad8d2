import type { TaskContract } from "../../../shared/records/index.ts";
import { addTaskContractToEngineText } from "../../engine-text/index.ts";
import { TASK_TYPE_SCHEMA_VERSION } from "../classify/index.ts";
import { speaksOfEarlierWork } from "../intent/index.ts";
import { MODEL_DRAFT_SCHEMA } from "./model-draft.ts";
import SENTENCES from "./sentences.json" with { type: "json" };

const MAX_CHECKLIST_LINES = 24;
const MAX_STRATEGY_LINES = 20;

type Texts = readonly string[] | undefined;

const flag = (isSet: boolean | undefined) => (isSet ? "yes" : "no");
const list = (items: Texts, fallback = "none") => items?.join(", ") || fallback;
const bullets = (items: Texts) => (items ?? []).map((item) => `- ${item}`);
const fields = (values: Readonly<Record<string, string | number>>) =>
  Object.entries(values).map(([name, value]) => `${name}: ${value}`);
const fieldLine = (values: Readonly<Record<string, string>>) => fields(values).join("; ");
const section = (title: string, lines: readonly string[]) => ["", `${title}:`, ...lines];

/** Tells the engine an active contract. Every member may be missing, and then stands as its default. */
export function withTaskContractPrefix(engineText: string, contract: TaskContract | null): string {
  if (!contract?.active) return engineText;
  const lines = [
    ...SENTENCES.opening,
    ...header(contract),
    ...section("Platform baseline rules", bullets(contract.platformRules ?? SENTENCES.platformRules)),
    ...negativeConstraints(contract),
    ...evidenceGate(contract),
    ...externalFactGate(contract),
    ...workspaceGates(contract),
    ...intent(contract),
    ...SENTENCES.closingRules,
    ...section("Model task draft", [
      ...fields({ schema_version: TASK_TYPE_SCHEMA_VERSION }),
      SENTENCES.modelDraft,
      JSON.stringify(contract.modelDraft?.schema ?? MODEL_DRAFT_SCHEMA),
    ]),
    ...section("Required operating mode", SENTENCES.operatingMode),
    ...section("Impact checklist", bullets(contract.checklist?.slice(0, MAX_CHECKLIST_LINES))),
    ...section("Verification strategy", bullets(contract.verificationStrategy?.slice(0, MAX_STRATEGY_LINES))),
  ];
  return addTaskContractToEngineText(engineText, lines.join("\n"));
}

function header(contract: TaskContract): string[] {
  const { semanticIntent: semantic } = contract;
  return fields({
    task_kind: contract.kind,
    task_type: contract.taskType,
    categories: list(contract.categories, "general"),
    semantic_domain: semantic?.domain ?? "unknown",
    semantic_operation: semantic?.operation ?? "unknown",
    semantic_sources: list(semantic?.sourceKinds),
    expected_output: semantic?.outputMode ?? "unknown",
    workspace_profile: contract.workspaceProfile ?? "unknown",
    workspace_signals: list(contract.workspaceSignals),
    registry_version: contract.registryVersion ?? "local-default",
  });
}

function negativeConstraints({ negativeConstraints = [], blockedIntents = [] }: TaskContract): string[] {
  const rules = negativeConstraints.map(({ intent, rule }) => `${intent}: ${rule}`);
  return section("User negative constraints and blocked intents", [
    ...bullets(rules.length ? rules : ["none"]),
    ...(blockedIntents.length ? ["", `Blocked intents: ${list(blockedIntents)}`] : []),
  ]);
}

function evidenceGate({ evidencePolicy: policy }: TaskContract): string[] {
  const requirements = bullets(policy?.finalAnswerRequirements);
  return section("Evidence gate", [
    ...fields({
      required: flag(policy?.required),
      allowed_sources: list(policy?.allowedSources),
      required_evidence_kinds: list(policy?.requiredEvidenceKinds),
    }),
    policy?.unsupportedClaimPolicy ?? "",
    ...(requirements.length ? ["Final answer requirements:", ...requirements] : []),
  ]);
}

function externalFactGate({ externalFactPolicy: policy }: TaskContract): string[] {
  if (!policy?.required) return [];
  const { verificationPlan: plan } = policy;
  return section("External fact gate", [
    ...fields({
      reason_codes: list(policy.reasonCodes, "external_fact"),
      requires_freshness: flag(policy.requiresFreshness),
    }),
    fieldLine({
      requires_source_links: flag(policy.requiresSourceLinks),
      research_prohibited_by_user: flag(policy.researchProhibited),
    }),
    fieldLine({
      scope_clarification_recommended: flag(policy.scopeClarificationRecommended),
      scope_clarification_required: flag(policy.scopeClarificationRequired),
      scope_disclosure_required: flag(policy.scopeDisclosureRequired),
      source_authority: policy.sourceAuthority,
      authority_url_policy: plan.authorityUrlPolicy,
    }),
    fieldLine({ claim_profiles: list(plan.profileIds), claim_kinds: list(plan.claimKinds) }),
    fieldLine({
      required_scope_dimensions: list(plan.requiredScopeDimensions),
      resolved_scope_dimensions: list(plan.resolvedScopeDimensions),
      scope_resolution_mode: plan.scopeResolutionMode,
    }),
    policy.policy,
    ...bullets(policy.finalAnswerRequirements),
  ]);
}

function workspaceGates({
  sourceCoveragePolicy: coverage,
  workspaceGroundingPolicy: grounding,
}: TaskContract): string[] {
  return [
    ...section("Source coverage gate", [
      ...fields({ required: flag(coverage?.required), explicit_user_terms: list(coverage?.explicitTerms) }),
      coverage?.policy ?? "",
    ]),
    ...section("Workspace grounding gate", [
      ...fields({
        required: flag(grounding?.required),
        mode: grounding?.mode ?? "reuse_existing_workspace",
        allow_new_top_level: flag(grounding?.allowNewTopLevel),
        required_evidence: list(grounding?.requiredEvidence),
      }),
      grounding?.policy ?? "",
    ]),
  ];
}

function intent({ intentContract = null }: TaskContract): string[] {
  const { relation, currentInstruction } = intentContract ?? { relation: "new", currentInstruction: "" };
  // Told to leave earlier work alone, the model would put "add a search field" into a new project.
  const isNewTask = relation === "new" && !speaksOfEarlierWork(currentInstruction);
  return [
    ...section("Host-resolved intent contract", [SENTENCES.intentBaseline, JSON.stringify(intentContract)]),
    ...(isNewTask ? section("New-task isolation boundary", SENTENCES.newTask) : []),
  ];
}
