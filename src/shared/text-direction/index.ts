import { amountsBehindNames } from "./amounts.ts";
import { partsInOrder, partsOfLineInOrder, withArrowsTurned } from "./expressions.ts";
import { isReadFromRight, isRowOfNumbers, withGroupsApart } from "./numbers.ts";
import { quotationsApart, withoutQuotations } from "./quotations.ts";

export { withAmountsInOrder } from "./amounts.ts";
export { equationFromTheRight } from "./equations.ts";
export { partsInOrder, partsOfLineInOrder, withArrowsTurned } from "./expressions.ts";
export {
  hasUncertainSeries,
  isOfSum,
  isReadFromRight,
  isRowOfNumbers,
  isSeries,
  isSize,
  unclearRowsIn,
  withGroupsApart,
} from "./numbers.ts";

export {
  askWhetherOne,
  isTelephone,
  numberAsRead,
  numbersSeenTurned,
  tellUnclear,
  type UnclearNumbers,
  withNumbersAsRead,
  withTypedToLookRight,
} from "./seen-numbers.ts";

export type Direction = "ltr" | "rtl";

const RIGHT_TO_LEFT = /^[\p{sc=Arabic}\p{sc=Hebrew}]/u;
/** Chinese and Japanese write no spaces between words, which have about two signs. */
const EAST_ASIAN = /[\u3040-\u9fff]{1,2}/u;
/** A path or an address counts as one word. */
const WORD = new RegExp(`${EAST_ASIAN.source}|\\p{L}[^\\s\\u3000-\\u9fff\\uff00-\\uffef]*`, "gu");
/** The beginning decides, so that a growing text does not turn around late. */
const DECIDING_LENGTH = 400;
const FEWEST_WORDS = 3;
/** Words that are no names, nor belong to that of a file. */
const IN_SENTENCE = new RegExp(
  `(?<![^\\s\\p{Ps}\\p{Pi}\\p{Pf}"'*])\\p{Ll}(?!\\S*[./\\\\_]\\p{L})|${EAST_ASIAN.source}`,
  "gu",
);
/** Unlike what formulas and quantities have. */
const WRITTEN_OUT = new RegExp(`\\p{L}[\\p{Ll}\\p{M}]{2,}|${EAST_ASIAN.source}`, "gu");
/** In words, as "مؤسسة الفرات للتجارة العامة" is one. */
const LONGEST_NAME = 4;
const DECIDING_CELLS = 100;

/** Of a single line. It runs from the left, whatever its names. */
const WHOLE_PATH = /^(?:~?\/|[a-z]:[\\/])[^\n]*$/i;

/** As Markdown has them. */
const FORMULAS_AND_MARKS = /\$\$.*?\$\$|\$[^$\n]+\$|<[^<>\n]+>/gs;

/** The same again in another script, as in "Samir Aziz (سمير عزيز)". */
const IN_BRACKETS = /\([^\p{sc=Latin}()\n]*\)/gu;
/** As in "Tag / اليوم". */
const BEHIND_STROKE =
  /(?<=(?![\p{sc=Arabic}\p{sc=Hebrew}])\p{L}[^\p{L}\n]*)(?:[/|=–—]|\s-)\s*[\p{sc=Arabic}\p{sc=Hebrew}][^\p{sc=Latin}\n]*/gu;

const wordsOf = (text: string): string[] => text.slice(0, DECIDING_LENGTH).match(WORD) ?? [];
const inSentence = (text: string): string[] => text.slice(0, DECIDING_LENGTH).match(IN_SENTENCE) ?? [];
const isReversed = (word: string) => RIGHT_TO_LEFT.test(word);

/**
 * The first letter alone would be misleading: an Arabic sentence may begin with "Excel", and a Chinese one with an Arabic
 * name. English words may be most of an Arabic sentence, Chinese ones never are. `around` is how the texts around it run,
 * if there are any: without them, nothing tells the names in a German line from the words of an Arabic one.
 */
