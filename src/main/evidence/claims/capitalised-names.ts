import WORDS from "./entity-words.json" with { type: "json" };

const wordsOf = (rows: readonly string[]) => new Set(rows.flatMap((row) => row.split(" ")));
const OPENERS = wordsOf(WORDS.openers);
const NOT_NAMES = wordsOf(WORDS.notNames);

/** Up to five capitalised words. A full stop belongs to a word only inside it, so no run crosses a sentence's end. */
const WORD = "[A-Z](?:[\\p{Script=Latin}\\d&-]|\\.(?=[\\p{Script=Latin}\\d])){1,30}";
const CAPITALISED_RUN = new RegExp(`(?<![\\p{Script=Latin}\\d])${WORD}(?: +${WORD}){0,4}`, "gu");
const BEFORE_SENTENCE = /(?:^|[.!?:|(["“>+—–-]|^\d{1,3}\))\s*$/;
const PLAIN_WORD = /^[A-Z][a-z-]+$/;

const isOrdinary = (word: string) => OPENERS.has(word.toLowerCase()) || NOT_NAMES.has(word.toLowerCase());

/** Whether a label is only words such as "Key Findings" or "价格". */
export const isOrdinaryLabel = (label: string): boolean => label.split(/\s+/).every(isOrdinary);

/** The names in a line of prose, without the "In" or "However" before them. */
export function capitalisedNames(line: string): string[] {
  return [...line.matchAll(CAPITALISED_RUN)].flatMap(({ 0: run, index }) => {
    // Any word has a capital there, so only its shape could make it a name.
    const opensSentence = BEFORE_SENTENCE.test(line.slice(Math.max(0, index - 8), index));
    if (opensSentence && PLAIN_WORD.test(run)) return [];
    // "Paris-based" is Paris.
    const words = run.replace(/-[a-z]+$/, "").split(/ +/);
    const first = words.findIndex((word) => !OPENERS.has(word.toLowerCase()));
    return first < 0 ? [] : [words.slice(first).join(" ")];
  });
}
