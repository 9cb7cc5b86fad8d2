import { partsInOrder } from "../../../shared/text-direction/index.ts";

const BEGIN = "\u2068";
const BEGIN_LEFTWARD = "\u2067";

/** A name or a path that keeps its own direction inside a sentence, and does not turn the words around it. */
export const isolated = (text: string): string => `${BEGIN}${withCodesInOrder(text)}\u2069`;

/** Behind Arabic letters, the parts of 2027-001 would change places, and a line could end between them. */
const withCodesInOrder = (text: string): string =>
  (hasArabic(text) ? partsInOrder(text) : [text])
    .map((part, index) => (index % 2 ? `\u2066\u202d${part.replaceAll("-", "-\u2060")}\u202c\u2069` : part))
    .join("");

export const hasArabic = (text: string) => /\p{sc=Arab}/u.test(text);

/** Behind the name of an Arabic folder, a date in a file's name would turn around. */
export const withNamesIsolated = (path: string): string => path.replace(/[^/\\]+/g, (name) => isolated(name));

/** A path for a sentence. One that begins in an Arabic folder is read from the right, as its names are. */
export function isolatedPath(path: string): string {
  const isLeftward = /^\P{L}*\p{sc=Arab}/u.test(path);
  return `${isLeftward ? BEGIN_LEFTWARD : BEGIN}${withNamesIsolated(path)}\u2069`;
}

/**
 * Among words that run from the right, a path would have its first slash at its end, and an Arabic name takes what
 * follows it in another sentence along. A list of isolated names runs as the sentence does, and so do the marks around a
 * quoted one: an element with nothing but another one in it would run from the left.
 */
export const eachIsolated = (
  values: Readonly<Record<string, unknown>>,
  isFromRight: boolean,
): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(values).map(([name, value]) => {
      const text = String(value ?? "");
      const isOpen = !/^[^\p{L}\p{N}]*[\u2067\u2068]/u.test(text) && (isFromRight || hasArabic(text));
      return [name, value != null && isOpen ? isolated(text) : value];
    }),
  );
