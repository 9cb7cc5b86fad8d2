/*
 * "£27,400.00" and "1 200 kr" are numbers to whoever adds them up, and "Room 12" may be a name. A currency's sign tells, and
 * so does a mark between thousands, which no name has. Otherwise a word that stands beside each figure of a column is taken
 * for their unit, and the agent is told.
 */
import { withPlainDigits } from "../../../shared/values/index.ts";

const WORD = String.raw`\p{L}[^\p{Nd}\s()%"+−-]*`;
const MARK = String.raw`(?:${WORD}|\p{Sc})`;
const AMOUNT = new RegExp(
  String.raw`^(\()?([-+−])?\s?(${MARK}\s?)?((?<=[\p{Sc}\s])[-+−])?(\p{Nd}(?:[\p{Nd}.,'’\u066b\u066c\s]*\p{Nd})?)(\s?${MARK})?(\))?$`,
  "u",
);
const CURRENCY = /\p{Sc}/u;
const DIGIT = /\p{Nd}/u;
const SPACE_IN_THOUSANDS = /(?<=\d)[\s'’](?=\d{3}(?!\d))/g;
const THOUSANDS = /^\d{1,3}(?:[.,'’]\d{3})+(?!\d)|^\d{1,3}(?: \d{3})+[.,]\d/;
/** Behind a word, as in "Tel 555 123 456", these would be a telephone's. */
const SPACED_THOUSANDS = /^\d{1,3}(?: \d{3})+$/;

interface Amount {
  /** The sign or word alone; empty for a figure without one. */
  readonly mark: string;
  readonly before: string;
  readonly behind: string;
  readonly minus: "" | "-" | "+" | "(";
  /** As in "£-5". */
  readonly isSignInside: boolean;
  readonly written: string;
  /** Without spaces between its thousands. */
  readonly figure: string;
}

export interface Amounts {
  /** Of the whole column, where its figures are surely amounts. */
  readonly mark?: string;
  /** Only the column tells that the mark is a unit. */
  readonly isByColumn?: boolean;
  /** Those with a sign or a word. */
  readonly texts: readonly string[];
  readonly figures: readonly string[];
}

export function readAmount(text: string): Amount | null {
  const parts = AMOUNT.exec(text.replace(/\p{Cf}/gu, "").trim());
  if (!parts) return null;
  const [, open, outer, before = "", inner, digits = "", behind = "", close] = parts;
  if (Boolean(open) !== Boolean(close) || [open, outer, inner].filter(Boolean).length > 1) return null;
  const written = withPlainDigits(digits);
  const sign = outer ?? inner;
  return {
    mark: `${before.trim()}${behind.trim()}`,
    before,
    behind,
    minus: open ? "(" : sign === "+" ? "+" : sign ? "-" : "",
    isSignInside: inner !== undefined,
    written,
    figure: written.replace(SPACE_IN_THOUSANDS, ""),
  };
}

const isSurelyCounted = ({ mark, behind, written }: Amount) =>
  CURRENCY.test(mark) || THOUSANDS.test(written) || (behind !== "" && SPACED_THOUSANDS.test(written));

/** "K1001" is a code, and so are padded figures, telephones, and "5a" where all have the same. */
function isUnitOf(amounts: readonly Amount[]): boolean {
  const isInOneWord = amounts.length === 1 && amounts.some(({ behind }) => /^\p{L}/u.test(behind));
  const isCode = ({ before, behind, written }: Amount) =>
    /\p{L}$/u.test(before) || (before !== "" && behind !== "") || /^0\d|\s|\d{16}/.test(written);
  return !isInOneWord && !amounts.some(isCode);
}

/** Undefined for a column without any. Its first text is the header. */
export function amountsIn([, ...column]: readonly string[]): Amounts | undefined {
  const texts: string[] = [];
  const amounts: Amount[] = [];
  let others = 0;
  for (const text of column) {
    const amount = DIGIT.test(text) ? readAmount(text) : null;
    if (amount?.mark) {
      texts.push(text);
      amounts.push(amount);
    } else if (!amount && DIGIT.test(text)) others += 1;
  }
  const [first] = amounts;
  if (!first) return undefined;
  const isOfOne = amounts.every(({ mark }) => mark === first.mark);
  const isCounted = amounts.some(isSurelyCounted);
  const isByColumn =
    !isCounted && isOfOne && texts.length === column.filter(Boolean).length && isUnitOf(amounts);
  const isSure = isByColumn || (isOfOne && isCounted && (others === 0 || CURRENCY.test(first.mark)));
  // Names and remarks have figures, too.
  if (!isCounted && (!isOfOne || texts.length * 2 <= column.length)) return undefined;
  return {
    ...(isSure && { mark: first.mark, isByColumn }),
    texts,
    figures: amounts.map(({ figure }) => figure),
  };
}
