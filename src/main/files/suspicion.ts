import { distinct } from "../../shared/values/index.ts";

/**
 * What speaks for a file's being private: words of a private file that it holds, or only the name or the size of one, or that a job
 * wrote it when it could read one. "unread" has such a name, and nobody has read it yet.
 */
export type Sign = "words" | "unread" | "name" | "size" | "time";

export interface Suspicion {
  /** The private file. */
  readonly original: string;
  readonly sign: Sign;
  /** Some of what both hold, so that the user knows it again and nobody else learns it. Only a sign of "words" has any. */
  readonly words: string;
}

const MOST_SHOWN = 3;

/** Null where a file holds no words of the private one. */
export function suspicionBy(words: readonly string[], original: string): Suspicion | null {
  return words.length > 0 ? { original, sign: "words", words: masked(words) } : null;
}

export const suspicionOf = (sign: Exclude<Sign, "words">, original: string): Suspicion => {
  return { original, sign, words: "" };
};

/** What merely resembles a private file stays open, and the user is asked. */
export const isClosing = ({ sign }: Pick<Suspicion, "sign">): boolean =>
  sign === "words" || sign === "unread";

const masked = (words: readonly string[]): string =>
  distinct(
    words.map((word) =>
      word
        .trim()
        .replace(/\s+/g, " ")
        .replace(/\p{N}(?:[\p{N}.,]*\p{N})?/gu, "#")
        .replace(/(\p{L})[\p{L}\p{M}]+/gu, "$1…"),
    ),
  )
    .slice(0, MOST_SHOWN)
    .join(", ");
