const BEGIN = "\u2068";

/** A name or a path that keeps its own direction inside a sentence, and does not turn the words around it. */
export const isolated = (text: string): string => `${BEGIN}${text}\u2069`;

/**
 * Among words that run from the right, a path would have its first slash at its end. A list of isolated names runs as the
 * sentence does.
 */
export const eachIsolated = (values: Readonly<Record<string, unknown>>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(values).map(([name, value]) => {
      const isDone = value == null || String(value).startsWith(BEGIN);
      return [name, isDone ? value : isolated(String(value))];
    }),
  );
