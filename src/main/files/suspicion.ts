/**
 * What speaks for a file's being private: that it says what a private file says, or only that it has the name or the size of one.
 * "unread" has such a name, and nobody has read it yet.
 */
export type Sign = "words" | "unread" | "name" | "size";

export interface Suspicion {
  /** The private file. */
  readonly original: string;
  readonly sign: Sign;
}

/** What merely resembles a private file stays open, and the user is asked. */
export const isClosing = ({ sign }: Pick<Suspicion, "sign">): boolean =>
  sign === "words" || sign === "unread";
