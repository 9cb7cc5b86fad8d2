/* What people have added to a PDF: entries in its form, typed notes, and comments. None of it is in the page's text. */

import type { PDFPageProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { fieldsOf, type LooseRecord, listOf, textOf } from "../../../shared/values/index.ts";
import type { Comment } from "./comments.ts";
import { ourWords, titledPart } from "./markdown.ts";
import type { PlacedText } from "./placed-text.ts";

export const FORM_NOTE =
  "[A form. What stands in its fields is given in square brackets at its place: [x] is a ticked box, [ ] one that is not ticked, [___] an empty field.]";

/** A piece of a page's text in reading order. */
export interface Piece {
  readonly placed: PlacedText;
  readonly endsLine: boolean;
  /** Added by a person, so that it needs a blank on both sides. */
  readonly isEntry?: boolean;
}

interface Box {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

interface Entry extends Box {
  readonly text: string;
  /** Who typed it and where, for one without words beside it, as on a drawing. */
  readonly origin?: string;
}

export interface Additions {
  readonly entries: readonly Entry[];
  readonly comments: readonly Comment[];
  readonly links: readonly Link[];
  readonly isForm: boolean;
}

export interface Link {
  readonly text: string;
  readonly address: string;
  readonly page?: number;
}

/** A link may describe where it leads. */
const NO_COMMENTS = new Set(["Widget", "FreeText", "Popup", "Link"]);

/** Most people who mark words write nothing to that. */
const MARKS: Readonly<Record<string, string>> = {
  Highlight: "highlighted",
  Underline: "underlined",
  Squiggly: "underlined",
  StrikeOut: "struck out",
  Caret: "text to insert at this place",
};
const DRAWN = new Set(["Ink", "Line", "Square", "Circle", "Polygon", "PolyLine", "Stamp"]);
const DRAWING = "a drawing, handwriting or a stamp: look at the page";

const EMPTY_FIELD = "[___]";

export async function readAdditions(page: PDFPageProxy, pieces: readonly Piece[]): Promise<Additions> {
  const viewport = page.getViewport({ scale: 1 });
  const seen = (await page.getAnnotations())
    .map(fieldsOf)
    // Some programs hide each answer to a comment on the page, since they list it below that.
    .filter(({ hidden, noView, inReplyTo }) => (hidden !== true || inReplyTo) && noView !== true);
  const boxOf = ({ rect }: LooseRecord): Box => boxAt(listOf(rect).map(Number));
  const boxAt = ([x1 = 0, y1 = 0, x2 = 0, y2 = 0]: readonly number[]): Box => {
    const [one = 0, two = 0] = viewport.convertToViewportPoint(x1, y1);
    const [three = 0, four = 0] = viewport.convertToViewportPoint(x2, y2);
    return {
      left: Math.min(one, three),
      right: Math.max(one, three),
      top: Math.min(two, four),
      bottom: Math.max(two, four),
    };
  };
  // A page may be drawn in any size, and a share of it is true in each.
  const placeOf = (annotation: LooseRecord): string => {
    const { left, right, top, bottom } = boxOf(annotation);
    const percent = (one: number, other: number, whole: number) => Math.round((50 * (one + other)) / whole);
    return `${percent(left, right, viewport.width)}% from the left, ${percent(top, bottom, viewport.height)}% from the top`;
  };
  const fields = seen.filter(({ subtype }) => subtype === "Widget");
  const typed = seen.filter(({ subtype }) => subtype === "FreeText");
  const entries = [
    ...fields.map((field) => ({ ...boxOf(field), text: entryOf(field) })),
    ...typed.map((note) => ({
      ...boxOf(note),
      text: contentOf(note) && `[${contentOf(note)}]`,
      origin: [authorOf(note) && `typed by ${authorOf(note)}`, placeOf(note)].filter(Boolean).join(", "),
    })),
  ];
  const anchorOf = (annotation: LooseRecord): string => {
    const { left, right, ...lines } = boxOf(annotation);
    if (annotation.subtype === "Caret")
      return textWithin({ ...lines, left: left - BESIDE_CARET, right: right + BESIDE_CARET }, pieces);
    // Marked words may go on in the next line, with a box in each.
    const corners = Array.from((annotation.quadPoints ?? []) as ArrayLike<number>);
    const boxes = corners.flatMap((_, at) => (at % 8 ? [] : [corners.slice(at, at + 8)]));
    return boxes
      .map(([x1 = 0, y1 = 0, x2 = 0, , , y2 = 0]) => textWithin(boxAt([x1, y1, x2, y2]), pieces))
      .join(" ");
  };
  const comments = commentsAmong(seen, anchorOf, placeOf);
  const links: Link[] = [];
  for (const annotation of seen.filter(({ subtype, url }) => subtype === "Link" && url)) {
    const [address, text] = [textOf(annotation.url), textWithin(boxOf(annotation), pieces)];
    const last = links.at(-1);
    // One that goes on in the next line has a box there too.
    if (last?.address === address) links.splice(-1, 1, { address, text: `${last.text} ${text}`.trim() });
    else links.push({ address, text });
  }
  return { entries: entries.filter(({ text }) => text), comments, links, isForm: fields.length > 0 };
}

/** Some words on each side of a caret, in points. */
const BESIDE_CARET = 60;

function commentsAmong(
  annotations: readonly LooseRecord[],
  anchorOf: (annotation: LooseRecord) => string,
  placeOf: (annotation: LooseRecord) => string,
): Comment[] {
  // Words that others are to replace are struck out, and the new ones lie in a caret beside them. Each gets the text of both.
  const isCaret = ({ subtype }: LooseRecord) => subtype === "Caret";
  const carets = new Set(annotations.filter(isCaret).map(({ id }) => id));
  const joined = annotations.filter(({ replyType }) => replyType === "Group");
  const pairs = joined.filter((one) => isCaret(one) || carets.has(one.inReplyTo));
  const inPairs = new Set(pairs.flatMap(({ id, inReplyTo }) => [id, inReplyTo]));
  const notes = annotations.filter(
    (one) => !NO_COMMENTS.has(textOf(one.subtype)) && !(isCaret(one) && inPairs.has(one.id)),
  );
  const comments = notes.map((one): Comment => {
    const text = contentOf(one);
    const isDrawn = DRAWN.has(textOf(one.subtype)) && !text;
    const answers = joined.includes(one) ? "" : textOf(one.inReplyTo);
    const anchor = anchorOf(one);
    return {
      id: textOf(one.id),
      answers,
      author: authorOf(one),
      date: dateText(textOf(one.modificationDate)),
      anchor,
      // One drawing may have many strokes, and an answer lies where the question does.
      place: anchor.trim() || isDrawn || answers ? undefined : placeOf(one),
      mark: isDrawn
        ? DRAWING
        : inPairs.has(one.id) && text
          ? "to be replaced by this text"
          : MARKS[textOf(one.subtype)],
      text,
    };
  });
  // Each stroke of a handwritten word may be one.
  const isFurtherStroke = (one: Comment) =>
    one.mark === DRAWING &&
    comments.find(({ mark, author }) => mark === DRAWING && author === one.author) !== one;
  return comments.filter((one) => (one.text || one.mark) && !isFurtherStroke(one));
}

/** Those of all pages, with numbers in place of the file's own names for them. */
export function numbered(comments: readonly Comment[]): Comment[] {
  const numbers = new Map(comments.map(({ id }, index) => [id, String(index + 1)]));
  return comments.map((comment, index) => ({
    ...comment,
    id: String(index + 1),
    answers: comment.answers && numbers.get(comment.answers),
  }));
}

const MAX_LINKS = 60;

/** Those whose address is not what the page shows. A saved web page may have hundreds. */
export function linkList(links: readonly Link[]): string {
  const bare = (text: string) =>
    text.replace(/^(?:https?:\/\/|mailto:|tel:)?(?:www\.)?|\s|\/$/gi, "").toLowerCase();
  const hidden = links.filter(({ text, address }) => !bare(text).includes(bare(address)));
  const lines = hidden.slice(0, MAX_LINKS).map(({ text, address, page }) => {
    const place = [text && `"${text}"`, page && `page ${page}`].filter(Boolean).join(", ");
    return `- ${place ? `${place}: ` : ""}${address}`;
  });
  const more = hidden.length - lines.length;
  return titledPart("## Links", more > 0 ? [...lines, `- ${more} more`] : lines);
}

const contentOf = (annotation: LooseRecord): string => textOf(fieldsOf(annotation.contentsObj).str).trim();
const authorOf = (annotation: LooseRecord): string => textOf(fieldsOf(annotation.titleObj).str);

/** "D:20240301093000Z" as "2024-03-01". */
const dateText = (stored: string): string => stored.replace(/^D:(\d{4})(\d\d)(\d\d).*$/s, "$1-$2-$3");

/** Empty for what takes no entry. */
function entryOf(field: LooseRecord): string {
  const { fieldValue, options } = field;
  if (field.checkBox === true) return tick(isTicked(fieldValue, field.exportValue));
  if (field.radioButton === true) return tick(fieldValue !== null && fieldValue === field.buttonValue);
  if (field.fieldType === "Sig") return "[signature field]";
  if (field.fieldType !== "Tx" && field.fieldType !== "Ch") return "";
  const shown = [fieldValue].flat().map((value) => {
    const option = listOf(options)
      .map(fieldsOf)
      .find(({ exportValue }) => exportValue === value);
    return textOf(option?.displayValue) || textOf(value);
  });
  const text = shown.join("; ").replace(/\r\n?/g, "\n").trim();
  return text ? `[${text}]` : EMPTY_FIELD;
}

const tick = (isTicked: boolean): string => (isTicked ? "[x]" : "[ ]");

/** Boxes of one name share their value, and each has its own word for "ticked", unless its writer left that out. */
const isTicked = (value: unknown, ownValue: unknown): boolean =>
  Boolean(value) && value !== "Off" && (ownValue === undefined || value === ownValue);

/** The words of the page that lie in a marked area. */
function textWithin({ left, right, top, bottom }: Box, pieces: readonly Piece[]): string {
  return pieces
    .filter(
      ({ placed }) => placed.y > top && placed.y <= bottom + 1 && placed.left < right && placed.right > left,
    )
    .map(({ placed }) => placed.text.slice(indexAt(placed, left), indexAt(placed, right)).trim())
    .join(" ");
}

/** The nearest word boundary, since all letters are taken to be equally wide. */
function indexAt({ text, left, right }: PlacedText, x: number): number {
  if (x <= left) return 0;
  if (x >= right) return text.length;
  const guess = Math.round(((x - left) / (right - left)) * text.length);
  const boundaries = [...text.matchAll(/\s+|$/g)].map(({ index }) => index);
  const distance = (index: number) => Math.abs(index - guess);
  return boundaries.reduce((nearest, index) => (distance(index) < distance(nearest) ? index : nearest), 0);
}

/** Each entry goes behind the words that stand left of it, else above the line that follows below. */
export function withEntries(pieces: readonly Piece[], entries: readonly Entry[]): Piece[] {
  const result = [...pieces];
  for (const entry of [...entries].sort((one, other) => one.top - other.top || one.left - other.left)) {
    const { text, origin } = entry;
    const isAlone = origin && !pieces.some(isBeside(entry));
    place(isAlone ? { ...entry, text: text + ourWords(` (${origin})`) } : entry, result);
  }
  return result;
}

const isBeside =
  ({ top, bottom }: Box) =>
  ({ placed }: Piece): boolean =>
    placed.text.trim() !== "" && placed.y > top && placed.y <= bottom + placed.fontSize / 4;

function place(entry: Entry, pieces: Piece[]): void {
  const { text, left, right, top, bottom } = entry;
  const own = (piece: Piece | undefined): PlacedText => {
    const y = piece?.placed.y ?? bottom;
    return { text, left, right, y, lastY: y, lineCount: 1, fontSize: piece?.placed.fontSize ?? bottom - top };
  };
  const beside = pieces.filter(isBeside(entry));
  const before = beside
    .filter(({ placed }) => placed.left < left)
    .sort((a, b) => b.placed.left - a.placed.left)[0];
  if (before) {
    const at = pieces.indexOf(before);
    const cut = indexAt(before.placed, left);
    const [head, tail] = [before.placed.text.slice(0, cut).trimEnd(), before.placed.text.slice(cut)];
    if (!tail.trim()) {
      pieces.splice(
        at,
        1,
        { ...before, endsLine: false },
        { placed: own(before), endsLine: before.endsLine, isEntry: true },
      );
      return;
    }
    // The labels on both sides of the field were drawn as one text.
    pieces.splice(
      at,
      1,
      { placed: { ...before.placed, text: head, right: left }, endsLine: false },
      { placed: own(before), endsLine: false, isEntry: true },
      { placed: { ...before.placed, text: tail.trimStart(), left: right }, endsLine: before.endsLine },
    );
    return;
  }
  const [after] = beside.sort((a, b) => a.placed.left - b.placed.left);
  if (after) {
    pieces.splice(pieces.indexOf(after), 0, { placed: own(after), endsLine: false, isEntry: true });
    return;
  }
  const below = pieces.findIndex(({ placed }) => placed.text.trim() && placed.y > bottom);
  pieces.splice(below < 0 ? pieces.length : below, 0, { placed: own(undefined), endsLine: true });
}
