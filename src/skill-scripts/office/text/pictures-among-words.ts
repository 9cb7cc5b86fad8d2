/* Pictures that stand beside words on their line, such as the graphs among which the readers of a question choose. */
import type { Token } from "marked";
import { textWidth } from "../look.ts";
import { fitInto, type Picture } from "../picture.ts";

export const isShown = ({ type }: Token): boolean => type === "image" || type === "oldPicture";

/** "(2)" alone before a picture names it, and so does "B." behind other words, as in "A．无B．". */
const LABEL = /^[^\p{L}\p{N}]*[\p{L}\p{N}][^\p{L}\p{N}]*$|(?<!\p{sc=Latin})\p{Lu}[.．、)）]\s*$/u;

/** Each with its pictures and the words between them. */
function linesOf(tokens: readonly Token[]): (Token | string)[][] {
  const lines: (Token | string)[][] = [[]];
  for (const token of tokens) {
    if (isShown(token)) lines.at(-1)?.push(token);
    else
      for (const [index, words] of (token.type === "br" ? "\n" : token.raw)
        .split(/\n|<br\s*\/?>/i)
        .entries()) {
        if (index) lines.push([]);
        if (words.trim()) lines.at(-1)?.push(words);
      }
  }
  return lines;
}

/** The new pictures that would tell something else behind these words. One with a caption is a figure, unless old ones stand beside it. */
export function picturesAmongWords(tokens: readonly Token[]): ReadonlySet<Token> {
  const found = linesOf(tokens).flatMap((line) => {
    const pictures = line.filter((one) => typeof one !== "string");
    const hasOld = pictures.some(({ type }) => type === "oldPicture");
    const isWord = (one: Token | string | undefined) => typeof one === "string";
    const between = line.slice(line.indexOf(pictures[0] ?? ""), line.lastIndexOf(pictures.at(-1) ?? ""));
    const isTogether = (hasOld && line.some(isWord)) || between.some(isWord);
    const isNamed = (one: Token) => LABEL.test(String(line[line.indexOf(one) - 1] ?? ""));
    return pictures.filter(
      (one) => one.type === "image" && (hasOld || !one.text) && (isTogether || isNamed(one)),
    );
  });
  return new Set(found);
}

interface Part {
  readonly text: string;
  readonly picture?: Picture;
  readonly oldPicture?: unknown;
}

const POINTS_PER_PIXEL = 0.75;
/** In points. More of them go on in the next line. */
const [LEAST, MOST] = [70, 140];
/** Of the letters, for the indent of the first line and the blanks between signs. */
const SPARE = 3;
/** No text has it. */
const PLACE = "\u{F0000}";

/** Those of a line share what its words leave of it. Its `width` and the `size` of its letters are in points. */
export function withPicturesFitted<Span extends Part>(
  spans: readonly Span[],
  width: number,
  size: number,
): readonly Span[] {
  if (!spans.some(({ picture }) => picture)) return spans;
  const text = spans.map((one) => (one.picture || one.oldPicture ? PLACE : one.text)).join("");
  const rooms = text.split("\n").flatMap((line) => {
    const [first = "", ...others] = line.split(PLACE);
    const left = width - (textWidth([first, ...others].join("")) / 2 + SPARE) * size;
    return others.map(() => Math.min(MOST, Math.max(LEAST, left / others.length)) / POINTS_PER_PIXEL);
  });
  return spans.map((span) => {
    const room = span.picture || span.oldPicture ? (rooms.shift() ?? 0) : 0;
    if (!span.picture || span.picture.isSized) return span;
    const most = Math.min(room, span.picture.width);
    return { ...span, picture: { ...span.picture, ...fitInto(span.picture, most, room) } };
  });
}
