/* "- - - ✂ - - -" above what is to be cut off and handed in. */

const DASH = "[-–—─━┄┅┈┉╌╍]";
const CUT_LINE = new RegExp(`^(?:${DASH}|\\s)*(?:[✀-✄]|(?:${DASH}\\s*){6})`, "u");

/** Scissors, or a line of dashes, also around a word such as 沿此线剪下. */
export const isCutLine = (text: string): boolean => CUT_LINE.test(text);

/** Markdown would make a list in a list of each dash, and nobody means three that begin in one line. */
export const isDrawnLine = (source: string): boolean => /^ {0,3}(?:[-*+][ \t]+){3}/.test(source);
