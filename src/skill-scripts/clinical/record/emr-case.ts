import { fieldsOf, isPlainRecord, type LooseRecord } from "../../../shared/values/index.ts";

export const SCHEMA_VERSION = 1;

type Texts<Name extends string> = Readonly<Record<Name, string>>;

export type Problem = Texts<"name" | "icd" | "rank">;
export type LabEntry = Texts<"name" | "value" | "unit" | "date" | "refLow" | "refHigh">;

/**
 * One hospital stay, as the rules, the search and the card read it. A model wrote the stored record, so each value is
 * taken as the text that it shows, and is empty when absent. What is not named here is stored, but never printed.
 */
export interface EmrCase {
  readonly caseId: string;
  /** Links the stays of one patient. */
  readonly patientKey: string;
  readonly encounter: Texts<"department" | "admittedAt" | "dischargedAt" | "lengthOfStayDays">;
  readonly demographics: Texts<"sex" | "age">;
  readonly problems: readonly Problem[];
  readonly labs: readonly LabEntry[];
  readonly vitals: Texts<"bpSys" | "bpDia">;
  readonly imaging: readonly Texts<"finding" | "modality">[];
  readonly history: Readonly<Record<"past" | "medications" | "allergies", readonly string[]>>;
  readonly specialty: { readonly findings: readonly string[] };
  readonly narrative: Texts<"chiefComplaint" | "presentIllness">;
}

/** A record where a text was asked for, such as a drug with its dose, shows all its values. */
function shown(value: unknown): string {
  if (typeof value !== "object" || value === null) return String(value ?? "").trim();
  return Object.values(value).map(shown).filter(Boolean).join(" ");
}

/** One value where a list was asked for is its only item. */
const itemsOf = (value: unknown): unknown[] => [value].flat().filter((item) => shown(item));

/** A text where a record was asked for is the first of its members. */
function textsOf<Name extends string>(value: unknown, first: Name, ...others: Name[]): Texts<Name> {
  const fields = isPlainRecord(value) ? value : { [first]: value };
  return Object.fromEntries([first, ...others].map((name) => [name, shown(fields[name])])) as Texts<Name>;
}

export function readCase(record: LooseRecord): EmrCase {
  const { past, medications, allergies } = fieldsOf(record.history);
  const lines = (value: unknown) => itemsOf(value).map(shown);
  return {
    ...textsOf(record, "caseId", "patientKey"),
    encounter: textsOf(record.encounter, "department", "admittedAt", "dischargedAt", "lengthOfStayDays"),
    demographics: textsOf(fieldsOf(record.demographics), "sex", "age"),
    problems: itemsOf(record.problems).map((problem) => textsOf(problem, "name", "icd", "rank")),
    labs: itemsOf(record.labs).map((lab) =>
      textsOf(lab, "name", "value", "unit", "date", "refLow", "refHigh"),
    ),
    vitals: textsOf(fieldsOf(record.vitals), "bpSys", "bpDia"),
    imaging: itemsOf(record.imaging).map((study) => textsOf(study, "finding", "modality")),
    history: { past: lines(past), medications: lines(medications), allergies: lines(allergies) },
    specialty: { findings: lines(fieldsOf(record.specialty).findings) },
    narrative: textsOf(record.narrative, "chiefComplaint", "presentIllness"),
  };
}

export function caseSummary({ caseId, patientKey, demographics: { age, sex }, problems }: EmrCase): string {
  const diagnoses = problems.map(({ name, icd }) => `${name}${icd && `(${icd})`}`).join("、");
  return `${caseId || patientKey || "病例"}：${age && `${age}岁`}${sex}，问题：${diagnoses || "—"}`;
}
