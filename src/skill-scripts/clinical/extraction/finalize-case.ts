/*
 * Turns a raw extraction into the record to store, together with its checks, its audit and its
 * card. De-identification comes first, and reading, verification and the card then work from the
 * scrubbed record. Errors make `ok` false, while a field that merely needs confirming sets
 * `needsReview`.
 */
import type { LooseRecord } from "../../../shared/values/index.ts";
import { deidentifyCase } from "../privacy/deidentify.ts";
import { withoutBareNames } from "../privacy/personal-values.ts";
import { renderCaseMarkdown } from "../record/case-card.ts";
import { readCase, SCHEMA_VERSION } from "../record/emr-case.ts";
import { validateCase } from "../record/structure.ts";
import { verifyExtraction } from "./verify-extraction.ts";

/** Every raw case passes here before it is stored or shown, and nothing of it is in the result that was not scrubbed. */
export function finalizeCase(raw: LooseRecord, { salt, second }: { salt: string; second?: LooseRecord }) {
  const { deidentified, audit } = deidentifyCase(raw, salt);
  const versioned = { ...deidentified, schemaVersion: deidentified.schemaVersion ?? SCHEMA_VERSION };
  const validation = validateCase(versioned);
  const record = withoutBareNames(versioned);
  const emr = readCase(record);
  // The second extraction serves only for comparison, and is scrubbed with the same salt before it
  // is read.
  const verification = verifyExtraction(emr, second && readCase(deidentifyCase(second, salt).deidentified));
  return {
    ok: validation.ok && !verification.summary.hasErrors,
    needsReview: verification.reviewQueue.length > 0,
    case: record,
    validation,
    verification,
    audit,
    card: renderCaseMarkdown(emr),
  };
}
