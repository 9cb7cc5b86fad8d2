import type { CodedMessage } from "../values/index.ts";

/** Notes on files that were closed to other conversations, though nobody can name a private file that was read for them. */
const UNSURE: ReadonlySet<string> = new Set(["privatePlaceToldHere", "privatePlaceUnjudged"]);
export const isUnsurelyClosed = ({ code }: CodedMessage): boolean => UNSURE.has(code);

/** Whether one press may open what the notes below an answer call closed. What surely comes from a private file takes more than that. */
export const mayBeOpened = (notes: readonly CodedMessage[]): boolean =>
  notes.some(isUnsurelyClosed) && !notes.some(({ code }) => code === "privatePlaceTold");
