/* Whether a lab value is low or high is computed from a table, never taken from a model. */
import type { EmrCase, LabEntry } from "./emr-case.ts";
import LAB_REFERENCE from "./lab-reference.json" with { type: "json" };
import { numberIn } from "./readings.ts";

/** A lab is never called normal for want of a reference. */
export type LabFlag = "low" | "high" | "normal" | "unknown";

export interface AnnotatedLab extends LabEntry {
  readonly flag: LabFlag;
}

/** Shares, amounts per decilitre and plain counts per microlitre. 10^3/µL is none of them: it equals 10^9/L. */
const OTHER_UNITS = /%|\/dl|^(?:个|万|cells?)?\/(?:[μu]l|mm\^?3)|10[\^*e]?[46]\//;

/** Of one cell or a share of them, so never the count or concentration that a rule judges. */
const UNITS_OF_OTHER_LABS = /^(?:%|fl|pg)$/i;

interface LabReference {
  readonly name: string;
  readonly aliases: readonly string[];
  readonly unit: string;
  readonly low?: number;
  readonly high?: number;
  readonly male?: { readonly low: number; readonly high: number };
}

const REFERENCES: readonly LabReference[] = LAB_REFERENCE;

/** Its words in the order written, such as "血小板" and "plt" of "★血小板(PLT)". A percent sign makes another lab. */
const wordsOf = (name: string): readonly string[] =>
  name
    .normalize("NFKC")
    .toLowerCase()
    .match(/\p{Script=Han}+|[a-z\d%]+/gu) ?? [];

/** A lab report prints the name with its marks and abbreviation. Each word has to name the same lab. */
const referenceOf = (name: string) =>
  REFERENCES.find((row) => {
    const words = wordsOf(name);
    return words.length > 0 && words.every((word) => row.name === word || row.aliases.includes(word));
  });

export const canonicalName = (name: string): string => referenceOf(name)?.name ?? name;

/** The lab that an entry may be, though its name says something more that no rule knows. */
export function possibleLab({ name, unit }: LabEntry): string | null {
  if (referenceOf(name) || UNITS_OF_OTHER_LABS.test(unit.trim())) return null;
  const words = wordsOf(name);
  const row = REFERENCES.find(
    (known) => words.join("").includes(known.name) || known.aliases.some((alias) => words.includes(alias)),
  );
  return row?.name ?? null;
}

/** The unit is known not to be the one that all bounds and thresholds assume. Nothing is converted. */
export function hasOtherUnit({ name, value, unit }: LabEntry): boolean {
  const afterNumber = /[\d.,]+([^(（]*)/.exec(value)?.[1] ?? "";
  const written = (unit || afterNumber).normalize("NFKC").toLowerCase().replace(/\s/g, "");
  return (
    OTHER_UNITS.test(written) ||
    (written.includes("mol") && referenceOf(name)?.unit.includes("mol") === false)
  );
}

/** Null for a value that cannot be held against a bound. */
export const comparableValue = (lab: LabEntry) => (hasOtherUnit(lab) ? null : numberIn(lab.value));

function annotate(lab: LabEntry, sex: string): AnnotatedLab {
  const row = referenceOf(lab.name);
  if (!row || hasOtherUnit(lab)) return { ...lab, name: row?.name ?? lab.name, flag: "unknown" };
  const { low, high } = (/^[男m]/i.test(sex) && row.male) || row;
  if (low === undefined || high === undefined) return { ...lab, name: row.name, flag: "unknown" };
  const value = numberIn(lab.value);
  const flag = value === null ? "unknown" : value < low ? "low" : value > high ? "high" : "normal";
  return { ...lab, name: row.name, refLow: String(low), refHigh: String(high), flag };
}

/** Under their canonical names, with the bounds that gave each flag. */
export const annotateLabs = ({ labs, demographics }: EmrCase) =>
  labs.map((lab) => annotate(lab, demographics.sex));

/** The entries of one lab that have a value to judge, so that "not done" or a share never hides a count. */
export const measurementsOf = (emr: EmrCase, name: string) =>
  annotateLabs(emr).filter((lab) => lab.name === name && comparableValue(lab) !== null);
