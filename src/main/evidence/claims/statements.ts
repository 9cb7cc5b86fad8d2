import { linesOf } from "../text-forms.ts";
import { QUOTATION } from "./quotations.ts";

/** What an answer states in one sentence, list item or row of a table. */
export interface Statement {
  /** Without markup and addresses. */
  readonly text: string;
  /** What stands before the colon of a list item, or in a row's first cell: a word for a property as often as a name. */
  readonly label: string;
  /** The list or table that it belongs to. */
  readonly group: number;
}

const CODE = /^ *(`{3,}|~{3,})[\s\S]*?(?:^ *\1[^\n]*$|(?![\s\S]))/gm;
const LINK =
  /!?\[([^\]\n]{0,300})\]\([^)\s]*(?:\([^)\s]*\)[^)\s]*)*(?: "[^"\n]*")?\)|<?https?:\/\/[^\s<>|，。；、]+/gi;
const TABLE_RULE = /^(?=.*\|)(?=.*-)[\s|:-]+$/;
const HEADING = /^\s*(?:#{1,6}\s|(?:\*\*|__)[^*_]+(?:\*\*|__)[:：]?\s*$)/;
const LIST_MARKER = /^\s*(?:[-*+•]|\d{1,3}[.)、])\s+/;
/** "**Why not the first?** It is too small." */
const BOLD_OPENER =
  /^\s*(?:[-*+•]\s+|\d{1,3}[.)、]\s+)?(?:\*\*|__)([^*_]+?)(?:[.?!…？！。]\s*(?:\*\*|__)|(?:\*\*|__)\s*(?=[-–—:：]))/;
const LABEL = /^((?:[^\s:：。.!?！？]+ ?){1,6})[:：](?=\D)/;
/** "Dr." and "J." end none. */
const SENTENCE_END = /[。！？؟]|(?<!(?:^|[^\p{L}])\p{Lu}\p{Ll}{0,2})[.!?](?=\s|$)/gu;
/** Its lines tell where the answer comes from, in the model's own words: the links themselves are checked. */
const SOURCES =
  /^[\s#*_>-]*(?:sources?|references?|links?|further reading|(?:参考|资料|数据|信息)?来源|参考(?:资料|文献|链接)?|相关链接|出处|(?:ال)?مصادر|(?:ال)?مصدر|(?:ال)?مراجع)(?: consulted| used)?[*_]*\s*(?:[:：]|$)/i;

export function statementsOf(answer: string): Statement[] {
  const statements: Statement[] = [];
  const lines = linesOf(answer.replace(CODE, ""));
  let group = 0;
  let tellsSources = false;
  for (const [index, written] of lines.entries()) {
    if (!written.trim()) continue;
    if (SOURCES.test(written)) tellsSources = true;
    else if (
      HEADING.test(written) ||
      (!LIST_MARKER.test(written) && !written.includes("|") && !lines[index - 1]?.trim())
    )
      tellsSources = false;
    const isRow = written.trim().startsWith("|");
    const isItem = LIST_MARKER.test(written);
    if (!isRow && !isItem) group += 1;
    const isHead =
      HEADING.test(written) || TABLE_RULE.test(lines[index + 1] ?? "") || TABLE_RULE.test(written);
    if (tellsSources || isHead) continue;
    const text = plainText(written);
    const opener = BOLD_OPENER.exec(written)?.[1] ?? LABEL.exec(text)?.[1];
    const label = (isRow ? text.split("|")[0] : opener)?.trim() ?? "";
    const parts = isRow ? [text] : sentencesIn(text);
    for (const part of parts)
      if (/[\p{L}\p{N}]/u.test(part))
        statements.push({ text: part.trim(), label: part.trim().startsWith(label) ? label : "", group });
  }
  return statements;
}

/** A quotation stays whole, however many sentences it has. */
function sentencesIn(text: string): string[] {
  const quoted = [...text.matchAll(QUOTATION)].map(
    ({ 0: words, index }) => [index, index + words.length] as const,
  );
  const ends = [...text.matchAll(SENTENCE_END)]
    .map(({ index }) => index + 1)
    .map((end) => quoted.find(([from, to]) => end > from && end < to)?.[1] ?? end);
  return [0, ...ends].map((start, at) => text.slice(start, ends[at]));
}

function plainText(line: string): string {
  return line
    .replace(LINK, (_, caption: string | undefined) => caption ?? "")
    .replace(LIST_MARKER, "")
    .replace(/[*`]|__|^\s*>\s?|^\s*\||\|\s*$/g, "")
    .replace(/\[\^?\d{1,3}\]/g, "")
    .trim();
}
