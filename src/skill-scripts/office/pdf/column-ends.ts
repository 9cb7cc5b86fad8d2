/*
 * Finds a phrase that is split between the foot of one column or page and the head of the next,
 * and gives the signs that hold it. Signs are first joined into lines; a line that ends with a
 * beginning of the phrase and has none right below it is then paired with the first fitting head
 * that starts with the rest. Letters are counted as `plain` returns them, and y grows downwards.
 */
import { plain } from "./plain-text.ts";
import type { Box } from "./signs-in-ink.ts";

/** What stands on a page, as glyphs or as recognised words. */
export interface Placed<Item> extends Box {
  readonly text: string;
  readonly page: number;
  readonly item: Item;
}

// In heights of a line.
const [SAME_LINE, WIDEST_GAP, NEXT_LINE, INDENT] = [0.5, 1.5, 2.2, 0.5];

/**
 * Places of a phrase that begins where a column or page ends, and goes on at the head of the next. What stands between
 * them in the order of reading, such as a page's number, parts them.
 */
export function placesOverColumns<Item>(phrase: string, lines: readonly Line<Item>[]): Placed<Item>[][] {
  const wanted = plain(phrase);
  const isBeside = (one: Box, other: Box) => one.x < other.x + other.width && other.x < one.x + one.width;
  const others = (line: Line<Item>) =>
    lines.filter((other) => other.page === line.page && isBeside(line, other));
  const gapTo = (upper: Box, lower: Box) => (lower.y - upper.y) / Math.min(upper.height, lower.height);
  const isNextLine = (gap: number) => gap > SAME_LINE && gap < NEXT_LINE;
  const begun = lines.flatMap((line) => {
    const count = longest(
      wanted,
      (part) => line.text.endsWith(part),
      (length) => wanted.slice(0, length),
    );
    return count && !others(line).some((other) => isNextLine(gapTo(line, other))) ? [{ line, count }] : [];
  });
  return begun.flatMap(({ line, count }) => {
    const rest = wanted.slice(count);
    // A line right above rules a head out, unless it starts at least half a line's height further
    // to the right.
    const next = lines.find(
      (head) =>
        head.text.startsWith(rest) &&
        (head.page === line.page + 1 ||
          (head.page === line.page && !isBeside(head, line) && head.y < line.y)) &&
        !others(head).some(
          (other) => isNextLine(gapTo(other, head)) && other.x < head.x + INDENT * head.height,
        ),
    );
    if (!next) return [];
    return [[...covering(line.signs.toReversed(), count).reverse(), ...covering(next.signs, rest.length)]];
  });
}

export interface Line<Item> extends Box {
  readonly page: number;
  readonly text: string;
  readonly signs: readonly Placed<Item>[];
}

function longest(
  wanted: string,
  isThere: (part: string) => boolean,
  partOf: (length: number) => string,
): number {
  // Starts one letter short of the whole, so the rest is never empty: "abcde" and a line ending in
  // "abc" give 3 and leave "de".
  for (let length = wanted.length - 1; length > 0; length -= 1) if (isThere(partOf(length))) return length;
  return 0;
}

/** As many signs as hold that many letters. */
function covering<Item>(signs: readonly Placed<Item>[], letters: number) {
  let left = letters;
  // A sign of several letters is taken whole, even if only some are needed.
  return signs.filter(({ text }) => {
    const isMeant = left > 0;
    left -= plain(text).length;
    return isMeant;
  });
}

export function linesOf<Item>(placed: readonly Placed<Item>[]): Line<Item>[] {
  const lines: Placed<Item>[][] = [];
  for (const sign of placed) {
    const last = lines.at(-1)?.at(-1);
    const height = Math.max(sign.height, last?.height ?? 0);
    // Only the sign just before is compared, so the order of `placed` decides what becomes a line.
    const isSame =
      last?.page === sign.page &&
      Math.abs(last.y + last.height / 2 - sign.y - sign.height / 2) < SAME_LINE * height &&
      Math.max(sign.x - last.x - last.width, last.x - sign.x - sign.width) < WIDEST_GAP * height;
    if (isSame) lines.at(-1)?.push(sign);
    else lines.push([sign]);
  }
  return lines.map((signs) => {
    const [x, y] = [Math.min(...signs.map((sign) => sign.x)), middle(signs.map((sign) => sign.y))];
    const width = Math.max(...signs.map((sign) => sign.x + sign.width)) - x;
    const height = middle(signs.map((sign) => sign.height));
    return {
      page: signs[0]?.page ?? 0,
      text: plain(signs.map(({ text }) => text).join("")),
      signs,
      x,
      y,
      width,
      height,
    };
  });
}

const middle = (numbers: readonly number[]) =>
  numbers.toSorted((one, other) => one - other)[Math.floor(numbers.length / 2)] ?? 0;
