import { oneLine } from "../../shared/values/index.ts";

/** Models write their calls with one of these between the brackets. */
const BAR = "[｜|▁]";

const DSML_MARKER = new RegExp(`${BAR}{1,3}\\s*DSML\\s*${BAR}{1,3}`, "i");
const BARRED_TAG = new RegExp(
  `<\\s*${BAR}{1,3}[^<>]{0,48}\\b(?:tool_calls?|invoke|parameter|function)\\b`,
  "i",
);

const MARKERS: readonly RegExp[] = [
  /<\/?tool_calls?\b/i,
  /<\/?(?:[a-z]+:)?invoke\b/i,
  /<\/?function(?:=|\b)/i,
  /<\/?parameter(?:=|\b)/i,
];

/** An answer may speak of one such tag; a text that is little more than one is a call that went astray. */
const MOST_RESIDUE = 80;

/** Whether a model wrote its tool call as text in place of making it. */
export function looksLikeLeakedToolCallText(text: string): boolean {
  if (!text.trim()) return false;
  if (DSML_MARKER.test(text) || BARRED_TAG.test(text)) return true;
  const line = oneLine(text);
  const kinds = MARKERS.filter((marker) => marker.test(line)).length;
  return kinds > 1 || (kinds === 1 && residueOf(line).length <= MOST_RESIDUE);
}

const residueOf = (line: string): string => oneLine(line.replace(/>\s*/g, " ").replace(/[<>{}/=_-]+/g, " "));