export function directionOf(text: string, around?: Direction): Direction {
  const start = withoutQuotations(text.slice(0, DECIDING_LENGTH));
  const words = wordsOf(start);
  const rightToLeft = words.filter(isReversed);
  if (!rightToLeft.length || WHOLE_PATH.test(text)) return "ltr";
  if (around === "ltr") {
    const said = start.split("\n").filter((line) => !WHOLE_PATH.test(line));
    return firstClearDirection(start) ?? directionWithin(around, said.join("\n"));
  }
  // It may begin with "pH = 3".
  if (around === "rtl" && firstClearDirection(start) !== "ltr") return "rtl";
  const eastAsian = words.filter((word) => EAST_ASIAN.test(word));
  const begins = rightToLeft[0] === words[0] && eastAsian.length <= rightToLeft.length;
  // An Arabic answer may go on with English sentences and the names of files.
  const firstLine = /.*\p{L}.*/u.exec(start)?.[0] ?? "";
  if (begins || prevailsIn(firstLine, "rtl")) return "rtl";
  const saidOnce = wordsOf(start.replace(IN_BRACKETS, " ").replace(BEHIND_STROKE, " "));
  return 2 * saidOnce.filter(isReversed).length >= saidOnce.length ? "rtl" : "ltr";
}

/** Undefined for a path, and for a line that may hold nothing but names, or too many of them to tell. */
function clearDirectionOf(given: string): Direction | undefined {
  if (WHOLE_PATH.test(given)) return undefined;
  const line = withoutQuotations(given);
  const words = wordsOf(line);
  const reversed = words.filter(isReversed).length;
  if (reversed > LONGEST_NAME && prevailsIn(line, "rtl") && !holdsNamesAlone(line)) return "rtl";
  if (/[،؛؟]/.test(line) && 2 * reversed > words.length) return "rtl";
  if (reversed) return prevailsIn(line, "ltr") ? "ltr" : undefined;
  const written = line.match(WRITTEN_OUT)?.length ?? 0;
  return written >= FEWEST_WORDS || (written > 1 && inSentence(line).length > 0) ? "ltr" : undefined;
}

const firstClearDirection = (text: string): Direction | undefined => {
  for (const line of text.split("\n")) {
    const direction = clearDirectionOf(line);
    if (direction) return direction;
  }
  return undefined;
};

/** How most of the texts run that are clear; undefined where none of them tells. */
export function directionOfMost(texts: readonly string[]): Direction | undefined {
  const clear = texts.map((text) => firstClearDirection(text.slice(0, DECIDING_LENGTH)));
  const lead = clear.filter((one) => one === "ltr").length - clear.filter((one) => one === "rtl").length;
  if (lead === 0) return undefined;
  return lead > 0 ? "ltr" : "rtl";
}

/** From the first Arabic word to the last before a number or another script. */
const PHRASE = /[\p{sc=Arabic}\p{sc=Hebrew}](?:[^\p{sc=Latin}\p{Nd}]*[\p{sc=Arabic}\p{sc=Hebrew}])?/u;
const PARTED = /[,;/|](?!\p{Nd})|\n|(?<!\p{L})\p{Ll}/u;

/**
 * As "Offen: بقالة النور 95,00 €, مطعم الشام 340,00 €". In an Arabic sentence, the words go on right behind the amounts, or
 * behind an Arabic comma.
 */
function namesWithAmounts(line: string): boolean {
  const [before = "", ...behind] = line.split(PHRASE);
  // "200.00 درهم من 2,400.00" says what is counted.
  if (/\p{Nd}\s*$/u.test(before)) return false;
  return behind.every(
    (text, index) => /^[^\p{L}\p{Nd}]*\d/u.test(text) && (!behind[index + 1] || PARTED.test(text)),
  );
}

/** As "مخبز كريم zahlte 200,00 €, مؤسسة الفرات للتجارة 1.500,00 €". */
const namesInSentence = (line: string): boolean =>
  /(?<!\p{L})\p{Ll}{2}/u.test(line) &&
  (line.match(/[\p{sc=Arabic}\p{sc=Hebrew}][^\p{sc=Latin}\p{N}\p{P}\p{S}]*/gu) ?? []).every(
    (name) => wordsOf(name).length <= LONGEST_NAME,
  );

const holdsNamesAlone = (line: string): boolean =>
  /\p{Sc}|\d[.,]\d\d(?!\d)/u.test(line) &&
  !/[،؛]/.test(line) &&
  (namesWithAmounts(line) || namesInSentence(line));

