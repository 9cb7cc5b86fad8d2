/*
 * Rebuilds a contract field by field from a value of unknown shape. Text is cut to a length, lists
 * are bounded, and relation and risk must match a known value; what doesn't hold gets a default.
 * Because the answer is built anew, unknown keys don't survive, and callers may spread loose
 * records over one another before they call.
 */
import {
  INTENT_ITEM_CHARS,
  INTENT_LIST_LIMITS,
  INTENT_OBJECTIVE_CHARS,
  type IntentContract,
  RISK_LEVELS,
  TASK_RELATIONS,
} from "../../../shared/records/index.ts";
import { cleanText, fieldsOf } from "../../../shared/values/index.ts";
import { sha256Hex } from "../../base/index.ts";
import { boundedLines } from "../bounded-text.ts";

const ID_CHARS = 120;
const NAME_CHARS = 80;

/**
 * The same text gives the same id, so a contract stored without one gets an equal id at each
 * reading.
 */
const contractIdOf = (text: string) => `intent_${sha256Hex(text).slice(0, 16)}`;

/** Makes a bounded contract of anything that was stored or proposed. Null for what names neither objective nor type. */
export function normalizeIntentContract(value: unknown): IntentContract | null {
  const given = fieldsOf(value);
  const objective = cleanText(given.objective, INTENT_OBJECTIVE_CHARS);
  const taskType = cleanText(given.taskType, NAME_CHARS) || "general";
  // The default type is already filled in here, so a missing type and an explicit "general" count
  // alike: either one needs an objective.
  if (!objective && taskType === "general") return null;

  const list = (name: keyof typeof INTENT_LIST_LIMITS) =>
    boundedLines(given[name], INTENT_LIST_LIMITS[name], INTENT_ITEM_CHARS);
  // Taken out first because clarificationPolicy.required follows from the bounded list, not from
  // what was given.
  const criticalUnknowns = list("criticalUnknowns");
  // Numeric strings count: "3" gives 3, while 0, 2.5 and a missing value (NaN) fall back to 1
  // below.
  const revision = Number(given.revision);
  const provenance = fieldsOf(given.provenance);
  return {
    schemaVersion: 1,
    contractId: cleanText(given.contractId, ID_CHARS) || contractIdOf(objective || taskType),
    revision: Number.isInteger(revision) && revision > 0 ? revision : 1,
    relation: TASK_RELATIONS.find((relation) => relation === given.relation) ?? "new",
    taskType,
    categories: list("categories"),
    objective,
    currentInstruction: cleanText(given.currentInstruction, INTENT_OBJECTIVE_CHARS) || objective,
    deliverables: list("deliverables"),
    successCriteria: list("successCriteria"),
    constraints: list("constraints"),
    assumptions: list("assumptions"),
    criticalUnknowns,
    neededCapabilities: list("neededCapabilities"),
    amendments: list("amendments"),
    riskLevel: RISK_LEVELS.find((level) => level === given.riskLevel) ?? "low",
    clarificationPolicy: { mode: "critical_only", required: criticalUnknowns.length > 0 },
    provenance: {
      mode: cleanText(provenance.mode, NAME_CHARS) || "local_fallback",
      inherited: provenance.inherited === true,
      previousContractId: cleanText(provenance.previousContractId, ID_CHARS),
    },
  };
}
