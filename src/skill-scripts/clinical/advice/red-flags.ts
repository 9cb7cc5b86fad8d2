/* What a clinician must not miss. Computed from thresholds and never asked of a model; a caution is never an order. */
import type { EmrCase, LabEntry } from "../record/emr-case.ts";
import { measurementsOf } from "../record/labs.ts";
import { inOrderOfDates, numberIn, timeOf } from "../record/readings.ts";
import LAB_RULES from "./lab-rules.json" with { type: "json" };

export interface RedFlag {
  readonly severity: "critical" | "high";
  readonly label: string;
  /** The value and the threshold that raised it. */
  readonly basis: string;
  readonly caution: string;
}

/** Most severe first. */
type LabRules = (typeof LAB_RULES)[keyof typeof LAB_RULES];

/**
 * Reaching either number is enough: 180/70 raises the flag, and so does 150/110.
 */
const BLOOD_PRESSURE_LIMIT = { systolic: 180, diastolic: 110 };
/**
 * Label of the flag, then what to look for in the name of a diagnosis. One name can match several
 * rules and then raises a flag for each.
 */
const DIAGNOSIS_RULES = Object.entries({ 呼吸衰竭: /呼吸衰竭/, 危重状态: /危象|危重/, 出血: /出血/ });

const isCritical = ({ severity }: RedFlag) => severity === "critical";

/**
 * The keys of the rules file are the lab names by which `measurementsOf` picks the values, so a
 * rule under another name would find nothing.
 */
export function detectRedFlags(emr: EmrCase): RedFlag[] {
  const flags = [
    ...Object.entries(LAB_RULES).flatMap(([name, rules]) => labFlags(measurementsOf(emr, name), rules)),
    ...bloodPressureFlags(emr),
    ...diagnosisFlags(emr),
  ];
  // Two passes of `filter` keep the order of labs, blood pressure and diagnoses within each
  // severity.
  return [...flags.filter(isCritical), ...flags.filter((flag) => !isCritical(flag))];
}

/**
 * The first rule whose limit lies above the value wins, so the rules of a lab have to stand with
 * the lowest limit first. With limits of 20 and 50, a value of 15 would otherwise stop at 50. A
 * value equal to the limit raises nothing, nor does one without a number, because it is replaced
 * by the limit itself.
 */
function judge({ name, value, unit, date }: LabEntry, rules: LabRules): RedFlag[] {
  const rule = rules.find(({ below }) => (numberIn(value) ?? below) < below);
  if (!rule) return [];
  const basis = `${`${name} ${value} ${unit}`.trim()}（${date || "最近"}，<${rule.below}）`;
  return [
    {
      severity: rule.severity === "critical" ? "critical" : "high",
      label: rule.label,
      basis,
      caution: rule.caution,
    },
  ];
}

/** The latest value counts. A critical one without a date may be the latest, so it counts too. */
function labFlags(series: readonly LabEntry[], rules: LabRules): RedFlag[] {
  const latest = inOrderOfDates(series)
    .slice(-1)
    .flatMap((lab) => judge(lab, rules));
  // A critical latest value already says the worst, so the undated ones are not looked at.
  if (latest.some(isCritical)) return latest;
  const undated = series.filter(({ date }) => timeOf(date) === null).flatMap((lab) => judge(lab, rules));
  // At most one undated value is added, the last critical one, and it goes before the flag of the
  // latest value.
  return [...undated.filter(isCritical).slice(-1), ...latest];
}

function bloodPressureFlags({ vitals }: EmrCase): RedFlag[] {
  const { systolic, diastolic } = BLOOD_PRESSURE_LIMIT;
  const [upper, lower] = [numberIn(vitals.bpSys), numberIn(vitals.bpDia)];
  // A missing reading counts as 0 here, so it neither raises the flag nor keeps the other reading
  // from raising it. With only 190 known, the basis below reads "190/?".
  if ((upper ?? 0) < systolic && (lower ?? 0) < diastolic) return [];
  const basis = `血压 ${upper ?? "?"}/${lower ?? "?"}mmHg（≥${systolic}/${diastolic}）`;
  return [{ severity: "high", label: "血压显著升高", basis, caution: "建议复测并评估高血压急症/靶器官损害" }];
}

/**
 * These flags are "high" and never "critical", since a name alone doesn't tell how active the
 * condition is. An empty `icd` adds no brackets to the basis.
 */
function diagnosisFlags({ problems }: EmrCase): RedFlag[] {
  return problems.flatMap(({ name, icd }) =>
    DIAGNOSIS_RULES.filter(([, keywords]) => keywords.test(name)).map(([label]) => ({
      severity: "high",
      label,
      basis: `诊断：${name}${icd && ` (${icd})`}`,
      caution: "建议结合临床评估其活动性与处置",
    })),
  );
}

/** Lines of Markdown; none without a flag. */
export function renderRedFlags(flags: readonly RedFlag[]): string[] {
  const lines = flags.map(
    (flag) => `- ${isCritical(flag) ? "🚩🚩" : "🚩"} **${flag.label}**：${flag.basis}。${flag.caution}`,
  );
  // Without flags not even the heading is given, so the caller can spread the result as it is.
  return lines.length ? ["## 🚩 危急值/红旗（请优先关注）", ...lines] : [];
}
