/*
 * Derives checklist, verification, source coverage and workspace grounding from a classified task.
 * Most of it hangs on whether the task concerns software, which pure outside research never does,
 * and on whether the workspace shows any signals.
 */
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
import type { WorkspaceDetection } from "./workspace-detection.ts";

/**
 * A release question can be pure research, so that category does not tie a task to the workspace
 * here. It still counts as software elsewhere.
 */
const WORKSPACE_OPERATION_CATEGORIES = [
  ...SOFTWARE_CATEGORIES.filter((id) => id !== "release"),
  "document",
  "media",
];

/** Research that has nothing to do with the workspace. */
export function isPureExternalFactClassification({
  externalFactIntent,
  categories,
}: TaskClassification): boolean {
  const touchesWorkspace = categories.some((id) => WORKSPACE_OPERATION_CATEGORIES.includes(id));
  // One workspace category or an operational request is enough to make research impure.
  return externalFactIntent.active && !externalFactIntent.operationalRequest && !touchesWorkspace;
}

/** The words of any other request are no names of something in the workspace. */
const concernsSoftware = (task: TaskClassification) =>
  task.active &&
  !isPureExternalFactClassification(task) &&
  task.categories.some((id) => SOFTWARE_CATEGORIES.includes(id));

export function buildImpactChecklist(
  task: TaskClassification,
  { signals }: WorkspaceDetection,
  { checklists }: TaskIntelligenceRegistry,
): string[] {
  // The base list needs both a software task and a project in the folder, while the category lists
  // apply without either.
  return uniqueStrings(
    concernsSoftware(task) && signals.length > 0 ? checklists.base : [],
    ...task.categories.map((id) => checklists.byCategory.get(id)),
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
  // An architecture audit must cover its sources even when the user named no terms.
  const required = concernsSoftware(task) && (hasTerms || task.taskType === "architecture_audit");
  return { required, explicitTerms };
}

export function buildWorkspaceGroundingPolicy(
  text: string,
  task: TaskClassification,
  { type: workspaceProfile, signals }: WorkspaceDetection,
): WorkspaceGroundingPolicy {
  // A folder of documents has no structure that new parts could miss.
  const required = concernsSoftware(task) && signals.length > 0;
  // Read from the words alone, so it can be true while grounding is not required.
  const allowNewTopLevel = REQUEST_WORDS.greenfield.occursIn(text);
  const mode = allowNewTopLevel ? "greenfield_allowed" : "reuse_existing_workspace";
  return { required, mode, allowNewTopLevel, workspaceProfile };
}
