/** A name or a path that keeps its own direction inside a sentence, and does not turn the words around it. */
export const isolated = (text: string): string => `\u2068${text}\u2069`;
