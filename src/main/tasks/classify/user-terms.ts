/**
 * Finds the words in a request that look like names from code, and tests single terms for the
 * same.
 */
const MAX_TERMS = 8;
const CANDIDATE = /[A-Za-z][\w-]{1,40}/g;
const SHORT_TECHNICAL_TERM = /[\d_-]|(?:sdk|api|cli|tcp|ws)$|^(?:im|cst)$/i;
const USER_TERM_STOPWORDS = new Set(
  "the and for with from this that what why how code test file node".split(" "),
);

/**
 * Lets short words through only by their shape: "foo" fails, while "FOO", "ws" and "v2" pass.
 */
const isTechnical = (word: string) =>
  word.length >= 4 || word === word.toUpperCase() || SHORT_TECHNICAL_TERM.test(word);

/** The words of a request that may name something in the workspace, as the user spelled them first. */
export function extractExplicitUserTerms(text: string): string[] {
  const terms = new Map<string, string>();
  for (const [word] of text.matchAll(CANDIDATE)) {
    // "Router" and "router" share one key, so the later spelling is dropped.
    const key = word.toLowerCase();
    if (isTechnical(word) && !USER_TERM_STOPWORDS.has(key) && !terms.has(key)) terms.set(key, word);
    if (terms.size === MAX_TERMS) break;
  }
  return [...terms.values()];
}

export const isCodebaseTechnicalTerm = (term: string): boolean =>
  /^im$|(?:sdk|api|cli)$|\w(?:service|server|client|gateway|runtime|router|engine)$/i.test(term);
