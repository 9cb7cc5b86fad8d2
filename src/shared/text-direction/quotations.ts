/* What stands in quotation marks may be of another language than the line around it. */

/** While a text grows, the end of the last one is to come. Behind a figure, a straight mark is that of inches. */
const QUOTATION =
  /«[^«»\n]+(?:»|$)|»[^«»\n]+«|„[^„“”\n]+(?:[“”]|$)|“[^“”\n]+(?:”|$)|(?<![\p{sc=Latin}\p{N}])"[^"\n]+(?:"|$)/gmu;
const HAS_MARK = /[«„“"]/;
const LINE = /.+/g;
const WORD = /\p{L}{2,}/gu;
/** As in "Please print: «…»". Behind fewer, as in "WhatsApp: «…»", the quotation tells how the line runs. */
const FEWEST_WORDS = 3;

/** How a line runs is for its own words to tell. */
export function withoutQuotations(text: string): string {
  if (!HAS_MARK.test(text)) return text;
  return text.replace(LINE, (line) => {
    const own = line.replace(QUOTATION, " ");
    return (own.match(WORD)?.length ?? 0) < FEWEST_WORDS ? line : own;
  });
}

/** With what stands between quotation marks at odd places, as far as it is `meant`. */
export function quotationsApart(line: string, isMeant: (quoted: string) => boolean): string[] {
  const parts: string[] = [];
  let end = 0;
  for (const { 0: marked, index } of HAS_MARK.test(line) ? line.matchAll(QUOTATION) : []) {
    const quoted = marked.slice(1, -1);
    // Without its end, it may be a part of one.
    if (!/[«»“”"]$/.test(marked) || !isMeant(quoted)) continue;
    parts.push(line.slice(end, index + 1), quoted);
    end = index + 1 + quoted.length;
  }
  return [...parts, line.slice(end)];
}
