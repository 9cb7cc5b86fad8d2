/*
 * "905", below it "- 467", below that a line. Markdown makes a list or a heading of them, in which nobody sees whether to add or to
 * subtract.
 */

const LISTED = /^ {0,3}(?:\+ ?\d[\d.,]* *(?:\n|$)|[-*] ?\d[\d.,]* *\n *(?:-{2,}|=+|_{2,}) *(?:\n|$))/;
/** Also a lone "=", behind which the result is to be written. */
const UNDERLINED = /^ {0,3}(?:[-+*×÷] ?\d[\d.,]* *\n|[^\n]*\d[^\n]*\n *[-=] *(?:\n|$))/;

/** Whether what looks like the beginning of a list is a line of a sum. */
export const isSummand = (source: string): boolean => LISTED.test(source);

/** Whether what looks like a heading with a line below it is one. */
export const isUnderlinedSum = (source: string): boolean => UNDERLINED.test(source);
