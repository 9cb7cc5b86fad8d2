import { countWords } from "../../shared/word-count/index.ts";
import { shortList } from "./short-list.ts";
import { shortened } from "./word/blocks.ts";

/** A form seldom limits a name or a number. */
const FEWEST_WORDS = 10;
const MAX_LISTED = 20;

/** Many forms allow an answer so many words or characters only, and the agent can't count its own. Of several records, the longest counts. */
export function lengthsOf(...records: readonly unknown[]): { lengths?: string[] } {
  const longest = new Map<string, string>();
  for (const [name, text] of records.flatMap((record) => textsIn(record)))
    if (text.length > (longest.get(name)?.length ?? 0)) longest.set(name, text);
  const lengths = [...longest].flatMap(([name, text]) => {
    const words = countWords(text);
    return words < FEWEST_WORDS ? [] : `${shortened(name)}: ${words} words, ${[...text].length} characters`;
  });
  return lengths.length > 0 ? { lengths: shortList(lengths, MAX_LISTED) } : {};
}

function textsIn(value: unknown, name = ""): (readonly [name: string, text: string])[] {
  if (typeof value === "string") return [[name, value]];
  return Object.entries(value ?? {}).flatMap(([key, one]) => textsIn(one, name ? `${name}.${key}` : key));
}
