/* A form's fields may be called "f1" and "r2c3". What they are for is only printed on the page. */
import { withPlainLetters, writtenTextsOf } from "../../../shared/pdf-glyphs/index.ts";
import { hasReversedLetter } from "../look.ts";
import { openPdf } from "./shown-pages.ts";

/** In points, from the lower left corner of the page. */
export interface Box {
  readonly page: number;
  readonly left: number;
  readonly right: number;
  readonly bottom: number;
  readonly top: number;
}

type Words = Box & { readonly text: string };

/** Between two columns, or where a line to write on is made of signs. */
const GAP = /[ \u00a0]{3,}|[_.…]{3,}/;
/** In heights of the letters. */
const ONE_PHRASE = 0.8;
const MAX_LABEL_CHARS = 80;
/** In points. */
const BESIDE_A_BOX = 25;
const TOLERANCE = 3;

/** What is printed on each of the pages that have fields. */
async function wordsOn(content: Buffer, pages: ReadonlySet<number>): Promise<Words[]> {
  const { document, library } = await openPdf(content);
  const found: Words[] = [];
  try {
    for (const page of pages) {
      for (const { text, items } of await writtenTextsOf(await document.getPage(page), library)) {
        const [item] = items;
        if (!item || !text.trim()) continue;
        const { dir, height, transform } = item;
        const from = Math.min(...items.map((one) => one.transform[4]));
        const width = Math.max(...items.map((one) => one.transform[4] + one.width)) - from;
        const placeOf = (index: number) =>
          from + (width * (dir === "rtl" ? text.length - index : index)) / text.length;
        let start = 0;
        for (const part of text.split(new RegExp(`(${GAP.source})`))) {
          const ends = [placeOf(start), placeOf(start + part.length)];
          start += part.length;
          if (!part.trim() || GAP.test(part)) continue;
          const [left, right, bottom] = [Math.min(...ends), Math.max(...ends), transform[5]];
          const last = found.at(-1);
          const isOnward =
            last?.page === page &&
            Math.abs(last.bottom - bottom) < height / 3 &&
            left >= last.right - height / 3 &&
            left - last.right < ONE_PHRASE * height;
          if (isOnward && last) {
            const blank = left - last.right > height / 6 && !last.text.endsWith(" ") ? " " : "";
            const both = last.text + part;
            const isFromRight = hasReversedLetter(both) && !/\p{sc=Latin}/u.test(both);
            const words = isFromRight ? [part, last.text] : [last.text, part];
            found[found.length - 1] = { ...last, right, text: words.join(blank) };
          } else found.push({ page, left, right, bottom, top: bottom + height, text: part });
        }
      }
    }
  } finally {
    await document.destroy();
  }
  return found;
}

const overlap = (from: number, to: number, otherFrom: number, otherTo: number) =>
  Math.min(to, otherTo) - Math.max(from, otherFrom);

const isInLine = (one: Box, other: Box) =>
  one.page === other.page && overlap(one.bottom, one.top, other.bottom, other.top) > 0;

const mirrored = <Place extends Box>(box: Place): Place => ({ ...box, left: -box.right, right: -box.left });

/**
 * The words beside each field, or above it. In a table it has those of its row and of its column. A box to tick has its
 * words on the right. In an Arabic form all this is the other way round.
 */
export async function printedLabels(
  content: Buffer,
  placed: readonly (Box & { readonly isTicked: boolean })[],
): Promise<string[]> {
  const printed = await wordsOn(content, new Set(placed.map(({ page }) => page)));
  const isFromRight = 2 * printed.filter(({ text }) => hasReversedLetter(text)).length > printed.length;
  const [words, fields] = isFromRight ? [printed.map(mirrored), placed.map(mirrored)] : [printed, placed];
  return fields.map((field) => {
    const inLine = words.filter((one) => isInLine(one, field));
    const last = (boxes: readonly Words[], by: (one: Words) => number) =>
      boxes.reduce<Words | undefined>((best, one) => (best && by(best) >= by(one) ? best : one), undefined);
    const middle = (field.left + field.right) / 2;
    const left = last(
      inLine.filter(({ right }) => right <= middle),
      ({ right }) => right,
    );
    const right = last(
      inLine.filter((one) => one.left >= middle),
      (one) => -one.left,
    );
    if (field.isTicked && right && right.left - field.right < BESIDE_A_BOX) return shown(right);
    const above = last(
      words.filter(
        (one) =>
          one.page === field.page &&
          one.bottom >= field.top - 2 &&
          overlap(one.left, one.right, field.left, field.right) > 0,
      ),
      ({ bottom }) => -bottom,
    );
    const isBetween = (from: number, to: number) =>
      fields.some(
        (other) => other !== field && isInLine(other, field) && other.left >= from && other.right <= to,
      );
    const isBehindOther = isBetween(
      (left?.right ?? Number.NEGATIVE_INFINITY) - TOLERANCE,
      field.left + TOLERANCE,
    );
    const isBeforeOther = isBetween(
      field.right - TOLERANCE,
      (right?.left ?? Number.POSITIVE_INFINITY) + TOLERANCE,
    );
    const isInColumn = fields.some(
      (other) =>
        other.page === field.page &&
        !isInLine(other, field) &&
        Math.abs(other.left - field.left) < TOLERANCE &&
        Math.abs(other.right - field.right) < TOLERANCE,
    );
    const isInTable = isInColumn && (isBehindOther || isBeforeOther);
    const label = isBehindOther ? (above ?? left) : (left ?? above);
    return (isInTable ? [left, above] : [label]).flatMap((one) => (one ? shown(one) : [])).join(" ");
  });
}

const shown = ({ text }: Words) =>
  withPlainLetters(text).replace(/\s+/g, " ").trim().slice(0, MAX_LABEL_CHARS);
