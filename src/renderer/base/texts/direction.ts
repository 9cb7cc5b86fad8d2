/** A name or a path that keeps its own direction inside a sentence, and does not turn the words around it. */
export const isolated = (text: string): string => `\u2068${text}\u2069`;

/** Among words that run from the right, a path would have its first slash at its end. */
export const eachIsolated = (values: Readonly<Record<string, unknown>>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(values).map(([name, value]) => [name, value == null ? value : isolated(String(value))]),
  );
