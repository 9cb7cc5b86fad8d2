import { forSearch } from "../values/index.ts";
import { LOCK, namesLock } from "./secret-names.ts";

const CELL = /[^|;\t"“”„]+/g;
const LIST_MARK = /^\s*(?:\p{N}+[.)]|[-*•])?\s+/u;
const UP_TO_LOCK = new RegExp(`^.*(?:${LOCK})[\\p{L}\\p{M}]*`, "u");
/** Written out, as `forSearch` gives it. Those that are articles too are left out. */
const SPELLED = [
  "(?:eins|ein(?=und)|zwei|zwan|zwo|drei|vier|funf|sechs?|sieb(?:en)?|acht|neun|zehn|elf|zwolf|und(?=\\p{L})|zig|ßig|ssig)+",
  "(?:(?:twen|thir|for|fif|six|seven|eigh|nine)ty|(?:thir|four|fif|six|seven|eigh|nine)teen)|zero|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve",
  "deux|trois|quatre|cinq|sept|huit|neuf|dix|onze|douze|treize|quatorze|quinze|seize|vingts?|trente|quarante|cinquante|soixante",
  "dos|tres|cuatro|cinco|seis|siete|ocho|nueve|diez|once|doce|trece|catorce|quince|dieci\\p{L}+|veint\\p{L}+|treinta|cuarenta|cincuenta|sesenta|setenta|ochenta|noventa",
  "(?:اثن|ثلاث|اربع|خمس|ست|سبع|ثمان|تسع|عشر)\\p{L}{0,3}",
].join("|");
/** As on a dial or a keypad. */
const NUMBER = new RegExp(
  String.raw`(?<![\p{N}.,:/-]|[^\P{L}\p{sc=Han}])\p{N}{1,3}(?![\p{N}%]|[.,:/-]\p{N})|(?<!\p{L})(?:${SPELLED})(?!\p{L})|[一二三四五六七八九十]{2,}`,
  "gu",
);

/** What the numbers are, only the user may tell. */
export const withoutNumbers = (steps: string): string =>
  Array.from(forSearch(steps).matchAll(NUMBER))
    .reduceRight(
      (left, { 0: { length }, index }) => `${left.slice(0, index)}0${left.slice(index + length)}`,
      steps,
    )
    .replace(/\p{N}+/gu, "0");

/**
 * The place of what may tell in words how to open a lock, as "twice left to 30, then right to 12". Below the name of the lock
 * each step may have a line of its own, with one number.
 */
export function stepsIn(
  text: string,
  isAfterName: boolean,
  isBelow: boolean,
): readonly [start: number, end: number] | null {
  let isNamed = isAfterName;
  for (const { 0: cell, index } of text.matchAll(CELL)) {
    isNamed ||= namesLock(cell);
    if (!isNamed) continue;
    const numbers = Array.from(forSearch(cell).matchAll(NUMBER), (match) => match.index);
    const numbersFrom = (start: number) => numbers.filter((number) => number >= start);
    const [named = ""] = UP_TO_LOCK.exec(forSearch(cell)) ?? [];
    const [mark = ""] = LIST_MARK.exec(cell) ?? [];
    // "The safe opens with …", or "… opens the safe".
    const from = numbersFrom(named.length).length > 1 ? named.length : mark.length;
    const [first, ...others] = numbersFrom(from);
    if (first === undefined || (others.length === 0 && !isBelow)) continue;
    const [before = ""] = /^(?:.*[:：=])?\s*/.exec(cell.slice(from, first)) ?? [];
    const last = others.at(-1) ?? first;
    const [rest = ""] = /^.*?(?=[.!?。](?:\s|$)|[\s,]*$)/.exec(cell.slice(last)) ?? [];
    return [index + from + before.length, index + last + rest.length];
  }
  return null;
}
