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

const COLUMNS = /(\\begin\s*\{d?array\}\s*)\{((?:[^{}]|\{(?:[^{}]|\{[^{}]*\})*\})*)\}/g;
/** What stands between two columns, or around them, when it only sets their distance. */
const GAP = /[@!]\{(?:\s|~|\\[,:;! ]|\\q?quad|\\hspace\*?\{[^{}]*\})*\}/g;
const REPEATED = /\*\{(\d)\}\{([lcr|]*)\}/g;

const ENCLOSED: Readonly<Record<string, string>> = {
  longdiv: "\\overline{)",
  bottom: "\\underline{",
  top: "\\overline{",
  updiagonalstrike: "\\cancel{",
  downdiagonalstrike: "\\bcancel{",
  horizontalstrike: "\\sout{",
};

/**
 * A formula in words that KaTeX knows, which lacks some that written sums are usually set with. `isTight` when the columns
 * of digits stand close together.
 */
export function sumNotation(formula: string): { tex: string; isTight: boolean } {
  let isTight = false;
  const tex = formula
    .replace(COLUMNS, (_, begin: string, columns: string) => {
      const known = columns.replace(GAP, "");
      isTight ||= known !== columns;
      return `${begin}{${known.replace(REPEATED, (_, count, repeated) => repeated.repeat(Number(count)))}}`;
    })
    .replace(/\\require\s*\{[^{}]*\}/g, "")
    .replace(/\\cline\s*\{[^{}]*\}/g, "\\hline ")
    .replace(
      /\\enclose\s*\{([^{}]*)\}\s*(?:\[[^\]]*\]\s*)?\{/g,
      (_, name: string) => ENCLOSED[name.trim()] ?? "\\boxed{",
    );
  return { tex, isTight };
}
