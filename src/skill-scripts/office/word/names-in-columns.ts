/*
 * Chinese lists have their names side by side with wide spaces between them, and the end of a line would part the letters of one.
 * At tab stops, a name without room goes to the next line as a whole.
 */
import type { IParagraphOptions } from "docx";
import { textWidth } from "../look.ts";
import { type Manuscript, plainText, type Span, textWidthOf } from "../text/manuscript.ts";
import { twips } from "./styles.ts";

/** In letters. */
const [INDENT, SPACE] = [2, 1];

const isLetter = (text: string) => /^\p{sc=Han}[。；]?$/u.test(text);

/** A name of two letters often has such a space within it, to be as wide as those of three. */
function namesIn(text: string): string[] {
  const names: string[] = [];
  for (const part of text.split(/\u3000+| {2,}/)) {
    const last = names.at(-1) ?? "";
    if (isLetter(last) && isLetter(part)) names.splice(-1, 1, `${last}\u3000${part}`);
    else names.push(part);
  }
  return names;
}

const lettersIn = (text: string) => textWidth(text) / 2;

/** Where names of that width begin. The space behind each stays, so that a phrase of several is still found, and a tab needs room. */
const columnsOf = (width: number, room: number): number[] => {
  const column = width + SPACE + 0.25;
  return Array.from({ length: Math.floor((room - INDENT) / column) }, (_, at) => INDENT + at * column);
};

/** A longer one goes on into the next column, and the last has none. */
function fitsAll(
  [first = "", ...names]: readonly string[],
  columns: readonly number[],
  room: number,
): boolean {
  let end = INDENT + lettersIn(first);
  return names.every((name) => {
    const start = columns.find((column) => column > end + SPACE) ?? INDENT;
    end = start + lettersIn(name);
    return end + SPACE < room;
  });
}

/** Null for a line that holds no such list, or has room for all of it. */
export function namesInColumns(
  line: readonly Span[],
  manuscript: Manuscript,
): { spans: Span[]; look: IParagraphOptions } | null {
  // The choices of a test have formulas, whose source is longer than what it shows.
  if (line.some(({ formula }) => formula)) return null;
  const text = plainText(line).trim();
  const room = textWidthOf(manuscript) / manuscript.size;
  const all = namesIn(text);
  // What says whose names they are stands before the first.
  const names = all.slice(1);
  const isList = names.length > 2 && names.every((name) => /^[^，。；！？_]+[。；]?$/u.test(name));
  if (!isList || lettersIn(text) + INDENT <= room) return null;
  const widths = names.map(lettersIn).sort((one, other) => one - other);
  const columns = [widths[Math.floor(widths.length / 2)], widths.at(-1)]
    .map((width = 0) => columnsOf(width, room))
    .find((some) => some.length > 1 && fitsAll(all, some, room));
  if (!columns) return null;
  // LibreOffice begins a line with the tab that ended the one above, and Word ends that one with it, where no letter has room.
  const stops = [INDENT + 0.05, ...columns.slice(1), room - 0.1];
  return {
    spans: line.map((span) => ({ ...span, text: namesIn(span.text).join("\u3000\t") })),
    look: {
      alignment: "left",
      indent: { left: twips(INDENT * manuscript.size), firstLine: 0, firstLineChars: 0 },
      tabStops: stops.map((letters) => ({ type: "left", position: twips(letters * manuscript.size) })),
    },
  };
}
