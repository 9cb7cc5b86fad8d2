/*
 * Lines that leave room among words that are printed already: "　　年　月　日", "    days", "from ____ to ____". Each is one
 * place, whose printed words stay.
 */
import { unitsOf } from "./differences.ts";

/** Wider than between two words, or between the marks of a date. */
const ROOM = String.raw`(?:[\p{Zs}\t_]{2,}|\u3000|\.{4,}|…{2,}|(?<=[/.–-])\p{Zs}(?=[/.–-]))`;
const ROOMS = new RegExp(ROOM, "gu");
/** The marks and the century of a date belong to its room: an answer has its own. */
const WHOLE_ROOM = new RegExp(String.raw`[\s\p{Nd}_.…,:/–-]*${ROOM}[\s\p{Nd}_.…,:/–-]*`, "gu");
const BEGINS_WITH_ROOM = new RegExp(String.raw`^[\s.:/–-]*${ROOM}`, "u");
const CENTRED = /^\p{Zs}+[^\p{Zs}].*[^\p{Zs}]\p{Zs}+$/su;
const ROOM_OR_MARK = String.raw`(?:${ROOM}|\p{Zs}[/.–-])`;
const SEVERAL_ROOMS = new RegExp(`${ROOM_OR_MARK}.*${ROOM_OR_MARK}`, "su");
/** The colon of a time has no word before it. */
const END_OF_LABEL = /(?<=[\p{L}\p{M})）]\p{Zs}?)[:：]/gu;
const LETTER = /\p{L}/u;
/** Between Chinese words and a number, no blank stands. */
const NEEDS_BLANK = /(?!\p{sc=Han})[\p{L}\p{M}]/u;

export interface PrintedLine {
  /** What stands before its colon. */
  readonly label: string;
  readonly start: number;
  readonly text: string;
}

export const beginsWithRoom = (text: string): boolean => BEGINS_WITH_ROOM.test(text) && isToFillIn(text);

/** What stands behind each label of a paragraph, and before the first, where that is a line to fill in rather than a text. */
export function printedLinesIn(paragraph: string): PrintedLine[] {
  const lines: PrintedLine[] = [];
  let [label, start] = ["", 0];
  for (const end of [...Array.from(paragraph.matchAll(END_OF_LABEL), ({ index }) => index), undefined]) {
    const text = paragraph.slice(start, end);
    // The last room sets the next label apart.
    const apart = end === undefined ? undefined : [...text.matchAll(ROOMS)].at(-1);
    const length = end === undefined ? text.length : (apart?.index ?? 0);
    const line = { label: label.split("\n").at(-1)?.trim() ?? "", start, text: text.slice(0, length) };
    if (isToFillIn(line.text)) lines.push(line);
    [label, start] = [text.slice(length), (end ?? 0) + 1];
  }
  return lines;
}

/** An indented text, or one with a gap in it, has far more letters than room. One between two rooms is only centred. */
function isToFillIn(text: string): boolean {
  const rooms = text.match(ROOMS) ?? [];
  // A Chinese blank is as wide as two.
  const width = rooms.join("").replaceAll("\u3000", "  ").length;
  const letters = text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;
  const isCentred = rooms.length === 2 && CENTRED.test(text);
  return rooms.length > 0 && /\S/.test(text) && !isCentred && letters <= 2 * width;
}

/** With one alone, the words behind it may be an answer that blanks have put in line with others. */
export const hasSeveralRooms = (text: string): boolean => SEVERAL_ROOMS.test(text);

export const hasPrintedWords = (line: string): boolean => line.split(WHOLE_ROOM).some(Boolean);

/** Null when it isn't certain where in the line the answer belongs. */
export function withPrintedWords(line: string, answer: string): string | null {
  const printed = line.split(WHOLE_ROOM);
  let rest = answer.replace(/\s/g, "");
  const isWhole = printed.every((words) => {
    const own = words.replace(/\s/g, "");
    const at = rest.indexOf(own);
    rest = rest.slice(at + own.length);
    return at >= 0;
  });
  if (isWhole) return answer;
  const [before = "", behind = "", ...others] = printed;
  const own = new Set(unitsOf(answer));
  const isBegun = unitsOf(printed.join(" ")).some((unit) => LETTER.test(unit) && own.has(unit));
  if (others.length || isBegun) return null;
  const blanks = [before.slice(-1), behind.slice(0, 1)].map((letter) =>
    NEEDS_BLANK.test(letter) ? " " : "",
  );
  return before + blanks[0] + answer + blanks[1] + behind;
}
