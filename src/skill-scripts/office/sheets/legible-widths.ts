/*
 * A sheet prints on one page's width, so one with several columns of texts would have letters that nobody can read, above an
 * empty page. Its texts get more lines there instead.
 */
import { textWidth } from "../look.ts";
import { NAME_WIDTH } from "./row-heights.ts";

/** Of a page on its side, with letters of ten points. */
const PAGE_WIDTH = 137;
const LETTERS = 10;
/** With letters of about eight points. */
const LEGIBLE_WIDTH = 165;
/** Below that the model is told, which sees no paper. */
const SMALL_LETTERS = 7;
/** More lines than a row can be high. */
const MAX_LINES = 25;
const BESIDE_TEXT = 4;
/** Of a sheet in which names break, to be worth it. */
const MUCH_NARROWER = 0.85;

interface Need {
  /** What cannot stand in several lines, such as a figure. */
  readonly least: number;
  readonly texts: readonly string[];
}

export const areTooWide = (widths: readonly number[]): boolean => sumOf(widths) > LEGIBLE_WIDTH;

/**
 * Of columns with these widths, with as few more lines as it takes, or as many as a row can have. Names break in two at most,
 * and only where they are what makes the sheet wide: beside a year's figures they would be squeezed for nothing.
 */
export function legibleWidths(widths: readonly number[], needOf: (column: number) => Need): number[] {
  if (!areTooWide(widths)) return [...widths];
  const needs = widths.map((width, column) => {
    const { least, texts } = needOf(column);
    const lines = texts.flatMap((text) => text.split("\n"));
    const words = lines.flatMap((line) => line.match(UNBROKEN) ?? []);
    const name = widestOf(lines.filter((line) => textWidth(line) <= NAME_WIDTH));
    const broken = Math.max(widestOf(words), Math.ceil(name / 2));
    const leastWith = (text: number) => Math.max(least, text + BESIDE_TEXT);
    const withNames = leastWith(Math.max(broken, name));
    return { width, text: widestOf(lines), lines, withNames, least: leastWith(broken) };
  });
  const whole = withMoreLines(needs.map((need) => ({ ...need, least: need.withNames })));
  const broken = withMoreLines(needs);
  const narrower = sumOf(broken) <= MUCH_NARROWER * sumOf(whole) ? broken : whole;
  return withRoomLeft(
    narrower,
    needs.map(({ width, text }) => Math.min(width, text + 2)),
    needs.map(
      ({ lines }, column) => lines.filter((line) => textWidth(line) + 2 > (narrower[column] ?? 0)).length,
    ),
  );
}

/**
 * One more line for all may be more than it takes. Columns with the most texts in several lines get the width for one line
 * first.
 */
function withRoomLeft(
  narrower: readonly number[],
  inOneLine: readonly number[],
  broken: readonly number[],
): number[] {
  const filled = [...narrower];
  const order = [...broken.keys()].sort((one, other) => (broken[other] ?? 0) - (broken[one] ?? 0));
  for (const column of order) {
    const more = (inOneLine[column] ?? 0) - (filled[column] ?? 0);
    if (broken[column] && sumOf(filled) + more <= LEGIBLE_WIDTH) filled[column] = inOneLine[column] ?? 0;
  }
  return filled;
}

function withMoreLines(
  needs: readonly { readonly width: number; readonly least: number; readonly text: number }[],
): number[] {
  const inLines = (lines: number) =>
    needs.map(({ width, least, text }) =>
      Math.min(width, Math.max(least, Math.ceil(text / lines) + BESIDE_TEXT)),
    );
  const narrowest = sumOf(inLines(MAX_LINES));
  // Figures alone may fill more than that. Then towers of letters beside them would hardly help.
  const wanted = narrowest <= LEGIBLE_WIDTH ? LEGIBLE_WIDTH : narrowest / MUCH_NARROWER;
  for (let lines = 1; ; lines += 1) {
    const narrower = inLines(lines);
    if (sumOf(narrower) <= wanted || lines === MAX_LINES) return narrower;
  }
}

/** In points, for a sheet that prints in small ones. */
export function smallLetters(widths: readonly number[]): number | undefined {
  const letters = (LETTERS * PAGE_WIDTH) / sumOf(widths);
  return letters < SMALL_LETTERS ? Math.round(letters) : undefined;
}

/** Chinese breaks anywhere. */
const UNBROKEN = /[!-\u2e7f]+/g;

const sumOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);

const widestOf = (texts: readonly string[]) =>
  texts.reduce((most, text) => Math.max(most, textWidth(text)), 0);
