import type { SourceCoveragePolicy, WorkspaceGroundingPolicy } from "../../../shared/records/index.ts";
import {
  extractExplicitUserTerms,
  REQUEST_WORDS,
  SOFTWARE_CATEGORIES,
  type TaskClassification,
  type TaskIntelligenceRegistry,
  taskTypeDefinition,
  uniqueStrings,
} from "../classify/index.ts";
import SENTENCES from "./sentences.json" with { type: "json" };
import type { WorkspaceDetection } from "./workspace-detection.ts";

const WORKSPACE_OPERATION_CATEGORIES = [
  ...SOFTWARE_CATEGORIES.filter((id) => id !== "release"),
  "document",
  "media",
];
const GROUNDING_EVIDENCE = [
  "workspace_tree_or_manifest",
  "existing_entrypoint_or_target_directory",
  "similar_implementation_or_call_site",
];

/** Research that has nothing to do with the workspace. */
export function isPureExternalFactClassification({
  externalFactIntent,
  categories,
}: TaskClassification): boolean {
  const touchesWorkspace = categories.some((id) => WORKSPACE_OPERATION_CATEGORIES.includes(id));
  return externalFactIntent.active && !externalFactIntent.operationalRequest && !touchesWorkspace;
}

const worksInWorkspace = (task: TaskClassification) => task.active && !isPureExternalFactClassification(task);

export function buildImpactChecklist(
  task: TaskClassification,
  { hints }: WorkspaceDetection,
  { checklists }: TaskIntelligenceRegistry,
): string[] {
  return uniqueStrings(
    isPureExternalFactClassification(task) ? [] : checklists.base,
    ...task.categories.map((id) => checklists.byCategory.get(id)),
    hints.length ? [`Workspace impact hints: ${hints.join("; ")}.`] : [],
  );
}

export function buildVerificationStrategy(taskType: string, registry: TaskIntelligenceRegistry): string[] {
  return uniqueStrings(
    taskTypeDefinition(taskType).verification,
    registry.verificationStrategies.get(taskType),
  );
}

export function buildSourceCoveragePolicy(text: string, task: TaskClassification): SourceCoveragePolicy {
  const explicitTerms = extractExplicitUserTerms(text);
  const hasTerms = explicitTerms.length > 0;
  const required = worksInWorkspace(task) && (hasTerms || task.taskType === "architecture_audit");
  const scope = hasTerms ? "terms" : "architecture";
  return { required, explicitTerms, policy: SENTENCES.sourceCoverage[required ? scope : "none"] };
}

export function buildWorkspaceGroundingPolicy(
  text: string,
  task: TaskClassification,
  workspaceProfile: string,
): WorkspaceGroundingPolicy {
  const required = worksInWorkspace(task) && task.categories.some((id) => SOFTWARE_CATEGORIES.includes(id));
  const allowNewTopLevel = REQUEST_WORDS.greenfield.occursIn(text);
  const mode = allowNewTopLevel ? "greenfield_allowed" : "reuse_existing_workspace";
  return {
    required,
    mode,
    allowNewTopLevel,
    workspaceProfile,
    requiredEvidence: required ? GROUNDING_EVIDENCE : [],
    policy: SENTENCES.workspaceGrounding[required ? mode : "none"],
  };
}
