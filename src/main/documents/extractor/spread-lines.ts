const LETTER = "[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}]";
const SIGN = "[，。、；：！？（）《》“”]";
/** Nobody types a blank before these. */
const SPREAD_LINE = new RegExp(`^.*${LETTER} [，。、；].*$`, "gmu");
const TOUCHING = new RegExp(`${LETTER}(?=${LETTER})`, "gu");
const APART = new RegExp(`(?<=${LETTER}) (?=${LETTER})`, "gu");
const BLANK = new RegExp(`(?<=${LETTER}|${SIGN}) (?=${LETTER}|${SIGN})`, "gu");

/**
 * In a justified line with few letters, as in a narrow column, the library reads a blank behind each of them, so that a
 * search for its words finds nothing.
 */
export const withSpreadLinesClosed = (text: string): string =>
  text.replace(SPREAD_LINE, (line) => {
    const countOf = (pairs: RegExp) => line.match(pairs)?.length ?? 0;
    return countOf(APART) > countOf(TOUCHING) ? line.replace(BLANK, "") : line;
  });
