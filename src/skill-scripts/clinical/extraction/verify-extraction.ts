/* Gives each field a confidence, so that the clinician confirms the uncertain ones only. */
import type { EmrCase, LabEntry } from "../record/emr-case.ts";
import { validateFields } from "./field-checks.ts";

interface Comparison {
  readonly field: string;
  readonly a: string;
  readonly b: string;
}

/**
 * Only the low kinds reach the review queue, and they bring the reason shown there. An error and a
 * conflict weigh the same and differ in that reason.
 */
const CONFIDENCE = {
  error: { level: "low", score: 0.2, reason: "校验未通过" },
  conflict: { level: "low", score: 0.2, reason: "双轨不一致" },
  warning: { level: "low", score: 0.45, reason: "需确认" },
  agreement: { level: "high", score: 0.95, reason: "" },
  unchecked: { level: "medium", score: 0.6, reason: "" },
} as const;

const keyFacts = ({ demographics, encounter }: EmrCase): Record<string, string> => ({
  "demographics.sex": demographics.sex,
  "demographics.age": demographics.age,
  "encounter.admittedAt": encounter.admittedAt,
  "encounter.dischargedAt": encounter.dischargedAt,
});

const codesOf = ({ problems }: EmrCase) => problems.map(({ icd }) => icd).filter(Boolean);
/**
 * A lab without a date gets a question mark, as in `lab:ANA@?`, so two undated readings of one
 * name share a field.
 */
const labField = ({ name, date }: LabEntry) => `lab:${name}@${date || "?"}`;

/** What two independent extractions of one record both say something about. */
function crossCheck(first: EmrCase, second: EmrCase): Comparison[] {
  const secondFacts = keyFacts(second);
  // For a repeated name and date the last value counts. The lookup starts from the first record's
  // labs, so a lab that only the second has is not compared.
  const secondLabs = new Map(second.labs.map((lab) => [labField(lab), lab.value]));
  const presence = (emr: EmrCase, code: string) => (codesOf(emr).includes(code) ? "存在" : "缺失");
  // The union of both sides' codes: presence is never empty, so a code found in one record only
  // passes the filter below and becomes a conflict. A fact or lab value missing on one side is
  // dropped instead.
  const codes = [...new Set([first, second].flatMap(codesOf))];
  return [
    ...Object.entries(keyFacts(first)).map(([field, a]) => ({ field, a, b: secondFacts[field] ?? "" })),
    ...codes.map((code) => ({
      field: `problem:${code}`,
      a: presence(first, code),
      b: presence(second, code),
    })),
    ...first.labs.map((lab) => ({
      field: labField(lab),
      a: lab.value,
      b: secondLabs.get(labField(lab)) ?? "",
    })),
  ].filter(({ a, b }) => a && b);
}

export function verifyExtraction(emr: EmrCase, second?: EmrCase) {
  const issues = validateFields(emr);
  const compared = second ? crossCheck(emr, second) : [];
  const conflicts = compared.filter(({ a, b }) => a !== b);
  const found = {
    agreement: compared.filter(({ a, b }) => a === b),
    conflict: conflicts,
    error: issues.filter(({ severity }) => severity === "error"),
    warning: issues.filter(({ severity }) => severity === "warn"),
  };
  // Lab rows, coded problems and key facts are added even if nothing was found about them, so that
  // they show up as unchecked with 0.6.
  const tracked = new Set([
    ...Object.values(found).flatMap((list) => list.map(({ field }) => field)),
    ...emr.labs.map((_, index) => `labs[${index}]`),
    ...emr.problems.flatMap(({ icd }, index) => (icd ? [`problems[${index}].icd`] : [])),
    ...Object.keys(keyFacts(emr)),
  ]);
  const rated = [...tracked].map((field) => {
    // The order of this list decides: a field with both an agreement and a warning is rated 0.45,
    // not 0.95.
    const gravest = (["error", "conflict", "warning", "agreement"] as const).find((kind) =>
      found[kind].some((finding) => finding.field === field),
    );
    return { field, ...CONFIDENCE[gravest ?? "unchecked"] };
  });
  const at = (wanted: string) => rated.filter(({ level }) => level === wanted);
  const reviewQueue = at("low").map(({ field, reason }) => ({ field, reason }));
  return {
    issues,
    conflicts,
    fieldConfidence: Object.fromEntries(rated.map(({ field, level, score }) => [field, { level, score }])),
    reviewQueue,
    summary: {
      fields: rated.length,
      high: at("high").length,
      medium: at("medium").length,
      low: reviewQueue.length,
      needsReview: reviewQueue.length,
      hasErrors: found.error.length > 0,
    },
  };
}
