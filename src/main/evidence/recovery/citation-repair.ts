import { distinct } from "../../../shared/values/index.ts";
import type { EvidenceCorpus } from "../claims/evidence-corpus.ts";
import { findLinks, type WrittenLink } from "../claims/source-urls.ts";
import { type CheckedAnswer, withoutGaps } from "./salvage.ts";

const CITATION_REASONS = [
  "missing_required_evidence:external",
  "external_fact_without_source_link",
  "source_link_not_in_evidence",
];
const MAX_SOURCES = 5;

/** Stands where a link was, so that only what framed that link is tidied away: `run()` keeps its brackets. */
const GONE = "\ufffc";
const CAPTIONED_LINK = /!?\[([^\]\n]{0,300})\]\(\ufffc(?: "[^"\n]*")?\)/g;
const EMPTY_FRAME = / ?(?:[(（<`][\s；;，,、]*\ufffc[\s；;，,、\ufffc]*[)）>`])/g;
const EMPTY_LINE = /^[-*+\d.) \t]*\ufffc[ \t.。]*(?:\n|$)/gm;
const EMPTY_LABEL = /(?:来源|Sources?|المصدر)[:：][ \t]*\ufffc[ \t.。\ufffc]*$/gim;

export interface CitationRepair {
  readonly assistant: string;
  readonly strippedUrls: readonly string[];
  readonly appendedSources: readonly string[];
}

/**
 * The answer without the links that no tool returned, and with the real sources when it names none of them. Null when
 * there is nothing to change, or the answer failed for another reason.
 */
export function repairAnswerCitations(
  { assistant, assessment }: CheckedAnswer,
  corpus: EvidenceCorpus,
  sourcesHeading: string,
): CitationRepair | null {
  if (!CITATION_REASONS.includes(assessment.reason)) return null;
  const links = findLinks(assistant);
  const invented = links.filter((link) => !corpus.holdsLink(link));
  const text = withoutTheseLinks(assistant, invented);
  if (!text) return null;
  // Without research, the links in a tool's output are no sources: they may stand in a guide or a log.
  const lacksSources = assessment.hasEvidence && links.length === invented.length;
  const appendedSources = lacksSources ? distinct(corpus.sources()).slice(0, MAX_SOURCES) : [];
  if (invented.length + appendedSources.length === 0) return null;
  const section = [sourcesHeading, ...appendedSources.map((url) => `- ${url}`)].join("\n");
  return {
    assistant: appendedSources.length > 0 ? `${text}\n\n${section}` : text,
    strippedUrls: distinct(invented.map(({ url }) => url)),
    appendedSources,
  };
}

/** By position: the text of an invented link may be the beginning of a real one. */
function withoutTheseLinks(answer: string, links: readonly WrittenLink[]): string {
  const marked = links.reduceRight((text, { start, end, longEnd }) => {
    const isTarget = text.endsWith("](", start);
    return text.slice(0, start) + GONE + text.slice(isTarget ? longEnd : end);
  }, answer);
  const tidied = marked
    .replace(CAPTIONED_LINK, "$1")
    .replace(EMPTY_FRAME, GONE)
    .replace(EMPTY_LABEL, GONE)
    .replace(EMPTY_LINE, "")
    .replace(/[ \t]?\ufffc/g, "");
  return withoutGaps(tidied);
}
