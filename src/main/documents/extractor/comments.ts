import { shorten } from "../../../shared/values/index.ts";
import { writePart } from "../document-parts.ts";
import { isWrittenForUser, titledPart } from "./markdown.ts";

const MAX_ANCHOR_CHARS = 240;
const MAX_COMMENT_CHARS = 1200;

export interface Comment {
  readonly id?: string;
  readonly author?: string | undefined;
  readonly date?: string;
  readonly page?: number;
  /** On the page, for one that is about no words. */
  readonly place?: string | undefined;
  /** What it is about: the marked words, or a cell's address. */
  readonly anchor?: string | undefined;
  /** What it does to the marked words, which may be all that it says. */
  readonly mark?: string | undefined;
  readonly text: string;
  /** The id of the comment that it answers. */
  readonly answers?: string | undefined;
  readonly isResolved?: boolean;
}

/** Of any kind of document. */
export interface Noted {
  readonly comments: readonly Comment[];
  /** In which mail addresses may stand. */
  readonly words: readonly string[];
}

/** Empty when none has a text or a mark. */
export function commentList(heading: string, comments: readonly Comment[]): string {
  const lines = comments.flatMap(
    ({ id, author, date, page, place, anchor = "", mark, text, answers, isResolved }, position) => {
      if (!text.trim() && (!mark || isWrittenForUser())) return [];
      if (isWrittenForUser()) return writePart({ comment: text.trim(), author, about: anchor.trim() });
      const facts = [
        `Comment ${id || position + 1}`,
        author && `author: ${author}`,
        date && `date: ${date}`,
        page && `page: ${page}`,
        place && `place: ${place}`,
        mark,
        answers && `answers comment ${answers}`,
        isResolved && "resolved",
      ];
      return [
        `- ${facts.filter(Boolean).join("; ")}`,
        ...(anchor.trim() ? [`  - Anchor: ${shorten(anchor, MAX_ANCHOR_CHARS)}`] : []),
        ...(text.trim() ? [`  - Text: ${shorten(text, MAX_COMMENT_CHARS)}`] : []),
      ];
    },
  );
  return titledPart(heading, lines);
}
