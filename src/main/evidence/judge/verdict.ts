import { fieldsOf, type LooseRecord, listOf, parseJson, recordsOf } from "../../../shared/values/index.ts";
import type { Rulings } from "../claims/entity-coverage.ts";
import type { JudgeQuestion } from "./prompt.ts";

export interface SemanticJudgeVerdict extends Rulings {
  /** The category that the user asked about is a convention, and has no official list. */
  readonly informalLabel: boolean;
}

/** An object with at most one level of objects inside. The reasoning before a verdict holds braces of its own. */
const SHALLOW_OBJECT = /\{[^{}]*(?:\{[^{}]*\}[^{}]*)*\}/g;
const VERDICT_KEYS = ["claims", "sources", "conflicts", "informalLabel", "stakes"];

/** Null for a reply that holds no verdict. What it says of claims and links that were not asked about is ignored. */
export function parseSemanticVerdict(
  reply: string,
  { claims, urls }: JudgeQuestion,
): SemanticJudgeVerdict | null {
  const verdict = extractVerdictJson(reply);
  if (!verdict) return null;
  const labels = claims.map(({ label }) => label);
  const affirmed = (entries: unknown, number: string, flag: string) =>
    recordsOf(entries).flatMap((entry) => (entry[flag] === true ? [entry[number]] : []));
  const supportedClaims = numbered(labels, affirmed(verdict.claims, "claim", "supported"));
  return {
    supportedClaims,
    unsupportedClaims: labels.filter((label) => !supportedClaims.includes(label)),
    conflictingClaims: numbered(labels, listOf(verdict.conflicts)),
    authoritativeUrls: numbered(urls, affirmed(verdict.sources, "source", "authoritative")),
    informalLabel: verdict.informalLabel === true,
  };
}

const numbered = (items: readonly string[], numbers: readonly unknown[]): string[] =>
  items.filter((_, index) => numbers.map(Number).includes(index + 1));

function extractVerdictJson(reply: string): LooseRecord | undefined {
  return (reply.match(SHALLOW_OBJECT) ?? [])
    .map((candidate) => fieldsOf(parseJson(candidate)))
    .findLast((candidate) => VERDICT_KEYS.some((key) => key in candidate));
}
