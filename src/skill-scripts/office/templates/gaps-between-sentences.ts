/* Chinese and Japanese write no blanks between sentences. What is translated from or into them, phrase by phrase, needs some or has too many. */
import type { Element } from "@xmldom/xmldom";
import { SIGNS } from "./differences.ts";
import { replaceInParagraph } from "./paragraphs.ts";
import { type Tracking, trackInParagraph } from "./tracked-changes.ts";

/** Without the wide digits and letters, which someone may make plain one by one. */
const MARK = "[\\u3001-\\u303f\\uff01-\\uff0f\\uff1a-\\uff20\\uff3b-\\uff40\\uff5b-\\uff65]";
const LETTER_OR_MARK = `(?:[\\p{sc=Han}\\p{sc=Hira}\\p{sc=Kana}]|${MARK})`;
/** Other scripts have them too. */
const SHARED = "[“”‘’…—]*";
const ENDS_IN_MARK = new RegExp(`${MARK}${SHARED}$`, "u");
const ENDS_WITHOUT_GAP = new RegExp(`${LETTER_OR_MARK}${SHARED}$`, "u");
const BEGINS_WITHOUT_GAP = new RegExp(`^${SHARED}${LETTER_OR_MARK}`, "u");
/** Not with a bracket or hyphen that belongs to the next word. */
const ENDS_WORD = /(?:[^\s\p{Ps}\p{Pi}\p{Pd}/'’"]|\S[\p{Pi}"]|[.!?…]['’])$/u;
const BEGINS_WORD = /^[\p{Ps}\p{Pi}»"'¿¡]*[\p{L}\p{N}\p{Sc}]/u;
const UNSEEN = /\p{Cf}/gu;

function needGap(written: string, next: string): boolean {
  const [before, behind] = [written, next].map((text) => text.replace(SIGNS, "").replace(UNSEEN, "")) as [
    string,
    string,
  ];
  // As in a time, or a year whose digits were Chinese.
  const isWithinNumber = !/\p{L}/u.test(before) && /^\p{N}/u.test(behind);
  return (
    !isWithinNumber &&
    ENDS_WORD.test(before) &&
    BEGINS_WORD.test(behind) &&
    !ENDS_WITHOUT_GAP.test(before) &&
    !BEGINS_WITHOUT_GAP.test(behind)
  );
}

/** The new wordings, with a blank between two that had none between their old ones. */
export function withGapsBetween(
  phrases: RegExp,
  wordingFor: (match: RegExpMatchArray) => string,
): (match: RegExpMatchArray) => string {
  let [line, matches]: [string | undefined, RegExpMatchArray[]] = [undefined, []];
  const matchesIn = (input: string) => {
    if (line !== input) [line, matches] = [input, [...input.matchAll(phrases)]];
    return matches;
  };
  return (match) => {
    const { 0: found, index: start = 0, input = "" } = match;
    const wording = wordingFor(match);
    const end = start + found.length;
    const isWithoutGap = ENDS_WITHOUT_GAP.test(input.slice(0, start)) || BEGINS_WITHOUT_GAP.test(found);
    // Before the next sentence, so that the mark of a footnote stays at its own.
    const before = isWithoutGap && matchesIn(input).find((one) => (one.index ?? 0) + one[0].length === start);
    const begun = before && needGap(wordingFor(before), wording) ? ` ${wording}` : wording;
    const isBeforeOther = ENDS_IN_MARK.test(found) && needGap(wording, input.slice(end));
    return isBeforeOther && !matchesIn(input).some(({ index }) => index === end) ? `${begun} ` : begun;
  };
}

const GAP = new RegExp(`(?<=${MARK}[”’]?) (?=\\S)`, "gu");

/** Takes out those that were between the old sentences. A text that had such gaps before keeps its own. */
export function closeGaps(
  paragraph: Element,
  before: string,
  wordings: Iterable<string>,
  tracking: Tracking | null,
): void {
  if (before.search(GAP) >= 0) return;
  const wanted = [...wordings];
  const wordingFor = ({ index = 0, input = "" }: RegExpMatchArray) =>
    wanted.some((wording) => wording.includes(input.slice(index - 1, index + 2))) ? null : "";
  if (tracking) trackInParagraph(paragraph, GAP, wordingFor, tracking);
  else replaceInParagraph(paragraph, GAP, wordingFor);
}
