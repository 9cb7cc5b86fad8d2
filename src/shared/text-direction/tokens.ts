/* Reads a line as what it consists of, as far as its order depends on that. */
import { amountsBehindNames } from "./amounts.ts";
import { withGroupsApart } from "./numbers.ts";
import { quotationsApart } from "./quotations.ts";

/**
 * Among `border` are commas, quotes, and the brackets of a sentence. A `unit` stands behind a blank, as in "5 %". A `code` is a
 * number in groups or a foreign sentence in quotation marks, and a `word` one of another script that is no unit, variable or chemical element.
 */
type Kind = "arabic" | "border" | "relation" | "operator" | "unit" | "code" | "word" | "operand";

export interface Token {
  readonly kind: Kind;
  readonly start: number;
  readonly text: string;
}

export const endOf = ({ start, text }: Token) => start + text.length;
export const isJoint = (token: Token | undefined) => /^(?:relation|operator)$/.test(token?.kind ?? "");

/**
 * With its vowel marks, the stroke of "لـ", by which a foreign word is tied, and the sign of "°م". "٪" is a sign as "%" is.
 */
const ARABIC = /°?(?:(?!٪)[\p{sc=Arabic}\p{sc=Hebrew}\u0640]\p{M}*)+/uy;
/** Within a number or a name they part nothing, but a stroke does in "065341200/WhatsApp 0795550011". */
const MARK =
  /\/(?=\+\p{Nd}|\p{Lu}\p{Ll})(?<=(?<![^\s(])\+?\p{Nd}[\p{Nd}.,:/-]*\/)|[\n\t،؛؟"“”„«»‹›`]|[.,:;!?…]{1,3}(?=[\s*_'"”»›`]|$)|(?<!\S)[*_']{1,3}(?=\S)|(?<=[^\s\d])[*_']{1,3}(?!\S)/uy;
const BLANK = /^(?:[^\S\n\t]|[\u200e\u200f\u202b\u202c\u2066-\u2069])/;
/** As [4.0 ; 4.6], or ]4.6 ; 14] where an end is left out. */
const INTERVAL = /[[\]] ?[-−+]?\d[\d.,]* ?[;,] ?[-−+]?[\d∞][\d.,]* ?[[\]]/y;

const LETTERS = /[A-Za-z]+/y;
/** With its stop, as in "No. 12" or "Tel.: +962". */
const NAME_OF_NUMBER = /^\p{Lu}(?:\p{Ll}{1,3}\.|\p{Ll}+\.?:)$/u;
const STOP_OF_NAME = /[.:]+(?= [+(]?\p{Nd})(?<=\p{sc=Latin}[.:]+)/uy;

/** As in "قال «5 mg now, 40 mg daily.»". One that begins and ends with a letter runs from the left by itself. */
const isForeignSentence = (quoted: string): boolean =>
  /\s\p{L}{2}/u.test(quoted.replace(/^.*?\p{L}{2}/u, "")) &&
  /^\P{L}|\P{L}$/u.test(quoted) &&
  !/[\p{sc=Arabic}\p{sc=Hebrew}]/u.test(quoted);

const KINDS: readonly (readonly [Kind, RegExp])[] = [
  ["relation", /^(?:[=≠≡∝∈<>≤≥≈]|\P{N}{0,5}[→⇒⟶←⇐⟵⇌⇄↔⇔]|<?[-=]{1,2}>|[<>]=)$/u],
  ["operator", /^[-−–+×÷*/·±∓]$/],
  ["unit", /^[%‰٪°↑↓\p{Sc}]$/u],
  ["word", NAME_OF_NUMBER],
  // "2-propanol" is one name. As one expression, both forms take ten times as long to compile.
  ["word", /(?<!\p{L}|\d-)\p{L}*(?:\p{Lu}\p{Ll}|\p{Ll}{4})\p{Ll}/u],
  ["word", /(?:[@_]|\.\p{L})\p{L}/u],
  ["operand", /[\p{L}\p{N}]/u],
];
const kindOf = (text: string): Kind => KINDS.find(([, form]) => form.test(text))?.[0] ?? "border";

const lengthOf = (form: RegExp, text: string, start: number): number => {
  form.lastIndex = start;
  return form.test(text) ? form.lastIndex - start : 0;
};

/** The lengths of what is one thing whatever stands in it, by the places where it begins. */
function wholesIn(text: string, named?: readonly string[]) {
  const amounts = amountsBehindNames(text);
  const codes = new Map(amounts);
  for (const parts of [withGroupsApart(text, named), quotationsApart(text, isForeignSentence)]) {
    let place = 0;
    for (const [index, { length }] of parts.entries()) {
      if (index % 2) codes.set(place, length);
      place += length;
    }
  }
  const brackets = new Map<number, number>();
  let open: number[] = [];
  for (const { 0: sign, index } of text.matchAll(/[()[\]\n]|(?!٪)[\p{sc=Arabic}\p{sc=Hebrew}]/gu)) {
    if (/[([]/.test(sign)) open.push(index);
    else if (/[)\]]/.test(sign)) {
      const start = open.pop();
      if (start !== undefined) brackets.set(start, index + 1 - start);
    } else open = [];
  }
  return { amounts, codes, brackets };
}

/** As in "(a + b) / 2", "(NH₄)₂SO₄", "2H₂O (l)", "(25 ± 1) kg" or "[Ne] 3s²". Other brackets belong to the sentence. */
const isOfFormula = (brackets: string, rest: string, before: Token | undefined) =>
  (/^\([\d.,]+ ?[-−–±×] ?[\d.,]+\)$/.test(brackets) && /^ [\p{sc=Latin}°]/u.test(rest)) ||
  /^(?: ?[\p{Sm}/·^%‰]|[([²³]|-?(?![\p{sc=Arabic}\p{sc=Hebrew}])[\p{L}\p{N}]| \d[spdf])/u.test(rest) ||
  isJoint(before) ||
  (before?.kind === "operand" && /^\(\p{Ll}{1,2}\)$/u.test(brackets));

/** Between an Arabic word and what is written at it. */
const JOINT_AT_WORD = /^[-−–+×÷*/·±=<>≤≥≈→←]/;
/** As in "بـ-5" or "و≥ 3". Behind another word, the sign of "فاتورة-12" and "س-5" belongs to both. */
const OWN_SIGN = /^[-−+±<>≤≥≈]/;
const PREFIX = /^(?:[وف]|\p{L}+\u0640)$/u;

export function tokensOf(text: string, named?: readonly string[]): Token[] {
  const tokens: Token[] = [];
  const { amounts, codes, brackets } = wholesIn(text, named);
  const isList = /^\s*(?:[A-Za-z]|\d{1,2})- /.test(text);

  /** Of a name that goes on with its number. In "Concor: 6 حبات", that is of the Arabic word, and "45 JOD. 2027-001" are two things. */
  const lengthOfStop = (start: number, place: number) => {
    const length = lengthOf(STOP_OF_NAME, text, place);
    const next = place + length + 1;
    if (!length || amounts.has(next)) return 0;
    const name = text.slice(start, place + length);
    const isUnit = /^\p{L}+\.$/u.test(name)
      ? /^\p{N}+$/u.test(tokens.at(-1)?.text ?? "")
      : name.endsWith(".");
    return NAME_OF_NUMBER.test(name) || (codes.has(next) && !isUnit) ? length : 0;
  };

  const isBorder = (place: number) =>
    BLANK.test(text.charAt(place)) || lengthOf(ARABIC, text, place) > 0 || lengthOf(MARK, text, place) > 0;

  /** As in "A) 5 m", but not in "وسط (M)". */
  const isOfChoice = (start: number, end: number) => {
    const before = tokens.at(-1);
    return (
      /^[A-Za-z]\)$/.test(text.slice(start, end + 1)) &&
      !/\([^()\n]*$/.test(text.slice(0, start)) &&
      !isJoint(before) &&
      !/\p{N}$/u.test(before?.text ?? "")
    );
  };

  /** Of the bracket with all that stands in it, if the piece that begins at `start` goes on with that. */
  const lengthOfBrackets = (start: number, end: number): number => {
    const length = brackets.get(end) ?? 0;
    const behind = end + length;
    const isOwn =
      end > start || isOfFormula(text.slice(end, behind), text.slice(behind, behind + 4), tokens.at(-1));
    return isOwn ? length : 0;
  };

  /** Only a number in groups and what stands in brackets may have blanks. */
  const endOfPiece = (start: number): number => {
    let end = start;
    while (end < text.length && (end === start || !amounts.has(end))) {
      const whole = codes.get(end) || lengthOf(LETTERS, text, end) || lengthOf(INTERVAL, text, end);
      const stop = whole ? 0 : lengthOfStop(start, end);
      if (stop) return end + stop;
      if (!whole && isBorder(end)) break;
      const length = whole || lengthOfBrackets(start, end);
      if (!length && /[()[\]]/.test(text.charAt(end)) && !isOfChoice(start, end)) break;
      end += length || 1;
    }
    return end;
  };

  const push = (kind: Kind, start: number, length: number) =>
    tokens.push({ kind, start, text: text.slice(start, start + length) });

  /** A sign between an Arabic word and what is written at it is a token of its own. */
  const addPiece = (start: number): void => {
    const end = Math.max(endOfPiece(start), start + 1);
    const piece = text.slice(start, end);
    const before = tokens.at(-1);
    if (before?.kind === "arabic" && endOf(before) === start) {
      if (/^\p{No}/u.test(piece)) return void push("arabic", start, 1);
      const isOwnSign = OWN_SIGN.test(piece) && PREFIX.test(before.text);
      if (JOINT_AT_WORD.test(piece) && !isOwnSign) return void push(kindOf(piece.charAt(0)), start, 1);
    }
    const isTied = piece.length > 1 && JOINT_AT_WORD.test(piece.slice(-1)) && lengthOf(ARABIC, text, end) > 0;
    const own = isTied ? piece.slice(0, -1) : piece;
    const isOfList = isList && /^(?:[A-Za-z]|\d{1,2})-$/.test(own);
    push(isOfList ? "border" : codes.has(start) ? "code" : kindOf(own), start, own.length);
  };

  for (let place = 0; place < text.length; ) {
    let word = codes.has(place) ? 0 : lengthOf(ARABIC, text, place);
    // Arabic digits belong to the script of a word such as "و" before them.
    for (let length = 1; length < word; length += 1) if (codes.has(place + length)) word = length;
    const mark = word || codes.has(place) ? 0 : lengthOf(MARK, text, place);
    if (BLANK.test(text.charAt(place))) place += 1;
    else {
      if (word) push("arabic", place, word);
      else if (mark) push("border", place, mark);
      else addPiece(place);
      place = endOf(tokens.at(-1) as Token);
    }
  }
  return tokens;
}
