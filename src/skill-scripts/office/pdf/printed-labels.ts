/* A form's fields may be called "f1" and "r2c3". What they are for is only printed on the page. */
import { writtenTextsOf } from "../../../shared/pdf-glyphs/index.ts";
import { hasReversedLetter } from "../look.ts";
import { openPdf } from "./shown-pages.ts";
import {
  type Box,
  isInLine,
  type Label,
  labelsOfTicks,
  overlap,
  type PlacedField,
  shown,
  TOLERANCE,
  type Words,
} from "./ticked-boxes.ts";

/** Between two columns, or where a line to write on is made of signs. */
const GAP = /[ \u00a0]{3,}|[_.…]{3,}/;
/** A box may be printed as a sign among the words, with the field above it. */
const SIGN = /\p{So}|\p{Co}/u;
const PARTS = new RegExp(`(${GAP.source}|${SIGN.source})`, "u");
/** In heights of the letters. */
const ONE_PHRASE = 0.8;

/** What is printed on each of the pages that have fields. */
async function wordsOn(content: Buffer, fields: readonly PlacedField[]): Promise<Words[]> {
  const { document, library } = await openPdf(content);
  const found: Words[] = [];
  const pages = new Set(fields.map(({ page }) => page));
  const ticked = fields.filter(({ isTicked }) => isTicked);
  let isBehindBox = false;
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
        let end: number | undefined;
        for (const part of text.split(PARTS)) {
          const ends = [end ?? placeOf(start), placeOf(start + part.length)];
          start += part.length;
          end = undefined;
          if (!part.trim() || GAP.test(part)) continue;
          const [left, right, bottom] = [Math.min(...ends), Math.max(...ends), transform[5]];
          const place = { page, left, right, bottom, top: bottom + height };
          const last = isBehindBox ? undefined : found.at(-1);
          const box = ticked.find((one) => isInLine(one, place) && isWithin(place, one));
          isBehindBox = Boolean(box) && [...part.trim()].length === 1;
          if (box && isBehindBox) {
            if (dir === "rtl") continue;
            // Where words end is guessed by the number of their letters, but the place of a box among them is known.
            end = box.right;
            const isAmongWords = start > part.length && last && isInLine(last, box);
            if (isAmongWords) found.splice(-1, 1, { ...last, right: box.left });
            continue;
          }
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
          } else found.push({ ...place, text: part });
        }
      }
    }
  } finally {
    await document.destroy();
  }
  return found.map(withoutBlanks);
}

const isWithin = (place: Box, box: Box) =>
  2 * overlap(place.left, place.right, box.left, box.right) > place.right - place.left;

/** Words may bring the blanks along that keep them apart from a box. */
function withoutBlanks(words: Words): Words {
  const { left, right, text } = words;
  const blank = (right - left) / text.length;
  const ends = [text.length - text.trimStart().length, text.length - text.trimEnd().length];
  const [before = 0, behind = 0] = hasReversedLetter(text) ? ends.reverse() : ends;
  return { ...words, left: left + before * blank, right: right - behind * blank };
}

const mirrored = <Place extends Box>(box: Place): Place => ({ ...box, left: -box.right, right: -box.left });

/**
 * The words beside each field, or above it. In a table it has those of its row and of its column. In an Arabic form all
 * this is the other way round.
 */
export async function printedLabels(content: Buffer, placed: readonly PlacedField[]): Promise<Label[]> {
  const printed = await wordsOn(content, placed);
  const isFromRight = 2 * printed.filter(({ text }) => hasReversedLetter(text)).length > printed.length;
  const [words, fields] = isFromRight ? [printed.map(mirrored), placed.map(mirrored)] : [printed, placed];
  const ticks = labelsOfTicks(fields, words, isFromRight);
  return fields.map((field) => {
    const own = ticks.get(field);
    if (own) return own;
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
    const texts = (isInTable ? [left, above] : [label]).flatMap((one) => (one ? shown(one) : []));
    return { label: texts.join(" ") };
  });
}
