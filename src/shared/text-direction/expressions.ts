/*
 * What keeps its order among Arabic words: numbers with signs, powers and units, formulas, and limits. A line is read from the
 * right, each piece in the order in which it was written, and a foreign piece from the left. So only what other programs would
 * turn is kept, and never more than one piece: kept together, two numbers would stand beside each other's words.
 */
import { isSize, isSum } from "./numbers.ts";
import { endOf, isJoint, type Token, tokensOf } from "./tokens.ts";

/**
 * It has a sign, an operator or a unit, or begins with a bracket. Dates, ranges and prices have none, and are read from the
 * right in Arabic.
 */
const IS_EXPRESSION =
  /^(?:\(?[-−+±<>≤≥≈~√#]|°\p{L}|%(?:\d+\$)?[a-z])|^\P{L}*\d(?:[\s/-]|\s?[%‰°]\s?)?\p{L}|^[([]\S*\p{L}\S*[)\]] ?[^\s(]|(?![~|])[\p{Sm}^#]|^[\d.,]+ ?°$|^\d+ (?:: )?\d|^\d+ ?[¼-¾⅐-⅞]|^[[\]].*\d ?;|-$/u;
/** It runs from the left by itself. */
const IS_PROSE = /^\p{L}.* \p{L}+ \p{L}/su;
/** Typed for "×", unlike the variable in "2 x = 10". */
const TYPED_TIMES = /(?<=[\d)] ?)x(?= ?[\d(])/gi;
/** From which the numbers behind it would run from the left, as in "Zoom: 120 ÷ 12 = 10 دنانير". */
const ENDS_IN_NAME = /\p{sc=Latin}[^\p{L}\n]*$/u;
const LONGEST_END = 40;
const HAS_HEBREW = /\p{sc=Hebrew}/u;
/** Behind an Arabic word, each number of a sum begins anew. */
const ENDS_IN_ARABIC = /[\p{sc=Arabic}\p{sc=Hebrew}][^\p{L}\n]*$/u;
/** Elsewhere, these signs join two numbers without blanks, as in "25-3=22". */
const IS_TIGHT = /\d[-−+]\d/;
/** Its bracket may be that of several. */
const NUMBER_OF_SUM = /^\(.+\)$|[^()]+/;
/** Within a piece without blanks. A sign that no number stands before is that of the next one. */
const JOINT_OF_SUM = /((?<=[\p{N})%] ?)[-−–+]|[×÷*·=≈≠<>≤≥]|(?<= ):(?= ))/u;
/** As in "5°م", whose sign would else stay with the number and stand before it. */
const IS_BEFORE_DEGREES = /^\d°[\p{sc=Arabic}\p{sc=Hebrew}]/u;
const IS_COMPARISON = /^[<>≤≥≈±]$/;
const HAS_ARROW = /[→⇒⟶⇌]/;
const HAS_ARROW_TO_LEFT = /[←⇐⟵]$/;
/** The name of a quantity, as "س" is, or the place for one. "و" is written apart by some. */
const IS_UNKNOWN = /^(?:(?![وف])\p{L}\p{M}*|[._…□]+)$/u;
/** As 06-5551234 or 2027-001: it counts nothing, so no unit stands behind it. */
const IS_REFERENCE = /^\+|(?:^|[(/–-])[0٠۰]\p{Nd}/u;
const IS_STROKE = /^[-–/·]$/;
const IS_OF_FORMULA = /^(?:[=≡∝+−×÷*±]|10[⁻^\p{No}].*|.*[→⇒⟶⇌←⇐⟵].*)$/u;
const IS_TIMES = /^[×*]$/;
const IS_NUMBER = /^[-−+]?[\d.,]+$/;

const isComparison = (token: Token | undefined) => IS_COMPARISON.test(token?.text ?? "");

/** What stands between two Arabic words, or between commas and brackets. */
interface Stretch {
  readonly tokens: readonly Token[];
  readonly before: Token | undefined;
  readonly after: Token | undefined;
  /** With the words before it, as the end of "2 ≤ الحرارة ≤ 8" is. */
  readonly isCompared: boolean;
}

const isBetween = ({ kind }: Token) => kind === "arabic" || kind === "border";

/**
 * Strokes and dashes with blanks around them part what people write side by side: "065341200 / WhatsApp 0795550011". In a
 * formula, as in "V / (10 × m) = 3", and between units, as in "5 mg / ml", they belong to one thing.
 */
function partingStrokes(stretch: readonly Token[]): Token[] {
  if (stretch.some(({ text }) => IS_OF_FORMULA.test(text))) return [];
  return stretch.filter(({ text }, index) => {
    const [before, next, behind] = [stretch[index - 1], stretch[index + 1], stretch[index + 2]];
    if (!IS_STROKE.test(text) || !before || !next) return false;
    const isWord = /^\p{L}+$/u.test(next.text) && (!behind || isJoint(behind));
    return !isWord || (next.kind === "word" && !/\p{L}$/u.test(before.text));
  });
}

function withStrokesAsBorders(tokens: readonly Token[]): Token[] {
  const strokes = new Set<Token>();
  let stretch: Token[] = [];
  for (const token of [...tokens, undefined]) {
    if (token && !isBetween(token)) stretch.push(token);
    else {
      for (const stroke of partingStrokes(stretch)) strokes.add(stroke);
      stretch = [];
    }
  }
  return tokens.map((token) => (strokes.has(token) ? { ...token, kind: "border" } : token));
}

function stretchesOf(tokens: readonly Token[]): Stretch[] {
  const stretches: Stretch[] = [];
  let [start, isCompared] = [0, false];
  for (const [index, token] of [...tokens, undefined].entries()) {
    if (token && !isBetween(token)) continue;
    const own = tokens.slice(start, index);
    if (own.length) stretches.push({ tokens: own, before: tokens[start - 1], after: token, isCompared });
    if (own.length || token?.kind === "border")
      isCompared = token?.kind === "arabic" && isComparison(own.at(-1));
    start = index + 1;
  }
  return stretches;
}

const hasNumber = ({ tokens }: Stretch) => tokens.some(({ text }) => /\p{Nd}/u.test(text));

/** As in "WhatsApp 0795550011 / 065341200". The dash before a number may be that of "Open 9:00 - 17:00". */
function isBesideNext(stretch: Stretch, next: Stretch | undefined): boolean {
  if (!next || stretch.after !== next.before || !(hasNumber(stretch) || hasNumber(next))) return false;
  const isRange = /^[-–]$/.test(next.before?.text ?? "") && !/^\p{L}/u.test(next.tokens[0]?.text ?? "");
  return /^[-–/·|،؛]$/.test(next.before?.text ?? "") && !isRange;
}

/**
 * An equation with Arabic words is read from the right, one relation after the other, and what an operator ties to a word
 * stands alone. Any other is one. A sign of comparison goes with the number behind it: turned around, "يُحفظ < 25 °C" would say
 * the opposite. What is compared with a variable, as in "س < 7", is read from its side.
 */
function groupsOf({ tokens, before, after, isCompared }: Stretch): Token[][] {
  const [first, second] = tokens;
  const last = tokens.at(-1);
  const isDash = (token: Token | undefined) => /^[-–]$/.test(token?.text ?? "");
  const hasFormula = /^\p{L}/u.test(second?.text ?? "") || tokens.some(({ text }) => HAS_ARROW.test(text));
  const isWrittenFromRight = tokens.some(
    ({ kind, text }) => kind === "relation" && HAS_ARROW_TO_LEFT.test(text),
  );
  const isBehindUnknown = IS_UNKNOWN.test(before?.text ?? "");
  const isLimit = isComparison(first) && !isCompared && !isBehindUnknown;
  // As in "رواتب 2026 = 120 JOD".
  const isNamed = IS_NUMBER.test(first?.text ?? "") && second?.text === "=";
  const isBehind =
    (isNamed || isJoint(first)) &&
    (before?.kind === "arabic" || before?.text === ")" || isBehindUnknown) &&
    !isLimit &&
    !(isDash(first) && hasFormula);
  const isBefore = isJoint(last) && (after?.kind === "arabic" || after?.text === "(") && !isDash(last);
  const isEquation = isBehind || isBefore || isWrittenFromRight;
  const relations = [...tokens.keys()].filter((index) => tokens[index]?.kind === "relation");
  const endOfFirst = isBehind && first?.kind === "operator" ? (relations[0] ?? tokens.length) : 0;
  const startOfLast = isBefore && last?.kind === "operator" ? (relations.at(-1) ?? -1) : tokens.length;
  const groups: Token[][] = [[]];
  for (const [index, token] of tokens.entries()) {
    const isAlone = token.kind === "operator" && (index < endOfFirst || index > startOfLast);
    if (index ? isEquation && isComparison(token) && token.kind === "relation" : isLimit)
      groups.push([token]);
    else if (isAlone || (isEquation && token.kind === "relation")) groups.push([]);
    else groups.at(-1)?.push(token);
  }
  return groups;
}

/** Numbers without a sign between them are several, and so are a quantity and a name. */
function phrasesOf(group: readonly Token[]): Token[][] {
  const phrases: Token[][] = [];
  const isEquation = group.some(({ kind }) => kind === "relation");
  const isProduct = group.every(({ kind, text }) => kind !== "operator" || IS_TIMES.test(text));
  for (const [index, token] of group.entries()) {
    const before = group[index - 1];
    const phrase = phrases.at(-1);
    const isNext = IS_NUMBER.test(before?.text ?? "") && /^[-−+]?\d/.test(token.text);
    // As in "1 1/2", or in "WhatsApp 0500 111 222": from its first letter on, a text runs from the left anyway.
    const goesOn = isNext && (/^\d\/\d$/.test(token.text) || phrase?.some(({ text }) => /\p{L}/u.test(text)));
    // In a list, the unit of the last one is that of all.
    if (isNext && !goesOn && /^\d/.test(token.text) && token.kind !== "code") return phrases;
    // As in "Tel.: +962", unlike "5ml:3–4 مل".
    const isNamed = /\p{L}[.:]+$/u.test(before?.text ?? "") && endOf(before as Token) < token.start;
    const isCode =
      (token.kind === "code" && before?.kind !== "relation" && !isNamed) ||
      (before?.kind === "code" && (IS_REFERENCE.test(before.text) || !/^[\p{L}%‰°=]/u.test(token.text)));
    // As in "160 × 85 × 74 cm". A product says the same from either side, but for a power of ten.
    const isListed =
      IS_TIMES.test(before?.text ?? "") &&
      isProduct &&
      !isEquation &&
      /^\d/.test(phrase?.[0]?.text ?? "") &&
      /^(?!10[\p{No}⁻^])\d/u.test(token.text);
    const next = group[index + 1];
    // As in "2 L Acetone" or "5 % Dextrose", but not in "25 JOD Samir 30 JOD".
    const isCounted =
      before &&
      /^(?:operand|unit)$/.test(before.kind) &&
      /[\p{L}%]$/u.test(before.text) &&
      (!next || isJoint(next));
    const isName =
      token.kind === "word" &&
      !isJoint(before) &&
      !isCounted &&
      !/^\p{Ll}/u.test(token.text) &&
      !phrase?.some(({ kind }) => kind === "word");
    const isNew = isListed || isCode || isName || (isNamed && isCalculation(group.slice(index)));
    if (!phrase || (isNext && !goesOn) || isNew) phrases.push([token]);
    else phrase.push(token);
  }
  return phrases;
}

const isCalculation = (phrase: readonly Token[]): boolean =>
  isSum(
    phrase
      .map(({ text }) => text)
      .join(" ")
      .replace(TYPED_TIMES, "×"),
  );

/**
 * As all programs show it, a sum is read from the right, as the words around it are: from the left, "1,400 ÷ 2 = 700 دينار" would have
 * its unit beside 1,400. So only each of its numbers keeps its order.
 */
function numbersOf(calculation: readonly Token[], text: string): Token[][] {
  const start = calculation[0]?.start ?? 0;
  const own = text.slice(start, endOf(calculation.at(-1) as Token));
  const before = text.slice(Math.max(0, start - LONGEST_END), start);
  const isTurned =
    ENDS_IN_NAME.test(before) || (IS_TIGHT.test(own) && !ENDS_IN_ARABIC.test(before)) || /x/i.test(own);
  const numbers: Token[][] = [[]];
  for (const token of calculation) {
    const isWhole = isJoint(token) || token.kind === "code";
    const parts = isWhole ? [token.text] : token.text.split(JOINT_OF_SUM);
    const kind = isTurned ? "code" : token.kind;
    let start = token.start;
    for (const [index, part] of parts.entries()) {
      const number = NUMBER_OF_SUM.exec(part);
      if (isJoint(token) || index % 2) numbers.push([]);
      else if (number) numbers.at(-1)?.push({ kind, start: start + number.index, text: number[0] });
      start += part.length;
    }
  }
  return numbers;
}

const withoutLooseEnds = (phrase: readonly Token[]): Token[] => {
  const start = phrase.findIndex(
    (token) => token.kind !== "unit" && (!isJoint(token) || isComparison(token)),
  );
  const end = phrase.findLastIndex((token) => !isJoint(token));
  return start < 0 ? [] : phrase.slice(start, end + 1);
};

/**
 * A text from the right in parts. Those at odd places are read from the left as a whole, and Arabic words before them would
 * turn them around. So are the numbers that are `named`.
 */
export function partsInOrder(text: string, named?: readonly string[]): string[] {
  const parts: string[] = [];
  let end = 0;
  const stretches = stretchesOf(withStrokesAsBorders(tokensOf(text, named))).map((stretch) => {
    const groups = groupsOf(stretch);
    return { ...stretch, groups, phrases: groups.flatMap(phrasesOf) };
  });
  for (const [index, stretch] of stretches.entries()) {
    // Hebrew writes sums from the left, but for one with its unit.
    const isFromRight = !HAS_HEBREW.test(text) || stretch.after?.kind === "arabic";
    // Side by side, foreign ones would run from the left again.
    const areMany =
      isBesideNext(stretch, stretches[index + 1]) ||
      stretch.groups.filter((group) => group.some(({ text }) => /\p{L}/u.test(text))).length > 1;
    const phrases = stretch.phrases
      .flatMap((phrase) => (isFromRight && isCalculation(phrase) ? numbersOf(phrase, text) : [phrase]))
      .map(withoutLooseEnds);
    for (const phrase of phrases) {
      const [first] = phrase;
      const last = phrase.at(-1);
      if (!first || !last) continue;
      const own = text.slice(first.start, endOf(last));
      const isApart = (areMany && /\p{L}/u.test(own)) || IS_BEFORE_DEGREES.test(text.slice(endOf(last) - 1));
      if (!isApart && !isKept(phrase, own)) continue;
      parts.push(text.slice(end, first.start), own);
      end = endOf(last);
    }
  }
  return [...parts, text.slice(end)];
}

function isKept(phrase: readonly Token[], text: string): boolean {
  if (phrase.some(({ kind }) => kind === "code")) return true;
  // From its first letter on, a text runs from the left anyway, but for a sign at its end and the "2" of "2.docx".
  if (/^\p{L}(?:.*[+%‰↑↓]|\S*[.:]\S*\/)$/su.test(text)) return true;
  if (phrase[0]?.kind === "word") return HAS_ARROW.test(text) || /^\d+\.\p{L}\S*$/u.test(text);
  if (isSize(text)) return false;
  return IS_EXPRESSION.test(text) && !IS_PROSE.test(text);
}

const ARROWS = ["→⇒⟶", "←⇐⟵"] as const;
const withTurned = (text: string, arrows: RegExp): string =>
  text.replace(arrows, (arrow) => ARROWS[1].charAt(ARROWS[0].indexOf(arrow)));
const ARROW_BETWEEN_WORDS =
  /(?<=[\p{sc=Arabic}\p{sc=Hebrew}][^\p{L}\p{N}]*)[→⇒⟶](?=[^\p{L}\p{N}]*[\p{sc=Arabic}\p{sc=Hebrew}])/gu;

function cutAs(parts: readonly string[], text: string): string[] {
  let end = 0;
  return parts.map(({ length }) => {
    end += length;
    return text.slice(end - length, end);
  });
}

/**
 * The texts that make up a line. What stands between Arabic words is read from the right, but no program turns an arrow around:
 * "الحمض → الماء" would pour water into acid. Whoever writes arrows to both sides means the sides.
 */
export function withArrowsTurned(texts: readonly string[], direction: "ltr" | "rtl"): string[] {
  const line = texts.join("");
  if (!/[→⇒⟶]/.test(line) || /[←⇐⟵]/.test(line)) return [...texts];
  if (direction === "ltr") return cutAs(texts, withTurned(line, ARROW_BETWEEN_WORDS));
  const parts = partsInOrder(line).map((part, index) => (index % 2 ? part : withTurned(part, /[→⇒⟶]/g)));
  return cutAs(texts, parts.join(""));
}

/** The same of each of the texts that make up a line. A power may be one of its own. */
export function partsOfLineInOrder(texts: readonly string[], named?: readonly string[]): string[][] {
  const parts = partsInOrder(texts.join(""), named).entries();
  let [place, rest] = [0, ""];
  return texts.map((text) => {
    const own = [""];
    for (let start = 0; start < text.length; ) {
      while (!rest) [place, rest] = parts.next().value ?? [0, text];
      const part = rest.slice(0, text.length - start);
      if (place % 2 === own.length % 2) own.push(part);
      else own[own.length - 1] += part;
      start += part.length;
      rest = rest.slice(part.length);
    }
    return own;
  });
}
