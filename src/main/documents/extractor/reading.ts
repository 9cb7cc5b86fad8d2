import { RECOGNISED_NOTE } from "../recognised-parts.ts";
import { DUE_VARIABLE } from "../scan-progress.ts";
import { advice, joinParts, ourWords } from "./markdown.ts";

const DAMAGED_PART =
  "[This could not be read: it is damaged, or too large. Its content is not known: tell the user, and ask for another copy.]";

/** What the extraction script has found in a file. */
export interface Reading {
  readonly text: string;
  /** Parts that could not be read, or not with certainty: "pages 3, 7". Empty when all was read. */
  readonly unread: string;
  /** Whether typed words stand on each of them too, as over the photo on a cover. */
  readonly isUnreadTyped?: boolean;
  /** Of a Word file. Its text has more of them, such as deleted ones and our marks. */
  readonly words?: WordCount;
  /** Of a text that is not written in UTF-8. */
  readonly encoding?: string;
}

export interface WordCount {
  readonly all: number;
  readonly inNotes: number;
}

/** Null when it fails: what is wrong with one page or picture must not cost the others. */
export const unlessItFails = <Result>(work: Promise<Result>): Promise<Result | null> =>
  work.catch((error: unknown) => {
    console.error(String(error));
    return null;
  });

/** Under their names. Those without content are left out. */
export async function readEachPart<Part>(
  parts: readonly (readonly [name: string, part: Part])[],
  read: (part: Part) => Promise<string>,
): Promise<Reading> {
  const texts: string[] = [];
  const unread: string[] = [];
  for (const [name, part] of parts) {
    const content = await unlessItFails(read(part));
    if (content === null) unread.push(name);
    if (content !== "") texts.push(joinParts([ourWords(`## ${name}`), content ?? ourWords(DAMAGED_PART)]));
  }
  return { text: joinParts(texts), unread: unread.join(", ") };
}

export const wholly = (text: string): Reading => ({ text, unread: "" });

/** Stands for a number or a word that was not recognised with certainty: a wrong one would look right. */
export const UNREAD_FIGURE = "[?]";

/** Stands behind a word or a Chinese sign that the recogniser hardly knows, such as a name. It may well be right, so it is kept. */
export const GUESSED = "(?)";

const GUESSED_NOTE = `[${GUESSED} stands behind a word or a Chinese sign that may be another one of like shape. Names that differ only there may be one name. Look at the picture for it if you can see pictures. Otherwise tell the user which names and places to check, and to compare all names with the paper in any case, since a wrong one may have no mark.]`;

const UNREAD_FIGURES_NOTE = `[${UNREAD_FIGURE} stands for a number or a word that could not be read. Look at the picture for it if you can see pictures. Otherwise ask for it or for a clearer photo, and never guess it.]`;

/** With cents or a currency, or of three digits, since its point may have been lost. No date as in 17.06.2026. */
const AMOUNT = /\p{Sc} ?\d|\d[.,]\d\d(?!\d|[.,]\d)|(?<!\d)(?!(?:19|20)\d\d(?!\d))\d{3}/u;
/** A digit that has lost a part is another one, and nothing on the picture tells. */
const AMOUNTS_NOTE =
  "[A fold or a stain can change a digit, or take some away, without a mark. If you cannot see the picture, add up the amounts that have a total. Where they disagree, or where nothing confirms an amount, tell the user to check it on the paper.]";

const READ_ONCE_NOTE =
  "[Not all of this was read a second time, which finds misread figures. So a wrong one may have no mark.]";

/** So that a wrong digit is not taken for the document's own. */
export const withRecognisedNote = (text: string, isReadTwice: boolean): string =>
  joinParts([
    advice(RECOGNISED_NOTE, "[scan]"),
    isReadTwice ? "" : advice(READ_ONCE_NOTE),
    AMOUNT.test(text) || text.includes(UNREAD_FIGURE) ? advice(AMOUNTS_NOTE) : "",
    text.includes(UNREAD_FIGURE) ? advice(UNREAD_FIGURES_NOTE) : "",
    text.includes(GUESSED) ? advice(GUESSED_NOTE) : "",
    text.replaceAll(UNREAD_FIGURE, ourWords(UNREAD_FIGURE)).replaceAll(GUESSED, ourWords(GUESSED)),
  ]);

/** Of a picture whose characters are recognised. */
export const MAX_EDGE_PIXELS = 4000;

/** The script is ended after 180 s, and what was read by then would be lost with it. */
export const LAST_END_SECONDS = Number(process.env[DUE_VARIABLE]) || 170;
export const LAST_START_SECONDS = Math.min(140, LAST_END_SECONDS);

/** "pages 3, 7-12" */
export const pagesText = (numbers: readonly number[]): string =>
  `${numbers.length > 1 ? "pages" : "page"} ${rangesText(numbers)}`;

/** "3, 7-12" */
export function rangesText(numbers: readonly number[]): string {
  const ranges: [first: number, last: number][] = [];
  for (const number of numbers) {
    const range = ranges.at(-1);
    if (range && range[1] === number - 1) range[1] = number;
    else ranges.push([number, number]);
  }
  return ranges.map(([first, last]) => (first === last ? `${first}` : `${first}-${last}`)).join(", ");
}
