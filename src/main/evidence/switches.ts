/* Read at every call, so that a switch takes effect without a restart. */

export const isSwitchedOff = (
  name:
    | "TOVIX_EVIDENCE_CITATION_REPAIR"
    | "TOVIX_EVIDENCE_LLM_JUDGE"
    | "TOVIX_EVIDENCE_RISK_TIERS"
    | "TOVIX_EVIDENCE_VERIFY_RETRY"
    | "TOVIX_EXTERNAL_FACT_VERIFY_RETRY",
): boolean => process.env[name] === "0";

export const isSwitchedOn = (name: "TOVIX_EVIDENCE_VERIFY_RETRY" | "TOVIX_NUMERIC_GROUNDING"): boolean =>
  process.env[name] === "1";