/**
 * A line goes with the text, column or document around it unless it is clearly written from the other side: an English
 * name in an Arabic letter stays on its side, as "Omar Haddad (عمر حداد)" does in a German one.
 */
export function directionWithin(around: Direction, given: string): Direction {
  const text = withoutQuotations(given);
  if (around === "rtl") return isForeign(text) || isForeignAddress(text) ? "ltr" : "rtl";
  const words = wordsOf(text);
  const reversed = words.filter(isReversed).length;
  if (!reversed || WHOLE_PATH.test(text) || isMostlyWithout(text) || holdsNamesAlone(text)) return "ltr";
  if (directionOfFirstWord(text) === "ltr") return prevailsIn(text, "rtl") ? "rtl" : "ltr";
  if (isWithMeaning(text)) return "ltr";
  // "نشرة = the leaflet" is no Arabic sentence, while one may hold many names, and a German one several Arabic customers.
  const others = inSentence(text).length;
  const isOfNames = others > 0 && reversed <= LONGEST_NAME * others;
  return isOfNames || prevailsIn(text, "ltr") ? "ltr" : "rtl";
}

/** As "سماعي بيات (Samai Bayat)", in a list whose other entries run from the left. */
function isWithMeaning(text: string): boolean {
  const [, name = "", meaning = ""] = /^([^()\n]+)\(([^()\n]+)\)$/.exec(text.trim()) ?? [];
  return !hasReversedWord(meaning) && wordsOf(meaning).length >= Math.max(1, wordsOf(name).length);
}

/** As a German address is that begins with an Arabic name, or a list of what Arabic customers owe. */
function isMostlyWithout(text: string): boolean {
  const lines = text.split("\n").filter((line) => wordsOf(line).length > 0);
  return 2 * lines.filter((line) => !hasReversedWord(line) || holdsNamesAlone(line)).length > lines.length;
}

/** From the right, its "50823 Köln" would be turned. A line such as "25 mL" belongs to no address. */
const isForeignAddress = (text: string) =>
  hasReversedWord(text) &&
  isMostlyWithout(text) &&
  wordsOf(text).filter((word) => !isReversed(word)).length >= FEWEST_WORDS &&
  text.split("\n").some((line) => /\p{Lu}\p{Ll}{2}/u.test(line) && isFigure(line));

/** For a text that is whole. A letter may begin with an address of the other side, and hold many names of it. */
export function directionOfLines(text: string): Direction {
  const written = { ltr: 0, rtl: 0 };
  for (const line of text.replace(FORMULAS_AND_MARKS, " ").split("\n")) {
    const direction = clearDirectionOf(line);
    if (direction) written[direction] += wordsOf(line).length;
  }
  // Beside a line that is Arabic alone, others may hold nothing but formulas.
  const isArabicAlone = (line: string) => wordsOf(line).length > 0 && wordsOf(line).every(isReversed);
  if (written.ltr === written.rtl) return text.split("\n").some(isArabicAlone) ? "rtl" : directionOf(text);
  if (written.rtl) {
    // An Arabic text may hold more English than Arabic sentences. It begins in Arabic, also below a German address.
    const [first = ""] = text.trimStart().split(/\n\s*\n/, 1);
    const isAddress = hasReversedWord(first) && isMostlyWithout(first);
    const own = isAddress ? text.trimStart().slice(first.length) : text;
    if (directionOfFirstWord(own) === "rtl") return "rtl";
  }
  return written.ltr > written.rtl ? "ltr" : "rtl";
}

/** By more than the spelling of a name in the other script. */
function prevailsIn(line: string, direction: Direction): boolean {
  const words = wordsOf(line);
  const own = words.filter((word) => isReversed(word) === (direction === "rtl")).length;
  return own > 2 * (words.length - own + 1);
}

/** The cells of a column begin on one side, which is that of most of them. */
export function directionOfColumn(around: Direction, cells: readonly string[]): Direction {
  const written = cells.slice(0, DECIDING_CELLS).filter((cell) => wordsOf(cell).length > 0);
  const others = written.filter((cell) => directionWithin(around, cell) !== around);
  return around === "ltr" && 2 * others.length > written.length ? "rtl" : around;
}

