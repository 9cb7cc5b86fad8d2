const BEGIN = "\u2068";
const BEGIN_LEFTWARD = "\u2067";

/** A name or a path that keeps its own direction inside a sentence, and does not turn the words around it. */
export const isolated = (text: string): string => `${BEGIN}${text}\u2069`;

/** Behind the name of an Arabic folder, a date in a file's name would turn around. */
export const withNamesIsolated = (path: string): string => path.replace(/[^/\\]+/g, (name) => isolated(name));

/** A path for a sentence. One that begins in an Arabic folder is read from the right, as its names are. */
export function isolatedPath(path: string): string {
  const isLeftward = /^\P{L}*\p{sc=Arab}/u.test(path);
  return `${isLeftward ? BEGIN_LEFTWARD : BEGIN}${withNamesIsolated(path)}\u2069`;
}

/**
 * Among words that run from the right, a path would have its first slash at its end. A list of isolated names runs as the
 * sentence does.
 */
export const eachIsolated = (values: Readonly<Record<string, unknown>>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(values).map(([name, value]) => {
      const isDone = value == null || /^[\u2067\u2068]/.test(String(value));
      return [name, isDone ? value : isolated(String(value))];
    }),
  );
