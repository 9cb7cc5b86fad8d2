/**
 * Digits may stand alone, but a letter or roman number needs a dot or bracket behind it, so "a" is
 * none.
 */
const CLAUSE_NUMBER = /^(?:§ ?)?\(?(?:\d{1,3}(?:\.\d{1,3})*|(?:\p{L}|[ivx]{2,5})(?=[.)]))[.)]*$/iu;

/** As in "12.", "12.1", "§ 3" or "(a)". */
export const isClauseNumber = (text: string): boolean => CLAUSE_NUMBER.test(text);
