import { createFenceReader } from "./fences.ts";
import { CODE_SPAN } from "./plain-segments.ts";

/** What may go on after a blank line: list items and indented code. */
const MAY_GO_ON = /^(?: {4}|\t| {0,3}(?:[-*+]|\d{1,9}[.)])(?:\s|$))/;
const INDENTED = /^\s/;
const HTML_TAG = /<(\/?)(?:details|div|table|section|blockquote|ul|ol|center)\b[^>]*>/gi;

/**
 * The part of a growing text that no later text can change: up to the last blank line outside of code, formulas,
 * lists and open HTML elements. The last line is still being written and decides nothing.
 */
export function stableStreamPrefix(text: string): string {
  const isCode = createFenceReader();
  let isFormula = false;
  let mayGoOn = false;
  let openTags = 0;
  let afterBlank = true;
  let offset = 0;
  let cut = 0;
  const lines = text.split("\n");
  lines.pop();
  for (const line of lines) {
    const start = offset;
    offset += line.length + 1;
    const isCodeLine = isCode(line);
    const isBlank = !isCodeLine && !line.trim();
    if (isBlank) {
      afterBlank = true;
      if (!isFormula && !mayGoOn && openTags === 0) cut = offset;
      continue;
    }
    if (MAY_GO_ON.test(line)) mayGoOn ||= true;
    else if (afterBlank && mayGoOn && !INDENTED.test(line)) {
      mayGoOn = false;
      if (!isFormula && openTags === 0) cut = start;
    }
    afterBlank = false;
    if (isCodeLine) continue;
    const words = line.replace(CODE_SPAN, "");
    if ((words.split("$$").length - 1) % 2) isFormula = !isFormula;
    for (const [, slash] of words.matchAll(HTML_TAG)) openTags = Math.max(0, openTags + (slash ? -1 : 1));
  }
  return text.slice(0, cut);
}
