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

function referenceOf(name: string) {
  const wanted = name.trim().toLowerCase();
  return LAB_REFERENCE.find((row) => row.name === wanted || row.aliases.includes(wanted));
}

/** The unit is known not to be the one that all bounds and thresholds assume. Nothing is converted. */
export function hasOtherUnit({ name, value, unit }: LabEntry): boolean {
  const afterNumber = /[\d.,]+([^(（]*)/.exec(value)?.[1] ?? "";
  const written = (unit || afterNumber).normalize("NFKC").toLowerCase().replace(/\s/g, "");
  return OTHER_UNITS.test(written) || (written.includes("mol") && Boolean(referenceOf(name)));
}

/** Null for a value that cannot be held against a bound. */
export const comparableValue = (lab: LabEntry) => (hasOtherUnit(lab) ? null : numberIn(lab.value));

function annotate(lab: LabEntry, sex: string): AnnotatedLab {
  const row = referenceOf(lab.name);
  if (!row || hasOtherUnit(lab)) return { ...lab, name: row?.name ?? lab.name, flag: "unknown" };
  const { low, high } = (/^[男m]/i.test(sex) && row.male) || row;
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
