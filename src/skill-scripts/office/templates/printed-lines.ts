/*
 * Lines that leave room among words that are printed already: "　　年　月　日", "    days", "from ____ to ____". Each is one
 * place, whose printed words stay.
 */
import { textWidth } from "../look.ts";
import { unitsOf } from "./differences.ts";

/** Wider than between two words, or between the marks of a date. */
const ROOM = String.raw`(?:[\p{Zs}\t_＿]{2,}|[\u3000＿]|\.{4,}|…{2,}|(?<=[/.–-])\p{Zs}(?=[/.–-]))`;
const ROOMS = new RegExp(ROOM, "gu");
/** The marks and the century of a date belong to its room: an answer has its own. */
const WHOLE_ROOM = new RegExp(String.raw`[\s\p{Nd}_＿.…,:/–-]*${ROOM}[\s\p{Nd}_＿.…,:/–-]*`, "gu");
const BEGINS_WITH_ROOM = new RegExp(String.raw`^[\s.:/–-]*${ROOM}`, "u");
const CENTRED = /^\p{Zs}+[^\p{Zs}].*[^\p{Zs}]\p{Zs}+$/su;
const ROOM_OR_MARK = String.raw`(?:${ROOM}|\p{Zs}[/.–-])`;
const SEVERAL_ROOMS = new RegExp(`${ROOM_OR_MARK}.*${ROOM_OR_MARK}`, "su");
/** The colon of a time has no word before it. */
const END_OF_LABEL = /(?<=[\p{L}\p{M})）]\p{Zs}?)[:：]/gu;
const LETTER = /\p{L}/u;
/** Before another label, and wide enough for an answer and a gap. */
const ROOM_BEFORE_LABEL = /^(\p{Zs}+)(?:\u3000|\p{Zs}{2})(?=\S)/u;
/** Of a Chinese letter. */
const LEAST_ROOM = 2;
/** Dots at both ends, and nothing before or behind them, may be a line to cut along. */
const WORDS_IN_DOTS = /^\s*[.…]{2,}[^.…:：]+[.…]{2,}\s*$/u;
/** Between Chinese words and a number, no blank stands. */
const NEEDS_BLANK = /(?!\p{sc=Han})[\p{L}\p{M}]/u;

export interface PrintedLine {
  /** What stands before its colon. */
  readonly label: string;
  readonly start: number;
  readonly text: string;
  /** Nothing is printed there: the text is its colon and the blanks up to the next label, or to the end. */
  readonly isBare?: boolean;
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
    const [, room = ""] = (end !== undefined && ROOM_BEFORE_LABEL.exec(text)) || [];
    // Behind the last of several labels, an answer has the rest of the line. "____ 同学：" has its blank already.
    const isLast = end === undefined && lines.some((one) => one.label) && !text.trim();
    if (isToFillIn(line.text)) lines.push(line);
    else if (line.label && !line.text.trim() && (isLast || textWidth(room) >= LEAST_ROOM))
      lines.push({
        ...line,
        start: start - 1,
        text: paragraph.slice(start - 1, start) + (isLast ? text : room),
        isBare: true,
      });
    [label, start] = [text.slice(length), (end ?? 0) + 1];
  }
  return lines;
}

/** An indented text, or one with a gap in it, has far more letters than room. One between two rooms is only centred. */
function isToFillIn(text: string): boolean {
  const rooms = text.match(ROOMS) ?? [];
  // A Chinese blank is as wide as two.
  const width = rooms.join("").replace(/[\u3000＿]/g, "  ").length;
  const letters = text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;
  const isCentred = rooms.length === 2 && CENTRED.test(text);
  return rooms.length > 0 && /\S/.test(text) && !isCentred && letters <= 2 * width;
}

/** With one alone, the words behind it may be an answer that blanks have put in line with others. */
export const hasSeveralRooms = (text: string): boolean => SEVERAL_ROOMS.test(text);

export const hasPrintedWords = (line: string): boolean => line.split(WHOLE_ROOM).some(Boolean);

/** Where something may be cut off, dots are no room for an answer. */
export const mayBeCutLine = (text: string): boolean => WORDS_IN_DOTS.test(text);

/**
 * A line with room that no label names, such as "第　　号". It may as well be a heading that blanks make wider, so only a reader
 * can tell. Its own words name it, with a mark in each room. Empty for any other line.
 */
export function openLineIn(text: string): { readonly line: string; readonly name: string } {
  // An indented line has no room for that.
  const line = text.trimStart().replace(/(?<![:：\s])\s+$/u, "");
  const name = line.replace(ROOMS, "___").trim();
  return { line, name: isToFillIn(line) && name.replaceAll("_", "") ? name : "" };
}

/** Null when it isn't certain where in the line the answer belongs. */
export function withPrintedWords(line: string, answer: string): string | null {
  // The next label stays in its place.
  if (!line.trim()) {
    const left = Math.max(0, textWidth(line) - textWidth(answer));
    return answer + (line.includes("\u3000") ? "\u3000".repeat(left / 2) : " ".repeat(left));
  }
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
