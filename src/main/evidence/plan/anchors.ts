import { cleanText, listOf } from "../../../shared/values/index.ts";
import { comparable } from "../text-forms.ts";

const MAX_ANCHOR_GROUPS = 12;
const MAX_ANCHOR_ALTERNATIVES = 8;
const MAX_ANCHOR_CHARS = 120;

/** Groups that differ only in order, letter case, width, spacing or punctuation count once. */
export function normalizeEvidenceAnchorGroups(groups: unknown): string[][] {
  const byIdentity = new Map<string, string[]>();
  for (const group of listOf(groups)) {
    const cleaned = [group].flat().map((wording) => cleanText(wording, MAX_ANCHOR_CHARS));
    const alternatives = [...new Set(cleaned.filter(Boolean))].slice(0, MAX_ANCHOR_ALTERNATIVES);
    const identity = alternatives.map(comparable).sort().join("|");
    if (identity && !byIdentity.has(identity)) byIdentity.set(identity, alternatives);
    if (byIdentity.size === MAX_ANCHOR_GROUPS) break;
  }
  return [...byIdentity.values()];
}
