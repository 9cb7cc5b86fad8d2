/* Functions of other programs than Excel, such as those of feeds, add-ins and macros. */

/** Excel's own have capital letters, and all but these LibreOffice has too. */
const FOREIGN =
  /(?<![\p{L}\p{N}_.])(?:(?!_xlfn\.|[A-Z\d.]+\($)[\p{L}_][\p{L}\p{N}_.]*|RTD|CUBE[A-Z]+|PHONETIC)\($/u;
const LONGEST_NAME = 255;
const NO_CALLS = /"(?:[^"]|"")*"|'(?:[^']|'')*'|\[[^\]]*\]/g;

/** Of a whole sheet, "yes" only means that some formula may. A search through all its words would take ten seconds. */
export function mayCallForeign(text: string): boolean {
  for (let at = text.indexOf("("); at >= 0; at = text.indexOf("(", at + 1))
    if (FOREIGN.test(text.slice(Math.max(0, at - LONGEST_NAME), at + 1))) return true;
  return false;
}

/** A script may have written one of Excel's own in small letters: only LibreOffice tells whether it knows that. */
export const callsForeign = (formula: string): boolean =>
  mayCallForeign(formula) && mayCallForeign(formula.replace(NO_CALLS, ""));
