/**
 * What speaks for a file's being private: that it says what a private file says, that it is the same form with other entries, or only
 * that it has the name or the size of one. What is "shared" says of a private file what files that are meant for others say too. "unread" has such a name, and nobody has read it yet. "job" was written by one that could read
 * a private file without text, and "told" and "unjudged" by a conversation that knows one: it tells of that, or nobody has said yet whether
 * it does. What is "ordered" tells of it as the user has asked, where everybody could read before. "again" is open, since what it was closed
 * for is gone.
 */
export const SIGNS = [
  "words",
  "form",
  "unread",
  "job",
  "told",
  "unjudged",
  "ordered",
  "again",
  "shared",
  "name",
  "size",
] as const;
export type Sign = (typeof SIGNS)[number];

export interface Suspicion {
  /** The private file. */
  readonly original: string;
  readonly sign: Sign;
}

/** What merely resembles a private file stays open, and the user is asked. */
export const isClosing = ({ sign }: Pick<Suspicion, "sign">): boolean =>
  !["ordered", "again", "shared", "name", "size"].includes(sign);
