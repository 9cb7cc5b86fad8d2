/*
 * "姓名：______": underscores to write on. Markdown reads two as bold type as well, and nothing in "__是首都，答案：__" tells
 * which is meant. A lost blank spoils a worksheet unseen, so none of them is emphasis: "**" is there for that.
 */

/** Writing without spaces between its words, and its punctuation. In it, one underscore may be a blank too. */
const UNSPACED =
  /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}\u3000-\u303f\uff01-\uff65]/u;

const isBlank = (run: string, before: string, after: string): boolean =>
  run.length > 1 || UNSPACED.test(before + after);

/** The underscores that a text begins with, unless they emphasise. `before` is the character in front. */
export function readBlank(source: string, before: string): string | undefined {
  const run = /^_+/.exec(source)?.[0];
  return run && isBlank(run, before, source.charAt(run.length)) ? run : undefined;
}

/** At the same length, with letters in place of the blanks. */
export const maskBlanks = (text: string): string =>
  text.replace(/_+/g, (run, start: number) =>
    isBlank(run, text.charAt(start - 1), text.charAt(start + run.length)) ? "a".repeat(run.length) : run,
  );

/** What there is to write on in a line that would part the text. Only `___` does. */
export function blankLineOf(rule: string): string | undefined {
  const line = rule.trim();
  return line.startsWith("_") && line !== "___" ? line : undefined;
}
