/* "姓名：______": underscores to write on, which markdown takes for emphasis or for a line across the page. */

/** Emphasised text begins with a word or a number, perhaps in brackets or quotation marks. */
const BEGINNING = /^[\p{L}\p{M}\p{N}\p{Ps}\p{Pi}\p{Extended_Pictographic}"'`¿¡]/u;
/** After these it has not ended. */
const NO_END = /^$|[\s\p{Ps}\p{Pi}\p{Sm}\p{Pd}/]/u;

/** What two or more underscores can be. Nobody emphasises with three. */
function rolesOf(run: string, before: string, after: string) {
  const isQuoted = /["']/.test(before) && after.startsWith(before);
  const isBlank = run.length > 2 || isQuoted;
  return { mayBegin: !isBlank && BEGINNING.test(after), mayEnd: !isBlank && !NO_END.test(before) };
}

/** The underscores that a text begins with, unless emphasised words follow them. `before` is the character in front. */
export function readBlank(source: string, before: string): string | undefined {
  const run = /^__+/.exec(source)?.[0];
  const after = source.slice(run?.length, (run?.length ?? 0) + 2);
  return run && !rolesOf(run, before, after).mayBegin ? run : undefined;
}

/** At the same length, with letters in place of the underscores that neither begin nor end emphasised words. */
export const maskBlanks = (text: string): string =>
  text.replace(/__+/g, (run, start: number) => {
    const end = start + run.length;
    const { mayBegin, mayEnd } = rolesOf(run, text.charAt(start - 1), text.slice(end, end + 2));
    return mayBegin || mayEnd ? run : "a".repeat(run.length);
  });

/** What there is to write on in a line that would part the text. Only `___` does. */
export function blankLineOf(rule: string): string | undefined {
  const line = rule.trim();
  return line.startsWith("_") && line !== "___" ? line : undefined;
}
