const BEGIN = "\u2068";

/** A name or a path that keeps its own direction inside a sentence, and does not turn the words around it. */
export const isolated = (text: string): string => `${BEGIN}${text}\u2069`;

/** Behind the name of an Arabic folder, a date in a file's name would turn around. */
export const withNamesIsolated = (path: string): string => path.replace(/[^/\\]+/g, (name) => isolated(name));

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