/** Also where it goes on behind an Arabic name in brackets. A formula is of no language. */
function isForeign(text: string): boolean {
  const goesOn = !/\)\P{L}*$/u.test(text);
  const own = goesOn ? text.slice(0, DECIDING_LENGTH).replace(IN_BRACKETS, " ") : text;
  const isSaid = (own.match(WRITTEN_OUT)?.length ?? 0) > 1;
  return isSaid && wordsOf(own).length >= FEWEST_WORDS && !hasReversedWord(own);
}

export const hasReversedWord = (text: string) => wordsOf(text).some(isReversed);

/** Of the blocks of a text. The short lines of a translated letter go with its sentences. */
export function blockDirections(around: Direction, blocks: readonly string[]): Direction[] {
  const directions = blocks.map((block) => directionWithin(around, block));
  const follow = (index: number, neighbour: number) => {
    const text = blocks[index] ?? "";
    if (directions[neighbour] === "ltr" && wordsOf(text).length && !hasReversedWord(text))
      directions[index] = "ltr";
  };
  for (let index = 1; index < blocks.length; index++) follow(index, index - 1);
  for (let index = blocks.length - 2; index >= 0; index--) follow(index, index + 1);
  return directions;
}

/** By which the browser judges a line. */
export const directionOfFirstWord = (line: string): Direction =>
  RIGHT_TO_LEFT.test(wordsOf(line)[0] ?? "") ? "rtl" : "ltr";

/** With its unit. Such a text keeps its order, and only stands where the text around it begins. */
export const isFigure = (text: string): boolean =>
  /^[^\p{L}٠-٩]*\d[^\p{sc=Arabic}\p{sc=Hebrew}٠-٩]*$/u.test(text) &&
  !isRowOfNumbers(text) &&
  !isReadFromRight(text);

/**
 * They turn what stands beside them as Arabic words do, so each needs a sign on both sides. Only these marks are a part of
 * the number.
 */
export const ARABIC_NUMBER = /[٠-٩]+(?:[.,:/٫٬\u00a0\u202f][٠-٩]+)*/g;

/**
 * For office programs, which go by the characters. Word goes by the run that a number stands in. `before` is what stands
 * before it: right behind a name or another expression, it would follow that as in an English list.
 */
export function withDigitsInOrder(kept: string, before = "أ"): string {
  const start = /[\p{sc=Arabic}\p{sc=Hebrew}\u0640]\P{L}*$/u.test(before) ? "\u200e" : "\u200f\u200e";
  const end = /[\p{L}\p{N}](?<![¼-¾⅐-⅞])$/u.test(kept) ? "" : "\u200e";
  // Alone at the end of an Arabic line, the sign of "> 12" would say the opposite. LibreOffice parts it at a wider blank.
  const held = kept.replace(/^([<>≤≥≈±]) (?=\u200e?\p{Nd})/u, "$1\u202f");
  const whole = held.replace(/(?<=\p{Nd}) (?=\p{Nd})/gu, "\u00a0");
  return start + whole.replace(ARABIC_NUMBER, "\u200e$&\u200e").replace(/^\u200e|\u200e$/g, "") + end;
}

const FOREIGN_AT_START = /^[^\p{L}\p{N}\u200e\u200f]*(?=[\p{sc=Latin}\p{Nd}])/u;
/** It belongs to the letter behind it, as in "5°م". */
const DEGREES_AT_START = /^(?=°[\p{sc=Arabic}\p{sc=Hebrew}])/u;

/** For the texts of a line from the right, each with its expressions at odd places. */
export function withSignsInParts(line: readonly (readonly string[])[]): string[][] {
  let before = "أ";
  return line.map((parts, place) =>
    parts.map((part, index) => {
      const own = before;
      before = index % 2 ? "" : own + part;
      if (index % 2 === 0) {
        if (/[\p{L}\p{N}\u200e\u200f]/u.test(own)) return part;
        // Else what follows an expression would go on from its left: in "06-5551234 / WhatsApp 079-5554321", the second number
        // would stand beside the Arabic word before the first.
        const isApart = /^[^\p{L}\p{N}]/u.test(own + part);
        const parted = isApart ? part.replace(FOREIGN_AT_START, "$&\u200f") : part;
        return parted.replace(DEGREES_AT_START, "\u200f");
      }
      if (own.endsWith("\u200e")) return part;
      const goesOn = place > 0 && index === 1 && !own;
      return withDigitsInOrder(part, goesOn ? undefined : own);
    }),
  );
}

