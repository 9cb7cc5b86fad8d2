import { type IntentContract, RISK_LEVELS } from "../../../shared/records/index.ts";
import {
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  parseJson,
  recordsOf,
} from "../../../shared/values/index.ts";
import { toolResultText } from "../../evidence/index.ts";
import { normalizeIntentContract } from "./normalize.ts";

const ADDITIVE_LISTS = [
  "deliverables",
  "successCriteria",
  "constraints",
  "criticalUnknowns",
  "neededCapabilities",
  "amendments",
] as const;

const readRecord = (value: unknown): LooseRecord =>
  fieldsOf(typeof value === "string" ? parseJson(value) : value);

/** The commit tool's answer arrives as a record or its JSON text: bare, wrapped, or as `content` or its items. */
function answersIn(toolResult: unknown): LooseRecord[] {
  const result = readRecord(toolResult);
  return [
    result,
    fieldsOf(result.result),
    readRecord(toolResultText(toolResult)),
    ...recordsOf(result.content).map(({ text }) => readRecord(text)),
  ];
}

export function modelVerificationPlanFromToolResult(toolResult: unknown): LooseRecord | undefined {
  return answersIn(toolResult)
    .flatMap((answer) => [answer.verificationPlan, fieldsOf(answer.intentContract).verificationPlan])
    .find(isPlainRecord);
}

/**
 * The baseline with what the model committed, or null when that is nothing. The model words objective and
 * assumptions; it can remove no constraint or criterion, lower no risk and change nothing of the task's identity.
 */
export function resolveModelIntentContractUpdate(
  baseline: IntentContract,
  toolResult: unknown,
): IntentContract | null {
  const proposed = answersIn(toolResult).map(({ intentContract }) => intentContract);
  const candidate = normalizeIntentContract(proposed.find(isPlainRecord));
  if (!candidate?.objective) return null;
  return normalizeIntentContract({
    ...baseline,
    ...Object.fromEntries(ADDITIVE_LISTS.map((name) => [name, [...baseline[name], ...candidate[name]]])),
    objective: candidate.objective,
    assumptions: candidate.assumptions,
    riskLevel: RISK_LEVELS.findLast((level) => level === baseline.riskLevel || level === candidate.riskLevel),
    provenance: { ...baseline.provenance, mode: "model_refined" },
  });
}
