import type { VerificationPlan } from "../../../shared/records/index.ts";
import { isEvidenceAnchorLabel } from "../plan/anchors.ts";
import { comparable, linesOf } from "../text-forms.ts";
import { capitalisedNames, isOrdinaryLabel } from "./capitalised-names.ts";
import WORDS from "./entity-words.json" with { type: "json" };
import { withoutLinks } from "./source-urls.ts";

const MAX_CLAIMS = 50;
const MAX_LABEL_LEN = 30;
const MAX_CHINESE_ITEM_LEN = 12;

const HAN = "\\u3400-\\u9fff";
const SUFFIX = WORDS.organisationSuffixes.join("|");
const LIST_MARKER = "(?:[-*+]|\\d{1,3}[.)、:]|\\|)";
/** A hyphen ends a label only with a blank beside it: "Coca-Cola" is one name. */
const LABEL_END = "\\s*(?:[|–—:：（(]|(?<=\\s)-|-\\s|$)";
const INLINE_NAMED_ORG_RE = new RegExp(`(?:中国|国家)[${HAN}A-Za-z\\d()（）·-]{1,50}?(?:${SUFFIX})`, "g");
const LINE_ENTITY_RE = new RegExp(
  `^${LIST_MARKER}? *([${HAN}A-Za-z\\d()（）·&.' -]{1,68}?(?:${SUFFIX}|\\b(?:${WORDS.latinSuffixes.join("|")})\\.?))${LABEL_END}`,
  "i",
);
const STRUCTURED_ITEM_RE = new RegExp(
  `^(?:(?:[-*+]|\\d{1,3}[.)、])\\s+|\\| *)([^|:：（(]{1,100}?)${LABEL_END}`,
);
const LABEL_PUNCT_RE = /[，。、；！？،؛؟;!?…"“”'‘’《》〈〉]/;
const HOLDS_HAN = new RegExp(`[${HAN}]`);
/** Words of a sentence: "中国有很多大学" ends like the name of a university. */
const CHINESE_PROSE = /[的了是有在与及或](?!限)/;
const TABLE_RULE = /^(?=.*\|)(?=.*-)[\s|:-]+$/;
const HEADING = /^#{1,6}\s|^\*\*[^*]+\*\*[:：]?$/;

/** The names that an answer presents as facts, each once. Found by the shape of lines and words, never by subject. */
export function extractEntityClaims(answer: string, plan: VerificationPlan): string[] {
  const claims = new Map<string, string>();
  const lines = linesOf(answer.replace(/^```[\s\S]*?^```/gm, ""));
  for (const [index, written] of lines.entries()) {
    const isTitle = HEADING.test(written.trim()) || TABLE_RULE.test(lines[index + 1] ?? "");
    for (const label of labelsOfLine(cleanLine(written), plan.entityEvidenceRequired && !isTitle)) {
      const form = comparable(label);
      if (form && !claims.has(form) && !isEvidenceAnchorLabel(label, plan.evidenceAnchorGroups))
        claims.set(form, label);
      if (claims.size === MAX_CLAIMS) return [...claims.values()];
    }
  }
  return [...claims.values()];
}

/** The words of a markdown link are the model's caption for a source, which is checked by its address. */
function cleanLine(line: string): string {
  const prose = withoutLinks(line.replace(/\[[^\]]{0,300}\]\(https?:[^\s]*\)/gi, "…"));
  return prose
    .replace(/^\s*\*\s/, "- ")
    .replace(/[*`]|__/g, "")
    .trim();
}

function labelsOfLine(line: string, wantsEveryName: boolean): string[] {
  const organisations = [...(line.match(INLINE_NAMED_ORG_RE) ?? []), LINE_ENTITY_RE.exec(line)?.[1] ?? ""];
  const item = STRUCTURED_ITEM_RE.exec(line)?.[1] ?? "";
  const labels = [
    ...organisations.filter(readsAsName),
    ...(wantsEveryName && isItemName(item) ? [item] : []),
    ...(wantsEveryName ? capitalisedNames(line) : []),
  ].map((label) => label.trim());
  return isSectionHeader(line, labels) ? [] : labels.filter(isPlausibleEntityLabel);
}

/** "Fast to install" is a remark, which no source needs to spell the same way. */
function readsAsName(label: string): boolean {
  return !CHINESE_PROSE.test(label) && !/ (?!(?:of|and|for|the|de)\b)[a-z]/.test(label);
}

function isItemName(label: string): boolean {
  if (HOLDS_HAN.test(label) && (/[\d\s]/.test(label) || label.length > MAX_CHINESE_ITEM_LEN)) return false;
  return readsAsName(label) && !/^\P{L}/u.test(label);
}

function isSectionHeader(line: string, labels: readonly string[]): boolean {
  if (!/[:：]$/.test(line)) return false;
  const title = comparable(line.replace(new RegExp(`^${LIST_MARKER}`), ""));
  return labels.every((label) => comparable(label) === title);
}

function isPlausibleEntityLabel(label: string): boolean {
  return (
    label.length > 1 &&
    label.length <= MAX_LABEL_LEN &&
    !LABEL_PUNCT_RE.test(label) &&
    !isOrdinaryLabel(label)
  );
}
