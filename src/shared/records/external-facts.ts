/** How authoritative the sources of an answer must be, weakest first. */
export type SourceAuthority = "standard" | "named_publisher" | "primary_or_official" | "official_primary";

/** What an answer about outside facts is checked against, beyond its citations. */
export type VerificationPlan = {
  readonly schemaVersion: 3;
  /** Who gave the plan its content. Empty for a plan that has none. */
  readonly profileIds: readonly string[];
  readonly claimKinds: readonly string[];
  /** Region, period, metric and the like. */
  readonly requiredScopeDimensions: readonly string[];
  readonly resolvedScopeDimensions: readonly string[];
  readonly scopeResolutionMode: "clarify" | "assume_and_disclose";
  readonly scopeDisclosureRequired: boolean;
  readonly clarificationRequired: boolean;
  readonly sourceAuthority: SourceAuthority;
  readonly authorityUrlPolicy: "government" | "none";
  /** One of the answer's links must lie on one of these. */
  readonly authorityHosts: readonly string[];
  readonly entityEvidenceRequired: boolean;
  readonly claimEvidenceRequired: boolean;
  readonly classificationEvidenceRequired: boolean;
  /** A supporting passage holds one wording of every group. */
  readonly evidenceAnchorGroups: readonly (readonly string[])[];
};

/** Whether a message asks for facts from outside the conversation and the workspace. */
export type ExternalFactIntent = {
  readonly detected: boolean;
  /** Equal to `detected` until the task classifier has decided. */
  readonly active: boolean;
  readonly explicitResearch: boolean;
  readonly researchProhibited: boolean;
  /** The message names something to build, mend or change. */
  readonly operationalRequest: boolean;
  readonly reasonCodes: readonly string[];
  readonly requiresFreshness: boolean;
  readonly requiresSourceLinks: boolean;
  readonly scopeClarificationRecommended: boolean;
  readonly scopeClarificationRequired: boolean;
  readonly scopeDisclosureRequired: boolean;
  readonly verificationPlan: VerificationPlan;
  readonly suppressedByOperationalTask?: boolean;
};

/** What the engine is told about outside facts, and what the answer must then show. */
export type ExternalFactPolicy = {
  readonly required: boolean;
  readonly reasonCodes: readonly string[];
  readonly requiresFreshness: boolean;
  readonly requiresSourceLinks: boolean;
  readonly researchProhibited: boolean;
  readonly scopeClarificationRecommended: boolean;
  readonly scopeClarificationRequired: boolean;
  readonly scopeDisclosureRequired: boolean;
  readonly verificationPlan: VerificationPlan;
  readonly sourceAuthority: SourceAuthority;
  readonly entityEvidenceRequired: boolean;
  /** The instruction for the engine. */
  readonly policy: string;
  readonly finalAnswerRequirements: readonly string[];
};

export type ExternalFactRiskTier = "hard" | "verify_soft" | "advisory";
