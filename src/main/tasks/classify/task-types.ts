import TABLE from "./task-types.json" with { type: "json" };

export const TASK_TYPE_SCHEMA_VERSION = 5;

export type TaskType = keyof typeof TABLE;

interface TaskTypeDefinition {
  readonly label: string;
  /** The registry's categories that lead to this type. */
  readonly categories: readonly string[];
  readonly active: boolean;
  readonly verification: readonly string[];
  readonly deliverables: readonly string[];
  readonly riskLevel: string;
  /** What counts as evidence, beyond what counts for every type. */
  readonly evidenceSources: readonly string[];
  readonly requiredEvidenceKinds: readonly string[];
}

const TASK_TYPES: ReadonlyMap<string, TaskTypeDefinition> = new Map(Object.entries(TABLE));

/** Of several types that a request's categories lead to, the first wins. */
const TASK_TYPE_PRIORITY: readonly TaskType[] = [
  "external_fact",
  "release_deploy",
  "runtime_protocol",
  "architecture_audit",
  "agent_quality",
  "server_change",
  "ui_change",
  "configuration_change",
  "code_change",
  "content_extraction",
  "document_work",
  "media_generation",
  "bug_investigation",
];

export const taskTypeDefinition = (id: string): TaskTypeDefinition => TASK_TYPES.get(id) ?? TABLE.general;

export function canonicalTaskTypeFromCategories(categories: readonly string[]): TaskType {
  const isNamed = (id: TaskType) => taskTypeDefinition(id).categories.some((own) => categories.includes(own));
  return TASK_TYPE_PRIORITY.find(isNamed) ?? "general";
}
