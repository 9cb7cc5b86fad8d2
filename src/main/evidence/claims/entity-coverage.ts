import type { EntityClaimCoverage, VerificationPlan } from "../../../shared/records/index.ts";
import { comparable } from "../text-forms.ts";
import { extractEntityClaims } from "./entity-claims.ts";
import type { EvidenceCorpus } from "./evidence-corpus.ts";

const MAX_LISTED = 10;

/** What the judge said of the claims and links that it was shown. */
export interface Rulings {
  readonly supportedClaims: readonly string[];
  readonly unsupportedClaims: readonly string[];
  readonly conflictingClaims: readonly string[];
  readonly authoritativeUrls: readonly string[];
}

export interface ClaimsCheck {
  readonly assistant: string;
  readonly corpus: EvidenceCorpus;
  readonly plan: VerificationPlan;
  /** Null until the judge has spoken. */
  readonly rulings: Rulings | null;
}

/** Null when the plan asks for no evidence of names, or the answer holds none. */
export function assessEntityClaimEvidence(check: ClaimsCheck): EntityClaimCoverage | null {
  const claims = check.plan.entityEvidenceRequired ? extractEntityClaims(check.assistant, check.plan) : [];
  if (claims.length === 0) return null;
  const standings = claims.map((label) => standingOf(label, check));
  const labelsThatAre = (standing: Standing) =>
    claims.filter((_, index) => standings[index] === standing).slice(0, MAX_LISTED);
  return {
    ok: standings.every((standing) => standing === "settled"),
    schemaVersion: 2,
    claimCount: claims.length,
    unsupportedClaims: labelsThatAre("unsupported"),
    pendingClaims: labelsThatAre("pending"),
    conflictingClaims: labelsThatAre("conflicting"),
  };
}

type Standing = "settled" | "pending" | "unsupported" | "conflicting";

function standingOf(label: string, { corpus, rulings }: ClaimsCheck): Standing {
  const isAmong = (labels: readonly string[] = []) => labels.map(comparable).includes(comparable(label));
  if (isAmong(rulings?.conflictingClaims)) return "conflicting";
  if (isAmong(rulings?.supportedClaims)) return "settled";
  if (isAmong(rulings?.unsupportedClaims)) return "unsupported";
  const name = bareName(label);
  if (!corpus.holdsName(name)) return corpus.lacksScriptOf(name) ? "settled" : "unsupported";
  // The judge sees five claims, and only such as a tool's result speaks of. The others stand by their presence.
  return rulings || corpus.evidenceWindows(name, 0, 1).length === 0 ? "settled" : "pending";
}

/** "The Louvre" stands in a page that says "Louvre Museum". */
export const bareName = (label: string): string => label.replace(/^The /, "");
