/*
 * The recogniser tells the words of an Arabic line from the right, also the groups of a telephone number. Which numbers and
 * foreign words run from the left is told as on the pages of a PDF.
 */

import { type DrawnGlyph, inWrittenOrder } from "../../../shared/pdf-glyphs/index.ts";
import { withGroupsApart } from "../../../shared/text-direction/index.ts";
import { ARABIC_LETTER, isMostlyArabic } from "./arabic.ts";
import { UNREAD_FIGURE } from "./reading.ts";
import { lineText } from "./recognised-lines.ts";
import type { ReadWord, TextLine } from "./second-reading.ts";

/** In line heights. Words of one cell stand nearer. */
export const CELL_GAP = 0.9;
/** In signs. As wide a gap parts the cells of a PDF. */
const GAP = 2;
/** In signs. */
const LINE_HEIGHT = 10;
/** Where a line goes on behind a number, this stands at the left of all its groups, and is told with the first. */
const NUMBER_WITH_STOP = /^(.*\p{Nd})([.,])$/u;

const ROW_OF_NUMBERS = /(?<![\p{N}.,:/+-] ?)\p{Nd}{3,6}(?: \p{Nd}{3,6})+(?! ?\p{N}|[/-])/u;

/** `end` is what the word has lost to the one that it stands behind. */
type Drawn = { readonly line: number } & ({ readonly word: ReadWord } | { readonly end: string });

export function withWordsAsWritten(lines: readonly TextLine[]): readonly TextLine[] {
  if (!isMostlyArabic(lines.map(lineText).join())) return lines;
  const drawn = new Map<DrawnGlyph, Drawn | null>();
  for (const [line, { words, bbox }] of lines.entries()) {
    const y = line * LINE_HEIGHT;
    let left = 0;
    const draw = (text: string, what: Drawn | null) => {
      const place = { left, right: left + 1, penEnd: left + 1, wordEnd: left + 1, y, rightY: y };
      drawn.set({ text, ...place, fontSize: 1, up: [0, -1], isInvisible: false, textObject: 1 }, what);
      left += 1;
    };
    let before: ReadWord | undefined;
    for (const read of words.toSorted((one, other) => one.bbox.x0 - other.bbox.x0)) {
      if (before && read.bbox.x0 - before.bbox.x1 > CELL_GAP * (bbox.y1 - bbox.y0)) left += GAP;
      else if (before) draw(" ", null);
      before = read;
      const [, text = read.text, end] = NUMBER_WITH_STOP.exec(read.text) ?? [];
      if (end) draw("،", { line, end });
      const word = { ...read, text };
      const signs = text === UNREAD_FIGURE ? "0" : text;
      for (const sign of ARABIC_LETTER.test(text) ? [text] : signs) draw(sign, { line, word });
    }
  }
  const written = lines.map((): ReadWord[] => []);
  for (const glyph of inWrittenOrder([...drawn.keys()]).flatMap((sign) => sign.glyphs)) {
    const what = drawn.get(glyph);
    const words = written[what?.line ?? -1];
    const last = words?.at(-1);
    if (!what || !words) continue;
    if ("word" in what) {
      if (!words.includes(what.word)) words.push(what.word);
    } else if (last) words[words.length - 1] = { ...last, text: last.text + what.end };
  }
  return lines.map((line, index) => {
    const words = written[index] ?? [];
    return lineText({ words }).length === lineText(line).length ? { ...line, words } : line;
  });
}

/** As in "4500 5200 3800 4100": read from the right as several numbers are, where it may be one that begins with 4100. */
export function uncertainRowIn(text: string): string | undefined {
  const [row] = ROW_OF_NUMBERS.exec(text) ?? [];
  const isSeen = row && withGroupsApart(row.split(" ").reverse().join(" ")).length === 1;
  return isSeen ? row : undefined;
}
