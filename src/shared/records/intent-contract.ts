/** The tool through which the model sharpens the intent contract of its turn. */
export const INTENT_COMMIT_TOOL = "tovix_intent_contract_commit";

/** From the weakest to the strongest. */
export const RISK_LEVELS = ["low", "medium", "high"] as const;
export const TASK_RELATIONS = ["new", "continue", "refine", "correct", "cancel"] as const;

export const INTENT_OBJECTIVE_CHARS = 1000;
export const INTENT_ITEM_CHARS = 500;
/** How many items each list of an intent contract holds at most. */
export const INTENT_LIST_LIMITS = {
  categories: 12,
  deliverables: 12,
  successCriteria: 20,
  constraints: 20,
  assumptions: 12,
  criticalUnknowns: 10,
  neededCapabilities: 16,
  amendments: 12,
} as const;

export type RiskLevel = (typeof RISK_LEVELS)[number];
/** How a message stands to the task before it. */
export type TaskRelation = (typeof TASK_RELATIONS)[number];

/**
 * What the user wants from the current task. The model may add to it, so no check of a permission may rest on it.
 * The id stays while the user continues, refines or corrects the task; the revision counts those turns.
 */
export type IntentContract = {
  readonly schemaVersion: 1;
  readonly contractId: string;
  readonly revision: number;
  readonly relation: TaskRelation;
  readonly taskType: string;
  readonly categories: readonly string[];
  readonly objective: string;
  readonly currentInstruction: string;
  readonly deliverables: readonly string[];
  readonly successCriteria: readonly string[];
  readonly constraints: readonly string[];
  readonly assumptions: readonly string[];
  readonly criticalUnknowns: readonly string[];
  readonly neededCapabilities: readonly string[];
  /** The instructions that refined or corrected the task. */
  readonly amendments: readonly string[];
  readonly riskLevel: RiskLevel;
  readonly clarificationPolicy: { readonly mode: "critical_only"; readonly required: boolean };
  readonly provenance: {
    readonly mode: string;
    readonly inherited: boolean;
    readonly previousContractId: string;
  };
};
