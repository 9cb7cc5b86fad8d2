/*
 * Holds the schema in which the model drafts a task, and builds the same draft from the host's own
 * intent contract. Both carry the same schema version and cover the same fields, which the shared
 * draft type enforces at compile time.
 */
import {
  type IntentContract,
  type ModelTaskDraft,
  type SemanticIntent,
  TASK_RELATIONS,
} from "../../../shared/records/index.ts";
import { TASK_TYPE_SCHEMA_VERSION, TASK_TYPES } from "../classify/index.ts";

const TEXT = { type: "string" };
const TEXTS = { type: "array", items: TEXT };

/**
 * The satisfies clause rejects a missing or surplus key, so a field added to the draft type does
 * not compile until it is described here.
 */
const PROPERTIES = {
  taskType: { enum: [...TASK_TYPES.keys()] },
  operation: {
    enum: [
      "unknown",
      "extract",
      "understand",
      "create",
      "modify",
      "convert",
      "implement",
      "debug",
      "refactor",
      "optimize",
      "inspect",
    ],
  },
  sourceKinds: TEXTS,
  outputMode: { enum: ["answer", "artifact", "workspace_change", "unknown"] },
  relation: { enum: TASK_RELATIONS },
  objective: TEXT,
  currentInstruction: TEXT,
  deliverables: TEXTS,
  successCriteria: TEXTS,
  impactSurface: TEXTS,
  assumptions: TEXTS,
  criticalUnknowns: TEXTS,
  neededCapabilities: TEXTS,
  risks: TEXTS,
  verificationPlan: TEXTS,
} satisfies Record<Exclude<keyof ModelTaskDraft, "schemaVersion">, object>;

/**
 * Required fields are derived by leaving these out: 15 properties less 5 gives 10. A new property
 * is therefore required unless it is also named here.
 */
const OPTIONAL = ["currentInstruction", "assumptions", "criticalUnknowns", "neededCapabilities", "risks"];

/** The form in which the model is asked to draft the task for itself. */
export const MODEL_DRAFT_SCHEMA = {
  schemaVersion: TASK_TYPE_SCHEMA_VERSION,
  type: "object",
  required: Object.keys(PROPERTIES).filter((name) => !OPTIONAL.includes(name)),
  properties: PROPERTIES,
};

/** The same draft as the host would write it. */
export function localFallbackDraft(
  intent: IntentContract,
  semantic: SemanticIntent | null,
  plan: Pick<ModelTaskDraft, "impactSurface" | "verificationPlan">,
): ModelTaskDraft {
  // Without a semantic intent, the operation and output mode become "unknown", which both enums
  // allow. The plan supplies the two fields that the intent does not.
  return {
    schemaVersion: TASK_TYPE_SCHEMA_VERSION,
    taskType: intent.taskType,
    operation: semantic?.operation ?? "unknown",
    sourceKinds: semantic?.sourceKinds ?? [],
    outputMode: semantic?.outputMode ?? "unknown",
    relation: intent.relation,
    objective: intent.objective,
    currentInstruction: intent.currentInstruction,
    deliverables: intent.deliverables,
    successCriteria: intent.successCriteria,
    assumptions: intent.assumptions,
    criticalUnknowns: intent.criticalUnknowns,
    neededCapabilities: intent.neededCapabilities,
    risks: [],
    ...plan,
  };
}
