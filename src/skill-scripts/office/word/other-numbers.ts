/*
 * Whether "5" is a clause or a sum, no rule can tell for every text, and a reader sees it at a glance. So a number that nothing
 * says to be a reference is shown too, among as few words as tell what it is.
 */
import type { Element } from "@xmldom/xmldom";
import { shortList } from "../short-list.ts";
import { nearest } from "../templates/paragraphs.ts";

export interface OtherNumber {
  readonly paragraph: Element;
  readonly text: string;
  readonly start: number;
  readonly end: number;
  readonly isLikely: boolean;
}

export const OTHERS_JOINT = " | ";
const ABOUT =
  "Not known to be references, so mostly sums, dates and the like: read them over once and correct those that are.";
const MOST_LISTED = 60;
const MOST_COUNTED = 12;
/** Chinese has no blanks between its words. */
const WORD = String.raw`(?:\p{sc=Han}{1,4}|[^\s\p{sc=Han}]+)`;
const WORDS_BEFORE = new RegExp(String.raw`(?:${WORD}[^\S\n]*){0,2}$`, "u");
const WORD_BEHIND = new RegExp(String.raw`^[^\s\p{sc=Han}]*[^\S\n]*${WORD}?`, "u");
/** Longer than any two words are. */
const NEAR = 60;

interface Phrase extends OtherNumber {
  readonly numbers: readonly string[];
}

/** Those that stand close to each other share their words. */
function phrasesOf(places: readonly OtherNumber[]): Phrase[] {
  const phrases: Phrase[] = [];
  for (const { paragraph, text, start, end, isLikely } of places) {
    const [lead = ""] = WORDS_BEFORE.exec(text.slice(Math.max(0, start - NEAR), start)) ?? [];
    const [rest = ""] = WORD_BEHIND.exec(text.slice(end, end + NEAR)) ?? [];
    const last = phrases.at(-1);
    const joined =
      last?.paragraph === paragraph && start - lead.length <= last.end ? phrases.pop() : undefined;
    phrases.push({
      ...{ paragraph, text, end: end + rest.length },
      start: joined?.start ?? start - lead.length,
      isLikely: isLikely || joined?.isLikely === true,
      numbers: [...(joined?.numbers ?? []), text.slice(start, end)],
    });
  }
  return phrases;
}

/** Each phrase once. Of too many, those in tables and common words such as "a" are only counted. */
export function otherNumbers(places: readonly OtherNumber[]): string {
  const written = ({ text, start, end }: Phrase) => text.slice(start, end).trim();
  const phrases = [...new Map(phrasesOf(places).map((one) => [written(one), one])).values()];
  const counts = new Map<string, number>();
  for (const number of phrases.flatMap(({ numbers }) => numbers))
    counts.set(number, (counts.get(number) ?? 0) + 1);
  const isInTable = ({ paragraph }: Phrase) => nearest(paragraph, ["tbl"]) !== null;
  const groupOf = (one: Phrase) => (isInTable(one) ? 2 : one.isLikely ? 0 : 1);
  const countOf = ({ numbers }: Phrase) => Math.min(...numbers.map((number) => counts.get(number) ?? 0));
  const ranked = phrases.toSorted(
    (one, other) => groupOf(one) - groupOf(other) || countOf(one) - countOf(other),
  );
  const listed = new Set(ranked.slice(0, MOST_LISTED));
  const rest = ranked.slice(MOST_LISTED);
  const numbers = shortList([...new Set(rest.flatMap((one) => one.numbers))], MOST_COUNTED).join(", ");
  const more = `${rest.length} more, ${rest.filter(isInTable).length} of them in tables: search the text for ${numbers}`;
  return [
    ABOUT,
    ...phrases.filter((one) => listed.has(one)).map(written),
    ...(rest.length ? [more] : []),
  ].join(OTHERS_JOINT);
}
