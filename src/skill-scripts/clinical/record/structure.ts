/*
 * Checks a loose case record in two stages. A shape that is too far off throws at once, while
 * milder faults are collected and returned together in one Validation.
 */
import { fieldsOf, type LooseRecord } from "../../../shared/values/index.ts";
import { SCHEMA_VERSION } from "./emr-case.ts";

const PHI_KEYS = ["name", "idNumber", "phone", "address", "patientName"];

export interface Validation {
  readonly ok: boolean;
  readonly errors: readonly string[];
}

/** Throws for a record that is too far from a case to be stored. */
function requireCaseShape({ demographics, problems, labs, history }: LooseRecord): void {
  // A missing or null value passes this check.
  if (typeof (demographics ?? {}) !== "object") throw new TypeError("demographics must be an object");
  const { past, medications, allergies } = fieldsOf(history);
  for (const [name, list] of Object.entries({ problems, labs, past, medications, allergies }))
    if (list && !Array.isArray(list)) throw new TypeError(`${name} must be an array`);
}

export function validateCase(record: LooseRecord): Validation {
  requireCaseShape(record);
  // Each check yields its message or false, and the filter keeps the messages. A missing
  // `problems` or `labs` passes requireCaseShape and is reported only here. A top-level PHI key
  // counts by its presence, even when its value is empty.
  const errors = [
    record.schemaVersion !== SCHEMA_VERSION && `schemaVersion must be ${SCHEMA_VERSION}`,
    ...PHI_KEYS.flatMap((key) => [
      key in fieldsOf(record.demographics) && `demographics must not carry PHI field: ${key}`,
      key in record && `case must not carry top-level PHI field: ${key}`,
    ]),
    ...["problems", "labs"].map((key) => !Array.isArray(record[key]) && `${key} must be an array`),
  ].filter((error) => error !== false);
  return { ok: !errors.length, errors };
}
