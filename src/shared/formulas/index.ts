export interface Formula {
  type: "formula";
  raw: string;
  text: string;
  isDisplayed: boolean;
}

/** Where a formula may begin. */
export const FORMULA_MARK = /\$|\\[([]/;

/** The characters between the marks; so many are read ahead for each mark that closes nothing. */
export const LONGEST_FORMULA = 8_000;

/** Formulas don't nest, so the next `open` ends the search for `close`. */
const between = (open: string, close: string, excluded: string): RegExp =>
  new RegExp(`^${open}((?:[^\\\\\`${excluded}]|(?!${open})\\\\[^]){1,${LONGEST_FORMULA}}?)${close}`);

const TWO_DOLLARS = between("\\$\\$", "\\$\\$(?!\\$)", "$");
const BRACKETS = between("\\\\\\[", "\\\\\\]", "");
const PARENTHESES = between("\\\\\\(", "\\\\\\)", "");

/**
 * Money and variables are written with dollars too: a formula is close to its own, and no letter or digit to them from
 * outside. Chinese has no blanks between words, and Arabic joins "and" to the next one.
 */
const ONE_DOLLAR =
  /^\$(?![\s)）])((?:[^$\\`\n]|\\.){1,500})(?<![\s(（])\$(?!_[A-Za-z])(?=[^$(){}\\\p{L}\p{N}]|[\p{sc=Han}\p{sc=Arabic})]|$)/u;
const BEFORE_ONE_DOLLAR = /^(?:[^$}\]\\\p{L}\p{N}]|[\p{sc=Han}\p{sc=Arabic}])?$/u;

/** Only TeX begins so, or has braces there. Such a formula may be a part of a word or number, as in "2$\frac{1}{3}$". */
const TEX = /^[\^_]?\\[a-z]|^[\^_](?:[\d+−-]|.$)|(?:\\[a-z]+\s*|[\^_])\{/i;
const ONE_DOLLAR_IN_WORD = /^\$(?!\s)((?:[^$\\`\n]|\\.){1,500})(?<!\s)\$(?!\$)/;

const MATH_SIGN = /[\\^_={}+<>]/;
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u;
const WORDS = /[a-z]{3}\s+[a-z]{2}|[a-z]{2}\s+[a-z]{3}|[\p{sc=Han}\p{sc=Arabic}]/iu;
const COMMAND = /\\[a-z]/i;
/** In a formula without commands these stand in braces. */
const UNSPACED_WORDS = /[\p{sc=Han}\p{sc=Arabic}，。；、]/u;

const isProse = (text: string): boolean => !MATH_SIGN.test(text) && WORDS.test(text);

interface Notation {
  pattern: RegExp;
  isDisplayed: boolean;
  /** Each of the marks has another meaning too. `isAlone`: nothing else is on the formula's lines. */
  isMeant(text: string, place: { before: string; isAlone: boolean }): boolean;
}

const NOTATIONS: Notation[] = [
  {
    pattern: TWO_DOLLARS,
    isDisplayed: true,
    // Or the price classes of two restaurants.
    isMeant: (text, { before, isAlone }) =>
      before !== "$" && (MATH_SIGN.test(text) || (!isProse(text) && (isAlone || /^\w(?:.*\S)?$/.test(text)))),
  },
  {
    pattern: BRACKETS,
    isDisplayed: true,
    // Or escaped brackets, as around the number of a source, or a link.
    isMeant: (text, { isAlone }) =>
      !text.includes("](") && (MATH_SIGN.test(text) || (isAlone && /^\s/.test(text) && !isProse(text))),
  },
  { pattern: PARENTHESES, isDisplayed: false, isMeant: (text) => !isProse(text) },
  {
    pattern: ONE_DOLLAR_IN_WORD,
    isDisplayed: false,
    isMeant: (text, { before }) => !/[$\\]/.test(before) && TEX.test(text),
  },
  {
    pattern: ONE_DOLLAR,
    isDisplayed: false,
    // Or two prices, one with its sign in front and one with it behind.
    isMeant: (text, { before }) =>
      BEFORE_ONE_DOLLAR.test(before) &&
      !isProse(text) &&
      (COMMAND.test(text) || !UNSPACED_WORDS.test(text.replace(/\{[^{}]*\}/g, ""))) &&
      (MATH_SIGN.test(text) || !/^\d.*\s[a-z]{2}/i.test(text)),
  },
];

const LINE_END = /^[ \t]*(?:\n|$)/;

/** The formula that a text begins with. `before` is the character in front of it, if there is one. */
export function readFormula(source: string, before: string): Formula | undefined {
  if (source[0] !== "$" && source[0] !== "\\") return undefined;
  for (const { pattern, isDisplayed, isMeant } of NOTATIONS) {
    const [raw, text] = pattern.exec(source) ?? [];
    if (!raw || !text || !(LETTER_OR_DIGIT.test(text) || /^[^\s\\]$/.test(text))) continue;
    const isAlone = (before === "" || before === "\n") && LINE_END.test(source.slice(raw.length));
    if (isMeant(text, { before, isAlone })) return { type: "formula", raw, text, isDisplayed };
  }
  return undefined;
}

/** The formulas of one paragraph or cell, with their places. `mayBegin` says where no code or link is. */
export function* formulasIn(
  source: string,
  mayBegin: (index: number) => boolean,
): Generator<[number, Formula]> {
  let end = 0;
  for (const { index } of source.matchAll(new RegExp(FORMULA_MARK, "g"))) {
    if (index < end || !mayBegin(index)) continue;
    const formula = readFormula(source.slice(index), source.charAt(index - 1));
    if (!formula) continue;
    end = index + formula.raw.length;
    yield [index, formula];
  }
}

/** In a row of a table, a "|" would end the cell in the middle of a formula. */
export function escapeFormulaPipes(row: string): string {
  let result = "";
  let end = 0;
  for (const [index, { raw }] of formulasIn(row, () => true)) {
    result += row.slice(end, index) + raw.replace(/(?<!\\)\|/g, "\\|");
    end = index + raw.length;
  }
  return result + row.slice(end);
}

/**
 * A displayed formula over several lines of its own. It is a block, as code is: its lines may look like list items or
 * rows. Only marks that are alone on their lines hold it together over a blank line.
 */
export function readFormulaBlock(source: string): Formula | undefined {
  const indent = /^ {0,3}(?=\$\$|\\\[)/.exec(source)?.[0];
  if (indent === undefined) return undefined;
  const formula = readFormula(source.slice(indent.length), "");
  if (!formula?.text.includes("\n")) return undefined;
  if (/\n[ \t]*\n/.test(formula.text) && !/^[ \t]*\n.*\S/.test(formula.text)) return undefined;
  const length = indent.length + formula.raw.length;
  const lineEnd = /^[ \t]*(?=\n|$)/.exec(source.slice(length))?.[0];
  return lineEnd === undefined ? undefined : { ...formula, raw: source.slice(0, length + lineEnd.length) };
}

/** Where such a block interrupts the lines that a text begins with. */
export function formulaBlockStart(source: string): number | undefined {
  for (const { 0: mark, index } of source.matchAll(/\n(?:[ \t]*\n| {0,3}(?:\$\$|\\\[))/g)) {
    if (mark.endsWith("\n")) return undefined;
    if (readFormulaBlock(source.slice(index + 1))) return index + 1;
  }
  return undefined;
}
