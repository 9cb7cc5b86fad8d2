/*
 * Joins the facts read from one message with the contract of the task it goes on with, if there is
 * one. The merged record is handed unchecked to normalizeIntentContract, which bounds it or
 * answers null when it names neither an objective nor a type. So the merge itself enforces no
 * limits.
 */
import type { IntentContract, NegativeConstraint, TaskRelation } from "../../../shared/records/index.ts";
import { taskTypeDefinition } from "../classify/index.ts";
import { normalizeIntentContract } from "./normalize.ts";

interface IntentFacts {
  readonly text: string;
  readonly relation: TaskRelation;
  readonly taskType: string;
  readonly categories: readonly string[];
  readonly verificationStrategy: readonly string[];
  readonly negativeConstraints: readonly NegativeConstraint[];
  /** The contract of the task that the message goes on with. */
  readonly inherited: IntentContract | null;
}

/** What the host takes the user to want, before the model has said anything. */
export function buildIntentContract(facts: IntentFacts): IntentContract | null {
  const { text, relation, taskType, categories, inherited } = facts;
  const { deliverables, riskLevel } = taskTypeDefinition(taskType);
  // The inherited branch spreads this first and doesn't override relation, taskType,
  // currentInstruction or riskLevel. Those four therefore come from this turn even in a task that
  // goes on.
  const own = {
    relation,
    taskType,
    categories,
    objective: text,
    currentInstruction: text,
    deliverables,
    successCriteria: facts.verificationStrategy,
    constraints: facts.negativeConstraints.map(({ rule }) => rule),
    neededCapabilities: categories,
    riskLevel,
  };
  // With no contractId or revision given, the normalizer derives the id from the objective and
  // starts at revision 1. An inherited contract keeps its id instead, and its revision 3 becomes
  // 4.
  if (!inherited) return normalizeIntentContract(own);
  // This turn's items stand first, so a full list loses its oldest.
  return normalizeIntentContract({
    ...own,
    contractId: inherited.contractId,
    revision: inherited.revision + 1,
    categories: [...categories, ...inherited.categories],
    objective: inherited.objective || text,
    deliverables: [...deliverables, ...inherited.deliverables],
    successCriteria: [...own.successCriteria, ...inherited.successCriteria],
    constraints: [...own.constraints, ...inherited.constraints],
    assumptions: inherited.assumptions,
    neededCapabilities: [...categories, ...inherited.neededCapabilities],
    amendments: relation === "continue" ? inherited.amendments : [...inherited.amendments, text],
    provenance: {
      mode: "inherited_local_fallback",
      inherited: true,
      previousContractId: inherited.contractId,
    },
  });
}
