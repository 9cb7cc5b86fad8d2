import type { SourceAuthority, VerificationPlan } from "../../../shared/records/index.ts";
import { distinct, fieldsOf, listOf } from "../../../shared/values/index.ts";
import { normalizeEvidenceAnchorGroups } from "./anchors.ts";
import { normalizeAuthorityHosts } from "./authority-hosts.ts";

const SOURCE_AUTHORITY_ORDER: readonly SourceAuthority[] = [
  "standard",
  "named_publisher",
  "primary_or_official",
  "official_primary",
];

const MAX_ENTRIES = 8;
const MAX_ID_CHARS = 64;

export const emptyVerificationPlan = (): VerificationPlan => normalizeVerificationPlan({});

/** The plan that any value stands for: one that a model wrote, or one that an earlier turn stored. */
export function normalizeVerificationPlan(value: unknown): VerificationPlan {
  const plan = fieldsOf(value);
  const required = uniqueStrings(plan.requiredScopeDimensions);
  const resolved = uniqueStrings(plan.resolvedScopeDimensions);
  const isScopeOpen = required.some((dimension) => !resolved.includes(dimension));
  const mustClarify = plan.scopeResolutionMode === "clarify";
  const evidenceAnchorGroups = normalizeEvidenceAnchorGroups(plan.evidenceAnchorGroups);
  const claimEvidenceRequired = Boolean(plan.claimEvidenceRequired) || evidenceAnchorGroups.length > 0;
  const classificationEvidenceRequired = Boolean(plan.classificationEvidenceRequired);
  return {
    schemaVersion: 3,
    profileIds: uniqueStrings(plan.profileIds).slice(0, MAX_ENTRIES),
    claimKinds: semanticIds(plan.claimKinds).slice(0, MAX_ENTRIES),
    requiredScopeDimensions: required.slice(0, MAX_ENTRIES),
    resolvedScopeDimensions: resolved.slice(0, MAX_ENTRIES),
    scopeResolutionMode: mustClarify ? "clarify" : "assume_and_disclose",
    scopeDisclosureRequired: isScopeOpen && !mustClarify,
    clarificationRequired: isScopeOpen && mustClarify,
    sourceAuthority: SOURCE_AUTHORITY_ORDER.find((tier) => tier === plan.sourceAuthority) ?? "standard",
    authorityUrlPolicy: plan.authorityUrlPolicy === "government" ? "government" : "none",
    authorityHosts: normalizeAuthorityHosts(plan.authorityHosts),
    entityEvidenceRequired:
      Boolean(plan.entityEvidenceRequired) || claimEvidenceRequired || classificationEvidenceRequired,
    claimEvidenceRequired,
    classificationEvidenceRequired,
    evidenceAnchorGroups,
  };
}

function uniqueStrings(value: unknown): string[] {
  const texts = listOf(value).map((member) => String(member ?? "").trim());
  return distinct(texts.filter(Boolean));
}

function semanticIds(value: unknown): string[] {
  const ids = uniqueStrings(value).map((text) => text.slice(0, MAX_ID_CHARS));
  return distinct(ids.filter((id) => /^[a-z][\w:-]*$/i.test(id)));
}

/** Nothing that either plan demands is given up. Where a list overflows, the entries of the previous plan stay. */
export function mergeExternalClaimPlans(currentPlan: unknown, previousPlan: unknown): VerificationPlan {
  const current = normalizeVerificationPlan(currentPlan);
  const previous = normalizeVerificationPlan(previousPlan);
  if (current.profileIds.length === 0) return previous;
  if (previous.profileIds.length === 0) return current;
  const both = [previous, current];
  return normalizeVerificationPlan({
    profileIds: both.flatMap((plan) => plan.profileIds),
    claimKinds: both.flatMap((plan) => plan.claimKinds),
    requiredScopeDimensions: both.flatMap((plan) => plan.requiredScopeDimensions),
    resolvedScopeDimensions: both.flatMap((plan) => plan.resolvedScopeDimensions),
    scopeResolutionMode: both.some((plan) => plan.scopeResolutionMode === "clarify") && "clarify",
    sourceAuthority: SOURCE_AUTHORITY_ORDER.findLast((tier) =>
      both.some((plan) => plan.sourceAuthority === tier),
    ),
    authorityUrlPolicy: both.some((plan) => plan.authorityUrlPolicy === "government") && "government",
    authorityHosts: both.flatMap((plan) => plan.authorityHosts),
    entityEvidenceRequired: both.some((plan) => plan.entityEvidenceRequired),
    claimEvidenceRequired: both.some((plan) => plan.claimEvidenceRequired),
    classificationEvidenceRequired: both.some((plan) => plan.classificationEvidenceRequired),
    evidenceAnchorGroups: both.flatMap((plan) => plan.evidenceAnchorGroups),
  });
}

/** A model may add demands. It cannot settle a scope that the baseline holds open. */
export function mergeModelVerificationPlan(baselinePlan: unknown, candidate: unknown): VerificationPlan {
  const baseline = normalizeVerificationPlan(baselinePlan);
  const proposed = normalizeModelVerificationPlan(candidate);
  if (!demandsAnything(proposed)) return baseline;
  const isHeldOpen = (dimension: string) =>
    baseline.requiredScopeDimensions.includes(dimension) &&
    !baseline.resolvedScopeDimensions.includes(dimension);
  const resolvedScopeDimensions = proposed.resolvedScopeDimensions.filter(
    (dimension) => !isHeldOpen(dimension),
  );
  return mergeExternalClaimPlans({ ...proposed, resolvedScopeDimensions }, baseline);
}

function normalizeModelVerificationPlan(candidate: unknown): VerificationPlan {
  return normalizeVerificationPlan({
    ...fieldsOf(candidate),
    profileIds: ["model_semantic_claim"],
    scopeResolutionMode: "assume_and_disclose",
    authorityUrlPolicy: "none",
  });
}

const demandsAnything = (plan: VerificationPlan): boolean =>
  plan.claimKinds.length > 0 ||
  plan.requiredScopeDimensions.length > 0 ||
  plan.sourceAuthority !== "standard" ||
  plan.entityEvidenceRequired ||
  plan.authorityHosts.length > 0;

export const isRanking = (plan: VerificationPlan): boolean => plan.claimKinds.includes("ranking");

export const wantsPrimarySources = ({ sourceAuthority }: VerificationPlan): boolean =>
  sourceAuthority === "primary_or_official" || sourceAuthority === "official_primary";
