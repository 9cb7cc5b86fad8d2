import { CODE_SPAN, createFenceReader } from "../../base/index.ts";

/** What may go on after a blank line: list items and indented code. */
const MAY_GO_ON = /^(?: {4}|\t| {0,3}(?:[-*+]|\d{1,9}[.)])(?:\s|$))/;
const INDENTED = /^\s/;
const HTML_TAG = /<(\/?)(?:details|div|table|section|blockquote|ul|ol|center)\b[^>]*>/gi;

/**
 * Where a text can be parted so that each part is rendered as it would be in the whole: after blank lines outside
 * of code, formulas, lists and open HTML elements. The last line may still be growing and decides nothing.
 */
function settledEnds(text: string): number[] {
  const ends: number[] = [];
  const isCode = createFenceReader();
  let isFormula = false;
  let mayGoOn = false;
  let openTags = 0;
  let afterBlank = true;
  let offset = 0;
  const settle = (end: number) => {
    if (!isFormula && !mayGoOn && openTags === 0) ends.push(end);
  };
  for (const line of text.split("\n").slice(0, -1)) {
    const start = offset;
    offset += line.length + 1;
    const isCodeLine = isCode(line);
    if (!isCodeLine && !line.trim()) {
      afterBlank = true;
      settle(offset);
      continue;
    }
    if (MAY_GO_ON.test(line)) mayGoOn = true;
    else if (afterBlank && mayGoOn && !INDENTED.test(line)) {
      mayGoOn = false;
      settle(start);
    }
    afterBlank = false;
    if (isCodeLine) continue;
    const words = line.replace(CODE_SPAN, "");
    if ((words.split("$$").length - 1) % 2) isFormula = !isFormula;
    for (const [, slash] of words.matchAll(HTML_TAG)) openTags = Math.max(0, openTags + (slash ? -1 : 1));
  }
  return ends;
}

/** A text in parts of about one length, each of which is rendered as it would be in the whole. */
export interface PartedText {
  /** The parts that are complete. */
  readonly closed: string[];
  /** The beginning of the last part, as far as no later text can change it. */
  readonly settled: string;
  /** What may still change. */
  readonly open: string;
}

/** Parts a text that goes on where a part holds `begun` characters already. */
export function partText(text: string, length: number, begun = 0): PartedText {
  const closed: string[] = [];
  let start = 0;
  let settledTo = 0;
  for (const end of settledEnds(text)) {
    settledTo = end;
    if (end - start + (closed.length === 0 ? begun : 0) < length) continue;
    closed.push(text.slice(start, end));
    start = end;
  }
  return { closed, settled: text.slice(start, settledTo), open: text.slice(settledTo) };
}

const LINK_DEFINITION = /^ {0,3}\[[^\]\n]+\]:[ \t]*\S.*$/gm;

/**
 * The parts of a complete text, to be rendered one by one. What explains a link may stand anywhere in the text, so
 * each part gets all of it.
 */
export function splitMarkdown(text: string, length: number): string[] {
  if (text.length <= length) return [text];
  const { closed, settled, open } = partText(text, length);
  const last = settled + open;
  const parts = last ? [...closed, last] : closed;
  const definitions = text.match(LINK_DEFINITION);
  return definitions ? parts.map((part) => `${part}\n\n${definitions.join("\n")}`) : parts;
}
