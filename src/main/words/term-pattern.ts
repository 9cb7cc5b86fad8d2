/**
 * Builds the regular expression source for one term of a word list. A leading "=" asks for the
 * bare word; otherwise a Latin letter at either end of the term gets a boundary on that side, and
 * one at the end also lets the usual English endings follow.
 */
const LATIN = "a-zà-öø-ÿ";
const STARTS_LATIN = new RegExp(`^[${LATIN}]`);
const ENDS_LATIN = new RegExp(`[${LATIN}]$`);
/** Words this short take no endings: "a" would match "as". */
const SHORTEST_STEM = 3;

const literal = (text: string) =>
  text
    .replace(/[.*+?^${}()|[\]\\]/g, "\\$&")
    .replace(/\s+/g, "\\s+")
    .replaceAll("'", "['’]");

function withEndings(term: string): string {
  const word = /[a-z]*$/.exec(term)?.[0] ?? "";
  if (word.length < SHORTEST_STEM) return literal(term);
  const stem = literal(term.slice(0, -1));
  if (word.endsWith("e")) return `${stem}(?:e(?:s|d|ly|ments?)?|ings?)`;
  if (/[^aeiou]y$/.test(word)) return `${stem}(?:y(?:ing)?|ie[sd])`;
  const plural = /(?:[sxzo]|[cs]h)$/.test(word) ? "e?s" : "s";
  // For "debug" this gives `g?`, so that the ending `g?(?:ed|ings?)` takes "debugging" as well as
  // a single consonant.
  const doubled = /[aeiou][bdglmnprt]$/.test(word) ? `${word.at(-1)}?` : "";
  return `${literal(term)}(?:${plural}|${doubled}(?:ed|ings?)|ly|ments?)?`;
}

/** The source of a regular expression for one term; `Entry` states the rules. */
export function termPattern(written: string): string {
  const term = written.trim().toLowerCase();
  if (term.length > 1 && term.startsWith("="))
    return `(?<![${LATIN}\\d_])${literal(term.slice(1))}(?![${LATIN}\\d_])`;
  const start = STARTS_LATIN.test(term) ? `(?<![${LATIN}])` : "";
  return start + (ENDS_LATIN.test(term) ? `${withEndings(term)}(?![${LATIN}])` : literal(term));
}