const FOREIGN_WITH_FIGURES =
  /((?<!\p{sc=Latin})\p{sc=Latin}[^\p{sc=Arabic}\p{sc=Hebrew}()\n\u200e\u200f]*\p{N}(?:[^\p{sc=Arabic}\p{sc=Hebrew}()\n\u200e\u200f]*\p{sc=Latin})?)/u;

/**
 * Parts for Word, which goes by the run that a number stands in: so what is behind a foreign word, as in "WhatsApp 079-5554321",
 * gets an odd place with that, too.
 */
export const partsForRuns = (parts: readonly string[]): string[] =>
  parts.flatMap((part, index) => (index % 2 ? [part] : part.split(FOREIGN_WITH_FIGURES)));

export const withAllDigitsInOrder = (text: string, named?: readonly string[]): string =>
  withSignsInParts([partsInOrder(text, named)])
    .flat()
    .join("");

const DIRECTION_SIGNS = /[\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

const lineFromTheRight = (texts: readonly string[]): string[] =>
  withSignsInParts(partsOfLineInOrder(withArrowsTurned(texts, "rtl"))).map((parts) => parts.join(""));

/** The texts that make up a line of a drawing. Whatever draws them takes each for one from the left. */
export function asDrawnLine(written: readonly string[], around?: Direction): string[] {
  const texts = written.map((text) => text.replace(DIRECTION_SIGNS, ""));
  if (directionOf(texts.join(""), around) === "ltr") return withNumbersInPlace(texts);
  // Some draw each part of a line as a text of its own.
  return lineFromTheRight(texts).map((text) => text.replace(/^(\s*)(.*?)(\s*)$/s, "$1\u202b$2\u202c$3"));
}

/**
 * The texts that make up a line on paper, which runs as its block does, whatever its words. `around` is how the text of the
 * page runs: the author of a web page may have set an Arabic one in blocks from the left.
 */
export function asPrintedLine(texts: readonly string[], block: Direction, around = block): string[] {
  const direction = directionWithin(around, texts.join(""));
  const line =
    direction === "rtl" ? lineFromTheRight(texts) : withNumbersInPlace(withArrowsTurned(texts, "ltr"));
  if (direction === block) return line;
  const [first = "", ...others] = line;
  const begun = [first.replace(/^\s*/, `$&${direction === "rtl" ? "\u202b" : "\u202a"}`), ...others];
  return [...begun.slice(0, -1), (begun.at(-1) ?? "").replace(/\s*$/, "\u202c$&")];
}

/** For a label, an axis or a heading of a chart. */
export const asChartLine = (text: string, around?: Direction): string => asDrawnLine([text], around).join("");

/** Arabic digits are of that script too. */
const REVERSED = "(?:(?!\\p{Nd})[\\p{sc=Arabic}\\p{sc=Hebrew}\u0640])";
const BEHIND_WORD = new RegExp(`${REVERSED}[^\\p{L}\\u200e\\u200f]*$`, "u");
const NUMBER_BEHIND = new RegExp(`(?<=${REVERSED}[^\\p{L}\\p{N}\\u200e\\u200f]*)\\+?\\p{Nd}`, "gu");
/** With nothing between that parts two things, as a comma, a currency or a tab does. */
const BEFORE_WORD = new RegExp(
  `^(?:[\\p{Nd} \\u00a0%٪°]|[.,:/_](?=\\p{Nd})|[-–_](?= ?\\p{Nd}|${REVERSED}))*${REVERSED}`,
  "u",
);
const WORDS_ALONE = /^[^\p{N}\p{P}\p{S}\p{sc=Latin}\n\t]*$/u;

/** Unlike others, they take what follows them along to the right. */
function endOfArabicDigits(line: string, start: number): number[] {
  const [digits = ""] = /^[٠-٩](?:[ ٫٬.,:/-]?[٠-٩])*/.exec(line.slice(start)) ?? [];
  const end = start + digits.length;
  return digits && end < line.length ? [end] : [];
}

/**
 * Where each Arabic phrase has several numbers, as "المدفوع 2,000 من 7,500" does, none is the amount of a name: the last one
 * belongs to its phrase as the first one does.
 */
function holdsWholePhrases(line: string): boolean {
  let phrase = Number.POSITIVE_INFINITY;
  for (const { index, 0: number } of line.matchAll(NUMBER_BEHIND)) {
    const end = index + number.length;
    const goesOn = phrase <= index && WORDS_ALONE.test(line.slice(phrase, index));
    const [between] = BEFORE_WORD.exec(line.slice(end)) ?? [];
    // No sign would keep a plus before its digits there.
    if (between === undefined && (!goesOn || number.startsWith("+"))) return false;
    phrase = between === undefined ? Number.POSITIVE_INFINITY : end + between.length;
  }
  return true;
}

/**
 * The places of the numbers that belong to a line from the left, and not to an Arabic phrase around them. In
 * "بقالة النور 95 €, مطعم الشام 340 €", each name would otherwise stand beside the amount of the other.
 */
export function numbersOfLine(line: string): number[] {
  const found: number[] = [];
  if (holdsWholePhrases(line)) return found;
  for (const { index, 0: number } of [...line.matchAll(NUMBER_BEHIND)].reverse()) {
    const rest = line.slice(index + number.length);
    const [phrase] = BEFORE_WORD.exec(rest) ?? [];
    const next = (found[0] ?? 0) - index - number.length;
    // A phrase that is parted at one number is parted at those before it too.
    if (phrase === undefined || (next > 0 && WORDS_ALONE.test(rest.slice(phrase.length, next))))
      found.unshift(index, ...endOfArabicDigits(line, index));
  }
  return found;
}

/**
 * A line from the left, with the quotations at odd places that are read from the right. Arabic words alone are in order
 * anyway, but a "°C" between them would make two texts of one, the second before the first.
 */
export const arabicQuotationsApart = (line: string): string[] =>
  quotationsApart(
    line,
    (quoted) =>
      /[\p{sc=Latin}\p{N}]/u.test(quoted) &&
      directionOfFirstWord(quoted) === "rtl" &&
      directionWithin("ltr", quoted) === "rtl",
  );

/**
 * For the texts that make up one line from the left. Behind an Arabic word, the parts of 0341 555-0177 would change places
 * there, and "9-17 Uhr" would fall apart.
 */
export function withNumbersInPlace(texts: readonly string[], named?: readonly string[]): string[] {
  const line = texts.join("");
  if (!/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(line)) return [...texts];
  const signs = arabicQuotationsApart(line).flatMap((part, index) =>
    index % 2 ? quotedFromTheRight(part, named) : numbersInPlace(part, named),
  );
  let start = 0;
  return texts.map(({ length }) => {
    start += length;
    return signs.slice(start - length, start).join("");
  });
}

/** Letter by letter, in the signs of an embedding, which old mail programs know too. */
function quotedFromTheRight(quoted: string, named?: readonly string[]): string[] {
  const signed = withAllDigitsInOrder(quoted, named);
  let place = 0;
  const letters = quoted.split("").map((letter) => {
    const start = place;
    while (/[\u200e\u200f]/.test(signed.charAt(place)) && signed.charAt(place) !== letter) place += 1;
    place += 1;
    return signed.slice(start, place);
  });
  const end = signed.slice(place) + (/\u202c\u200e?$/.test(quoted) ? "" : "\u202c\u200e");
  if (!quoted.startsWith("\u202b")) letters.unshift(`\u202b${letters.shift()}`);
  return [...letters.slice(0, -1), letters.at(-1) + end];
}

/** The places on both sides of each that stands in a group. */
function endsOfArabicNumbers(groups: readonly string[]): number[] {
  const { length } = groups.join("");
  let start = 0;
  return groups.flatMap((part, index) => {
    const own = index % 2 ? [...part.matchAll(ARABIC_NUMBER)] : [];
    const places = own.flatMap(({ index, 0: number }) => [start + index, start + index + number.length]);
    start += part.length;
    return places.filter((place) => place < length);
  });
}

/** Letter by letter, for what stands beside quotations. */
function numbersInPlace(line: string, named?: readonly string[]): string[] {
  const signs = line.split("");
  const mark = (place: number, sign: string) => signs.splice(place, 1, sign + signs[place]);
  const groups = withGroupsApart(line, named);
  const places = [...new Set([...numbersOfLine(line), ...endsOfArabicNumbers(groups)])];
  // A plain one at the end of a line looks right as it is.
  const isPlain = places.length === 1 && /^\+?\p{Nd}+\s*$/u.test(line.slice(places[0]));
  for (const place of isPlain ? [] : places) mark(place, "\u200e");
  let start = 0;
  for (const [index, part] of groups.entries()) {
    const end = start + part.length;
    const isOfLine = places.some((place) => place >= start && place < end);
    // A phrase must not be parted at a number of its own.
    if (index % 2 && !isOfLine && BEHIND_WORD.test(signs.slice(0, start).join(""))) {
      for (let place = start; place < end; place += 1) if (signs[place] === " ") signs[place] = "\u00a0";
      mark(start, part.startsWith("+") ? "\u200e" : "\u200f");
    }
    start = end;
  }
  return signs;
}

const SIGNED_EXPRESSION =
  /[\u200e\u200f]{1,2}(?!\s|(?!\p{Nd})[\p{sc=Arabic}\p{sc=Hebrew}])([^\p{L}\p{N}]?\p{Nd}(?:[ \u00a0-]?\p{Nd})*)?|(?<=[^\p{L}\p{N}\s]|[٠-٩])\u200e/gu;

const HELD_SIGN = /(?<=\u200e[<>≤≥≈±])\u202f/g;
const EMBEDDED_QUOTATION = /(?<=[«»„“"])\u202b([^\u202a-\u202e\n]*)\u202c\u200e?(?=[«»“”"])/g;

/** Without the signs that keep numbers in order. Nobody sees them, and a text with one is another text to a formula. */
export const asTyped = (text: string): string =>
  text
    .replace(EMBEDDED_QUOTATION, "$1")
    .replace(HELD_SIGN, " ")
    .replace(SIGNED_EXPRESSION, (_, number = "") => number.replaceAll("\u00a0", " "));

/** A price or a date is written with marks that keep their place among Arabic words. */
const ENDS_IN_FIGURE = /(?<!\p{Nd}[- ]?)\p{Nd}+(?:[.,:/]\p{Nd}+)*\s*$/u;

/** "½١", "kg 5", "°5" and 28-12-2026 tell the same, unlike "C° 5", and "x = 2" stays as it is. */
const IS_READABLE =
  /^[\d.,]+$|^[٠-٩]+[¼-¾⅐-⅞]$|^(?:\p{Nd}{4}-\p{Nd}{2}-\p{Nd}{2}|\p{Nd}{2}-\p{Nd}{2}-\p{Nd}{4})$|^\d[\d.,:–-]*(?: [^\d\s\p{Sm}°]+|°)$|^\p{L}[^٠-٩]*[\p{L}\p{N}][.!?]?$/su;

/** As the 315 in "35 x 9 = 315 دينارًا": it runs from the left with the letter before it. */
const BEHIND_LATIN = /\p{sc=Latin}[^\p{L}\u200e]*$/u;

/** Whether a number in it is read in a wrong order, as "فاتورة 2027-003" is. Of what may as well be several numbers, only the `named` ones are. */
export function turnsNumbers(text: string, around?: Direction, named?: readonly string[]): boolean {
  if (!/[٠-٩]/.test(text) && !(/\p{Nd}/u.test(text) && hasReversedWord(text))) return false;
  if (/\p{L}/u.test(text) && directionOf(text, around) === "ltr") {
    const line = text.replace(ENDS_IN_FIGURE, "");
    return withNumbersInPlace([line], named)[0] !== line;
  }
  if (amountsBehindNames(text).size) return true;
  const parts = partsInOrder(text, named);
  return parts.some((part, index) => {
    const before = parts.slice(0, index).join("");
    if (index % 2 && /^[\d.,]+$/.test(part) && BEHIND_LATIN.test(before)) return true;
    const isFirst = !/[\p{L}\u200e]/u.test(before);
    const isMeant = index % 2 === 1 && !IS_READABLE.test(part);
    const isTurnedAnywhere = /[٠-٩]/.test(part) && part.replace(ARABIC_NUMBER, "") !== "";
    return isMeant && (isTurnedAnywhere || BEHIND_WORD.test(before) || (isFirst && /\s/.test(part)));
  });
}

/** For a text without surroundings, or for a part of `line`. */
export const withNumbersInOrder = (text: string, line = text): string =>
  directionOf(line) === "rtl" ? withAllDigitsInOrder(text) : withNumbersInPlace([text]).join("");

const OF_THE_RIGHT = /[\p{sc=Arabic}\p{sc=Hebrew}]/u;
const SIGNS = { ltr: "\u200e", rtl: "\u200f" };
/** An invisible sign within one would lead elsewhere. */
const ADDRESS =
  /(?<![\w.+-])(?:(?:[a-z][a-z\d+.-]*:\/\/|www\.|(?:[a-z\d-]+\.)+[a-z]{2,}\/)\S+|[\w.+-][\w.+\u200e\u200f-]*@[\w.\u200e\u200f-]+)/giu;

/** As "cp تقرير.docx backup/" or "Bitte heute noch eintragen: بقالة النور". Names and quantities tell nothing. */
const IS_FOREIGN_SENTENCE = /(?:^\p{Ll}|\s\p{Ll}{3}).*\s\p{Ll}{3}/u;

/** How a line of a text runs, where others stand around it. */
export function directionOfLine(around: Direction, line: string): Direction {
  if (around === "ltr") return directionWithin(around, line);
  return directionOf(line, IS_FOREIGN_SENTENCE.test(line) ? undefined : around);
}

/** Of a letter, or of its subject: who reads it has nothing else around it. */
export function directionOfPart(part: string, letter: string): Direction {
  const around = directionOfLines(letter);
  return part.includes("\n") ? around : directionOf(part, around);
}

/**
 * As an account number on a line of its own. People copy it into forms, which refuse a sign that nobody sees; a blank that
 * does not break keeps its groups in order as well. A dash does not hold Arabic digits together.
 */
const NUMBER_ALONE = /^[ \t]*\+?(?:\d+(?:[ \u00a0.,:/-]\d+)*|[٠-٩]+(?:[ \u00a0.,:/٫٬][٠-٩]+)*)[ \t\r]*$/gm;

/** Who answers a mail may quote the signs that it came with. All else that hides in a text has to be seen. */
export const withoutOrderSigns = (text: string): string =>
  OF_THE_RIGHT.test(text)
    ? asTyped(text)
        .replace(/^[\u200e\u200f]+/gm, "")
        .replace(NUMBER_ALONE, (number) => number.replaceAll("\u00a0", " "))
    : text;

/** For a line that runs in this direction wherever it is shown. */
export function withSignsInLine(line: string, direction: Direction): string {
  if (direction === "rtl" && line.search(NUMBER_ALONE) === 0)
    return withAllDigitsInOrder(line).replace(/[\u200e\u200f]/g, "");
  const inOrder =
    direction === "rtl"
      ? withAllDigitsInOrder(line).replace(/(?<=\p{Nd})\u00a0(?=\p{Nd})(?![٠-٩])/gu, " ")
      : withNumbersInPlace([line]).join("");
  return inOrder.replace(ADDRESS, (address) => address.replace(/[\u200e\u200f]/g, ""));
}

/**
 * For a text that other people's programs show, which go by its signs alone. Each line of words begins with one if it runs
 * otherwise than its first word, by which they judge it.
 */
export function withOrderSigns(text: string, around = directionOfPart(text, text)): string {
  if (!OF_THE_RIGHT.test(text)) return text;
  return withoutOrderSigns(text)
    .split("\n")
    .map((line) => {
      if (!/[\p{L}\p{N}]/u.test(line)) return line;
      // A telephone number alone stands where the lines around it do.
      const hasWords = /\p{L}/u.test(line);
      const direction = hasWords && text.includes("\n") ? directionOfLine(around, line) : around;
      const begins = !hasWords || directionOfFirstWord(line) === direction ? "" : SIGNS[direction];
      return begins + withSignsInLine(line, direction);
    })
    .join("\n");
}
